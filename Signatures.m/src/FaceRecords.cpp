/*
 * Measures the faces of one meshed body when they are first needed and ranks them by their
 * distance from a given record. Each face has a slot, found by its persistent tag; Measure fills
 * slots in bulk, and Find, Require, GetTree and Ranking get their records through it. A Ranking
 * either sorts the few fitting faces at once or walks the tree over all faces that have a record.
 */
#include "FaceRecords.h"

#include <algorithm>
#include <numeric>

#include "Base/ParallelFor.h"
#include "Signatures/Settings.h"
#include "Topology/Cells.h"
#include "Topology/Domains.h"

namespace {

struct LoopWork {
  QORListPtrQOREdge edges;
  QORVar<Shape1D> shape;
  QORVar<Shape2D> body;
};

/// What the records of a face are made from. Shapes keep their measures when first asked; here they all have been, so
/// that threads may share them.
struct FaceWork {
  QORFace* face;
  QORVar<Shape2D> shape, others, body;
  std::vector<LoopWork> loops;
};

LoopWork Prepare(QORSignatureBodyMesh& iMesh, const QORDomain& iLoop) {
  LoopWork work;
  QORRawCollPV shapes;
  std::vector<QORVar<Shape1D>> kept;
  for (int i = 1; i <= iLoop.GetNbCells(); i++) {
    short orientation = 1;
    QOREdge* const edge = iLoop.GetCell(i, &orientation)->CastToEdge();
    work.edges.Append(edge);
    QORVar<Shape1D> shape = QORTake(iMesh.CreateShapeForEdge(iMesh.GetEdgeIndex(edge)));
    // An edge without a shape stays in the list of edges but adds nothing to the shape of the
    // loop.
    if (!shape) continue;
    // Which way the curve of an edge runs is an accident of how it was made.
    if (orientation < 0) shape = QORTake<Shape1D>(new ShapeReversed(shape));
    shapes.Append(static_cast<ShapeBase*>(static_cast<Shape1D*>(shape)));
    kept.push_back(shape);
  }
  work.shape = QORTake<Shape1D>(new ShapeSetOf1DShapes(shapes));
  work.shape->ComputeMass();
  work.body = QORTake(iMesh.CreateShapeForBodyWithoutOneFace(0));
  return work;
}

FaceWork Prepare(QORSignatureBodyMesh& iMesh, int iRank) {
  FaceWork work;
  work.face = iMesh.GetFace(iRank);
  work.shape = QORTake(iMesh.CreateShapeForFace(iRank));
  work.body = QORTake(iMesh.CreateShapeForBodyWithoutOneFace(0));
  // A single face is seen from itself.
  work.others = QORTake(iMesh.CreateShapeForBodyWithoutOneFace(iMesh.GetNbFaces() > 1 ? iRank : 0));
  for (int i = 1; i <= work.face->GetNbDomains(); i++) work.loops.push_back(Prepare(iMesh, *work.face->GetDomain(i)));
  return work;
}

}  // namespace

FaceRecords::FaceRecords(QORSignatureBodyMesh* iMesh, unsigned int iNbSamples, unsigned int iNbDivisions)
    : _mesh(iMesh), _nbSamples(iNbSamples), _nbDivisions(iNbDivisions) {
  for (int i = 1; i <= iMesh->GetNbFaces(); i++) {
    // Slots count from 0 and the mesh from 1, hence i - 1 here and rank + 1 in Measure.
    _slots.push_back({iMesh->GetFace(i), false, nullptr});
    _ranks.emplace(_slots.back().face->GetPersistentTag(), i - 1);
  }
  const auto surface = QORTake(iMesh->CreateShapeForBody());
  surface->ComputeMass();
  RandomNumberGen::Restart();
  surface->DrawPoints(2 * int(iNbSamples));
}

