// What callers say and ask, and the report.
#include <algorithm>
#include <unordered_set>

#include "Base/Trace.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"

// ------------------------------------------------------------------ known matches

namespace {

/// The faces of a body that have the tags of these: its own, when they belong to a copy.
QORListPtrQORFace FindByTag(const QORListPtrQORFace& iBodyFaces, const QORListPtrQORFace& iFaces) {
  // Compares tags instead of pointers, so a copy leads to the body's own face. Repeated tags in
  // iFaces yield no repeated faces, as the loop below runs over the body.
  std::unordered_set<unsigned> tags;
  for (QORFace* face : iFaces) tags.insert(face->GetPersistentTag());
  QORListPtrQORFace found;
  for (QORFace* face : iBodyFaces)
    if (tags.count(face->GetPersistentTag())) found.Append(face);
  return found;
}

bool AreIn(QORBody* iBody, const QORListPtrQORFace& iFaces) {
  return std::all_of(iFaces.begin(), iFaces.end(), [&](QORFace* face) { return iBody->Contains(face); });
}

}  // namespace

// Brings a stated match into the order body 1, body 2 and stores it in _InitMatch, or returns
// without a change if some face can't be placed. The latest statement about a face wins.
void QORTopFacesMapInSimilarBodiesImpl::AddOneMapping(const QORListPtrQORFace& iFaces1,
                                                      const QORListPtrQORFace& iFaces2) {
  if (!iFaces1.Size() || !iFaces2.Size() || iFaces1.Locate(nullptr) || iFaces2.Locate(nullptr)) return;
  QORBody *body1 = _Bodies[QORBody1], *body2 = _Bodies[QORBody2];
  QORListPtrQORFace set1 = iFaces1, set2 = iFaces2;
  if (AreIn(body1, iFaces2) && AreIn(body2, iFaces1)) {
    std::swap(set1, set2);
  } else if (!body1->Contains(iFaces1[1]) && !body2->Contains(iFaces1[1])) {
    // Faces of copies. When both bodies know the first one, it is meant for the second.
    QORListPtrQORFace first;
    first.Append(iFaces1[1]);
    // Has to be settled before the lists are resolved, because each is then looked up in one body
    // only.
    if (FindByTag(GetFaces(QORBody2), first).Size()) std::swap(set1, set2);
    set1 = FindByTag(GetFaces(QORBody1), set1);
    set2 = FindByTag(GetFaces(QORBody2), set2);
  }
  // Resolving copies may leave a list empty, and AreIn accepts an empty list, hence the size
  // tests.
  if (!set1.Size() || !set2.Size() || !AreIn(body1, set1) || !AreIn(body2, set2)) return;
  // Drops every earlier match that holds one of the new faces, along with its other faces, so that
  // Locate finds at most one entry for a face.
  for (QORFace* face : set1)
    while (const int former = _InitMatch.Locate(QORBody1, face)) _InitMatch.Remove(former);
  for (QORFace* face : set2)
    while (const int former = _InitMatch.Locate(QORBody2, face)) _InitMatch.Remove(former);
  _InitMatch.Append(set1, set2, {});
  SetFullyDefinedForInputAndOutputObjects(0);  // what was declared for recording has changed
}

// ------------------------------------------------------------------ answers

void QORTopFacesMapInSimilarBodiesImpl::GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces,
                                                        int& oMatchType) const {
  // Answers come from _Answers, so FillFinalResultMaps has to run first; until then a face gets
  // type 0. A null face leaves both outputs untouched.
  if (!iFace) return;
  auto found = _Answers.find(iFace);
  oMatchType = found == _Answers.end() ? 0 : found->second.type;
  // Type 0 occurs only when the face was not found, since 1 and 2 are the only types stored. The
  // test therefore also keeps the end iterator from being read.
  if (oMatchType) ioSimilarFaces.Append(found->second.faces);
}

// Enters each match in both directions, so a face of either body leads straight to its partners.
// Existing entries are kept, which makes the order of filling the order of precedence: perfect
// before partial, and pairs before sets within a type.
void QORTopFacesMapInSimilarBodiesImpl::FillFinalResultMaps() {
  auto fill = [&](const SimilarFacesMap& iPairs, const SimilarFaceSetsMap& iSets, int iType) {
    for (QORBodySide side : {QORBody1, QORBody2}) {
      for (int i = 1; i <= iPairs.Size(); i++) {
        QORListPtrQORFace partner;
        partner.Append(iPairs.GetFace(QOROtherSide(side), i));
        _Answers.try_emplace(iPairs.GetFace(side, i), Answer{iType, partner});
      }
      for (int i = 1; i <= iSets.Size(); i++)
        for (QORFace* face : iSets[i].faces[side])
          _Answers.try_emplace(face, Answer{iType, iSets[i].faces[QOROtherSide(side)]});
    }
  };
  fill(_PerfectSF, _PerfectSFSF, 1);
  fill(_PartialSF, _PartialSFSF, 2);
}

