#pragma once
// What the faces map knows while it works: candidates, pairs of faces, pairs of sets of faces. All of them find a face
// in the same time, however many there are.
#include <deque>
#include <unordered_map>
#include <vector>

#include "Base/CellLists.h"

/// One of the two bodies. The bodies may share faces: what is known of a face belongs to its side.
enum QORBodySide { QORBody1 = 0, QORBody2 = 1 };
constexpr QORBodySide QOROtherSide(QORBodySide iSide) { return iSide == QORBody1 ? QORBody2 : QORBody1; }

/// Faces of one body with those of the other that look like them, the most similar first.
class SimilarFacesList {
 public:
  struct Entry {
    QORFace* face;
    QORListPtrQORFace candidates;
    QORRawColldouble distances;  // of the signatures, one for each candidate

    template <class Keeps>
    void Prune(Keeps iKeeps) {
      int kept = 0;
      for (int i = 1; i <= candidates.Size(); i++) {
        if (!iKeeps(candidates[i])) continue;
        candidates[++kept] = candidates[i];
        distances[kept] = distances[i];
      }
      candidates.Size(kept);
      distances.Size(kept);
    }
  };

  Entry* Find(const QORFace* iFace) {
    auto found = _ranks.find(iFace);
    return found == _ranks.end() ? nullptr : &_entries[found->second];
  }
  Entry& FindOrAdd(QORFace* iFace) {
    auto [found, isNew] = _ranks.emplace(iFace, _entries.size());
    if (isNew) _entries.push_back({iFace, {}, {}});
    return _entries[found->second];
  }
  /// Adds candidates that the face does not have yet.
  void Merge(QORFace* iFace, const QORListPtrQORFace& iCandidates, const QORRawColldouble& iDistances);

  auto begin() { return _entries.begin(); }
  auto end() { return _entries.end(); }

 private:
  std::deque<Entry> _entries;  // they stay in their place while others come
  std::unordered_map<const QORFace*, size_t> _ranks;
};

/// Pairs of a face of body 1 and one of body 2. A removed pair counts no more, but its place stays empty until Compact:
/// who walks over the pairs keeps his numbers.
class SimilarFacesMap {
 public:
  int Size() const { return int(_pairs.size()); }                                                  // with empty places
  QORFace* GetFace(QORBodySide iSide, int iRank) const { return _pairs[iRank - 1].faces[iSide]; }  // null: empty
  double GetDistance(int iRank) const { return _pairs[iRank - 1].distance; }
  int Locate(QORBodySide iSide, const QORFace* iFace) const;  // 0 = absent
  bool Contains(QORBodySide iSide, const QORFace* iFace) const { return Locate(iSide, iFace) != 0; }
  QORFace* GetPartner(QORBodySide iSide, const QORFace* iFace) const;  // or null

  void Append(QORFace* iFace1, QORFace* iFace2, double iDistance);
  void Remove(int iRank);
  void Compact();

 private:
  struct Pair {
    QORFace* faces[2];
    double distance;
  };
  std::vector<Pair> _pairs;
  std::unordered_map<const QORFace*, int> _ranks[2];
};

/// Pairs of a set of faces of body 1 and one of body 2.
class SimilarFaceSetsMap {
 public:
  struct Entry {
    QORListPtrQORFace faces[2];
    QORRawColldouble distances;
  };
  int Size() const { return int(_entries.size()); }
  const Entry& operator[](int iRank) const { return _entries[iRank - 1]; }
  int Locate(QORBodySide iSide, const QORFace* iFace) const;  // the first one that holds the face; 0 = none

  void Append(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2, const QORRawColldouble& iDistances);
  void AddFace(int iRank, QORBodySide iSide, QORFace* iFace);
  void Remove(int iRank);

 private:
  void Enter(int iRank, QORBodySide iSide, const QORFace* iFace);
  std::vector<Entry> _entries;
  std::unordered_map<const QORFace*, int> _ranks[2];
};
