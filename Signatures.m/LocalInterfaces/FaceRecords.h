#pragma once
#include <functional>
#include <optional>
#include <unordered_map>

#include "BodyMesh.h"
#include "SignatureRecords.h"
#include "SimilarityTree.h"

/// The signatures of the faces of a body, each measured when it is first needed: after a small change only few faces
/// are in question. A record never depends on when it was made. For one thread.
class FaceRecords {
 public:
  FaceRecords(QORSignatureBodyMesh* iMesh, unsigned int iNbSamples, unsigned int iNbDivisions);
  int GetNbFaces() const { return int(_slots.size()); }
  const FaceSignatureRecord* Find(const QORCell* iFace);  // null: not of this body, or too small to be meshed
  void Require(const QORListPtrQORCell& iFaces);          // measures them side by side

  /// Faces by increasing distance from a record of this or another body.
  class Ranking {
   public:
    /// Only those that fit, which is asked of each face at most once; few: so few that one can look at each.
    Ranking(FaceRecords& ioRecords, const FaceSignatureRecord& iFrom, bool iFew, const SignatureWeights& iWeights,
            std::function<bool(QORFace*)> iFits);
    QORFace* Next(double& oDistance);  // null at the end

   private:
    FaceRecords& _records;
    const std::function<bool(QORFace*)> _fits;
    std::vector<std::pair<double, int>> _few;  // ascending
    size_t _next = 0;
    std::optional<SimilarityTree::Walk> _walk;
  };

 private:
  struct Slot {
    QORFace* face;
    bool measured = false;
    std::unique_ptr<FaceSignatureRecord> record;
  };
  void Measure(const std::vector<int>& iRanks);  // from 0
  const SimilarityTree& GetTree(const SignatureWeights& iWeights);

  const QORVar<QORSignatureBodyMesh> _mesh;
  const unsigned int _nbSamples, _nbDivisions;
  std::vector<Slot> _slots;
  std::unordered_map<unsigned int, int> _ranks;  // by tag
  std::optional<SimilarityTree> _tree;
  double _tiltWeight = 0;  // for which it was made
  std::vector<int> _ranksInTree;
};