/// The partners of a face in the middle of a run.
QORListPtrQORFace QORTopFacesMapInSimilarBodiesImpl::GetSimilarFacesInternal(QORBodySide iSide, QORFace* iFace) const {
  // Reads the four maps directly, because _Answers describes only finished results. Pairs come
  // before sets, but partial sets come before perfect ones, unlike in FillFinalResultMaps. The
  // list is empty if the face has no partner.
  QORListPtrQORFace partners;
  for (const SimilarFacesMap* pairs : {&_PerfectSF, &_PartialSF})
    if (QORFace* partner = pairs->GetPartner(iSide, iFace)) {
      partners.Append(partner);
      return partners;
    }
  for (const SimilarFaceSetsMap* sets : {&_PartialSFSF, &_PerfectSFSF})
    if (const int rank = sets->Locate(iSide, iFace)) return (*sets)[rank].faces[QOROtherSide(iSide)];
  return partners;
}

QORListPtrQORFace QORTopFacesMapInSimilarBodiesImpl::GetFaces(QORBodySide iSide) const {
  QORListPtrQORCell cells;
  // Faces are the cells of dimension 2; the cast then turns the general cells into the face type
  // that callers work with.
  _Bodies[iSide]->GetCells(2, cells);
  QORListPtrQORFace faces(cells.Size());
  for (QORCell* cell : cells) faces.Append(cell->CastToFace());
  return faces;
}

// ------------------------------------------------------------------ the report

void QORTopFacesMapInSimilarBodiesImpl::PrintResults() const {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  // Collects, for each body, the faces printed with some match. The closing section lists the
  // faces missing from it, so all four kinds of match have to be printed first.
  QORFaceHashTable reported[2];
  auto printPairs = [&](const SimilarFacesMap& iPairs, const char* iTitle) {
    out << "\n \n " << iPairs.Size() << iTitle << "\n";
    for (int i = 1; i <= iPairs.Size(); i++) {
      out << int(iPairs.GetFace(QORBody1, i)->GetPersistentTag()) << " -> "
          << int(iPairs.GetFace(QORBody2, i)->GetPersistentTag()) << "\n";
      for (QORBodySide side : {QORBody1, QORBody2}) reported[side].Insert(iPairs.GetFace(side, i));
    }
  };
  auto printSets = [&](const SimilarFaceSetsMap& iSets, const char* iTitle) {
    out << "\n \n " << iSets.Size() << iTitle << "\n";
    for (int i = 1; i <= iSets.Size(); i++) {
      // Body 1 is written first and followed by the arrow, body 2 by the line break, so each set
      // fills one line such as "5  6   -> 9  ".
      for (QORBodySide side : {QORBody1, QORBody2}) {
        for (QORFace* face : iSets[i].faces[side]) out << face->GetPersistentTag() << "  ";
        reported[side].Insert(iSets[i].faces[side]);
        out << (side == QORBody1 ? " -> " : "\n");
      }
    }
  };
  printPairs(_PerfectSF, "  PERFECT MATCHES: \n");
  printPairs(_PartialSF, "  PARTIAL MATCHES: \n");
  printSets(_PerfectSFSF, " MULTI PERFECT MATCHES: \n");
  printSets(_PartialSFSF, " MULTI PARTIAL MATCHES: \n");
  for (QORBodySide side : {QORBody1, QORBody2}) {
    const char* body = side == QORBody1 ? "BODY 1" : "BODY 2";
    out << "\n \n " << body << " UNMATCHED FACES RESULTS" << (side == QORBody1 ? " : " : ": ") << "\n";
    int count = 0;
    // With six faces in the body, four of them in pairs and one in a set, this prints the one left
    // over and a count of 1.
    for (QORFace* face : GetFaces(side)) {
      if (reported[side].Contains(face)) continue;
      out << face->GetPersistentTag() << " \n";
      count++;
    }
    out << body << " UNMATCHED FACES RESULTS Count: " << count << " \n\n";
  }
  out << "\n";
}