void FaceRecords::Measure(const std::vector<int>& iRanks) {
  std::vector<std::pair<Slot*, FaceWork>> work;
  for (int rank : iRanks)
    if (Slot& slot = _slots[rank]; !slot.measured) {
      // Set before the work is done, so that a rank given twice yields one job; two would write
      // the same slot from two threads. A face that ends without a record is not tried again
      // either.
      slot.measured = true;
      work.emplace_back(&slot, Prepare(*_mesh, rank + 1));
    }
  QORParallelFor(0, work.size(), [&](size_t i) {
    auto& [slot, face] = work[i];
    std::vector<std::unique_ptr<LoopSignatureRecord>> loops(face.loops.size());
    QORParallelFor(0, loops.size() + 1, [&](size_t k) {
      // One job more than there are loops: with two loops, k = 0 and 1 make their records and k =
      // 2 makes that of the face. Each job writes a place of its own, so no lock is needed.
      if (k == loops.size()) {
        slot->record.reset(CreateFaceSignatureRecord(face.face, face.face->GetPersistentTag(), _nbSamples, _nbDivisions,
                                                     *face.shape, *face.others, *face.body));
      } else {
        const LoopWork& loop = face.loops[k];
        loops[k].reset(CreateLoopSignatureRecord(loop.edges, _nbSamples, _nbDivisions, *loop.shape, *loop.body));
      }
    });
    if (!slot->record) return;  // too small to be meshed
    std::erase(loops, nullptr);
    slot->record->SetLoops(std::move(loops));
  });
}

const FaceSignatureRecord* FaceRecords::Find(const QORCell* iFace) {
  const auto rank = iFace ? _ranks.find(iFace->GetPersistentTag()) : _ranks.end();
  if (rank == _ranks.end()) return nullptr;
  if (!_slots[rank->second].measured) Measure({rank->second});
  return _slots[rank->second].record.get();
}

// Measures many faces in one parallel run, where Find would take them one by one. Unknown faces
// are passed over, but the list must hold no null.
void FaceRecords::Require(const QORListPtrQORCell& iFaces) {
  std::vector<int> ranks;
  for (const QORCell* face : iFaces)
    if (const auto rank = _ranks.find(face->GetPersistentTag()); rank != _ranks.end()) ranks.push_back(rank->second);
  Measure(ranks);
}

const SimilarityTree& FaceRecords::GetTree(const SignatureWeights& iWeights) {
  if (_tree && _tiltWeight == iWeights.tilt) return *_tree;
  _tiltWeight = iWeights.tilt;
  // Leads from a position in the tree to a slot, as faces without a record are left out: with none
  // for slot 1, position 1 means slot 2. A Ranking still walking reads this list, so it must be
  // finished before a call with another tilt weight.
  _ranksInTree.clear();
  std::vector<int> all(_slots.size());
  std::iota(all.begin(), all.end(), 0);
  Measure(all);
  std::vector<float> features;
  for (int rank : all)
    if (_slots[rank].record) {
      _slots[rank].record->GetFeatures(features, iWeights);
      _ranksInTree.push_back(rank);
    }
  return _tree.emplace(std::move(features), int(_ranksInTree.size()));
}

FaceRecords::Ranking::Ranking(FaceRecords& ioRecords, const FaceSignatureRecord& iFrom, bool iFew,
                              const SignatureWeights& iWeights, std::function<bool(QORFace*)> iFits)
    : _records(ioRecords), _fits(std::move(iFits)) {
  if (!iFew) {
    std::vector<float> features;
    iFrom.GetFeatures(features, iWeights);
    // The walk keeps references to the records and to iFrom, so both must outlive the Ranking; the
    // weights are copied.
    _walk.emplace(ioRecords.GetTree(iWeights), std::move(features), [&ioRecords, &iFrom, iWeights](int position) {
      return ioRecords._slots[ioRecords._ranksInTree[position]].record->Distance(iFrom, iWeights);
    });
    return;
  }
  // From here on the test must be _fits, since iFits has been moved from. Testing first spares
  // measuring faces that could not be returned.
  std::vector<int> ranks;
  for (int i = 0; i < ioRecords.GetNbFaces(); i++)
    if (_fits(ioRecords._slots[i].face)) ranks.push_back(i);
  ioRecords.Measure(ranks);
  for (int rank : ranks)
    if (const auto& record = ioRecords._slots[rank].record) _few.emplace_back(record->Distance(iFrom, iWeights), rank);
  // Equal distances are settled by the lower rank: (0.4, 3) comes before (0.4, 7).
  std::sort(_few.begin(), _few.end());
}

QORFace* FaceRecords::Ranking::Next(double& oDistance) {
  if (!_walk) {
    if (_next == _few.size()) return nullptr;
    oDistance = _few[_next].first;
    return _records._slots[_few[_next++].second].face;
  }
  // The walk may set oDistance for faces that are then turned down, so it counts only when a face
  // is returned.
  int position;
  while (_walk->Next(position, oDistance))
    if (QORFace* face = _records._slots[_records._ranksInTree[position]].face; _fits(face)) return face;
  return nullptr;
}
