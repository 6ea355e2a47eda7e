#include "Layers/Clearance.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "Geometry/Factory.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/Journal.h"
#include "Topology/Places.h"

namespace layers {

// Sag of the meshes that confirm a crossing, as a share of that of the first ones.
static constexpr double kFiner = 0.2;
// Layers that end at each other miss each other by rounding, some 1e-7. Shallow crossings run through by little more.
static constexpr double kTouch = 0.01 * QORResolution;

void Clearance::Add(const QORMLOPolyMorphingInput& iInput, int iID, Layer& ioLayer) {
  if (!ioLayer.body || !std::isfinite(_sag)) return;
  if (!ioLayer.mesh) ioLayer.mesh = std::make_unique<QORSkinMesh>(ioLayer.body, _sag);
  _known.push_back({iID, &ioLayer, !iInput.IsMorphingNeeded(), std::move(ioLayer.mesh), nullptr, {}});
  for (QORFace* face : ioLayer.body->GetFaces())
    for (QORCell* origin : OriginsOf(_known.back(), face))
      for (QORCell* corner : CellsOf(origin, 0)) _known.back().corners[face].insert(corner);
}

// One that runs through many others is the one at fault. Of equals the later one goes.
bool Clearance::Settle(const LayerMaker& iMaker) {
  std::vector<Crossing> crossings;
  if (!FindCrossings(iMaker, crossings)) return false;
  while (!crossings.empty()) {
    std::vector<int> counts(_known.size());
    for (const Crossing& crossing : crossings) {
      if (!_known[crossing.one].isSkin) counts[crossing.one]++;
      if (!_known[crossing.other].isSkin) counts[crossing.other]++;
    }
    const size_t worst = counts.size() - 1 - size_t(std::max_element(counts.rbegin(), counts.rend()) - counts.rbegin());
    Refuse(worst, crossings);
    std::erase_if(crossings,
                  [&](const Crossing& crossing) { return crossing.one == worst || crossing.other == worst; });
  }
  return true;
}

bool Clearance::FindCrossings(const LayerMaker& iMaker, std::vector<Crossing>& oCrossings) {
  for (size_t i = 0; i < _known.size(); i++)
    for (size_t j = 0; j < i; j++) {
      if (iMaker.MustStop()) return false;
      Known &one = _known[i], &other = _known[j];
      if (one.isSkin && other.isSkin) continue;
      const Corners common = FindCommonCorners(one.id, other.id);
      auto counts = [&](const QORSkinMesh::Triangle& first, const QORSkinMesh::Triangle& second) {
        const Corners &own = one.corners[first.face], &others = other.corners[second.face];
        return std::none_of(common.begin(), common.end(),
                            [&](const QORCell* corner) { return own.count(corner) && others.count(corner); });
      };
      if (!one.mesh->Meet(*other.mesh, 0, 0, counts).crossings) continue;
      // In places a mesh may lie farther off than it was asked to. Layers that end at each other only touch there.
      const QORSkinMesh::Meeting meeting = FineMeshOf(one).Meet(FineMeshOf(other), 0, kTouch, counts);
      if (meeting.crossings) oCrossings.push_back({i, j, meeting.crossing});
    }
  return true;
}

const QORSkinMesh& Clearance::FineMeshOf(Known& ioLayer) const {
  if (!ioLayer.fineMesh) ioLayer.fineMesh = std::make_unique<QORSkinMesh>(ioLayer.layer->body, kFiner * _sag);
  return *ioLayer.fineMesh;
}

void Clearance::Refuse(size_t iRank, const std::vector<Crossing>& iCrossings) {
  QORListPtrQORCell faces;
  for (const Crossing& crossing : iCrossings)
    if (crossing.one == iRank || crossing.other == iRank)
      for (const size_t rank : {crossing.one, crossing.other}) AddFaces(_known[rank], crossing.place, faces);
  Layer& layer = *_known[iRank].layer;
  QORGeoFactory* const factory = _laminate.GetSkin()->GetFactory();
  layer.error = QORTry([&] { QORFail(QORMLOCrossing, factory, faces); });
  if (!layer.isEarlier) factory->Remove(layer.body, 1);
  layer.body = nullptr, layer.journal = std::make_unique<QORVUXJournalList>();  // as of one that was never made
  for (QORMLODebugAreaData& area : layer.areas) area.isMissing = true;
}

// Corners round which two layers may touch: where one goes on in the other, where no ply lies between them, and where
// both lie on the skin itself. Elsewhere the same two must keep off each other.
Clearance::Corners Clearance::FindCommonCorners(int iOne, int iOther) const {
  Corners onOne, onOther, common;
  const bool areConnected = _laminate.MayMeet(iOne, iOther);
  for (QORCell* face : CellsOf(_laminate.GetSkin(), 2)) {
    const Stack* const stack = _laminate.StackOn(face);
    if (!stack) continue;
    const int one = stack->Find(iOne), other = stack->Find(iOther);
    auto isOnSkin = [&](int position) { return std::abs(stack->HeightOf(position)) < QORResolution; };
    const bool isSame =
        one >= 0 && other >= 0 && std::abs(stack->HeightOf(one) - stack->HeightOf(other)) < QORResolution;
    for (QORCell* corner : CellsOf(face, 0)) {
      if (isSame) common.insert(corner);
      if (one >= 0 && (areConnected || isOnSkin(one))) onOne.insert(corner);
      if (other >= 0 && (areConnected || isOnSkin(other))) onOther.insert(corner);
    }
  }
  std::set_intersection(onOne.begin(), onOne.end(), onOther.begin(), onOther.end(),
                        std::inserter(common, common.end()));
  return common;
}

QORListPtrQORCell Clearance::OriginsOf(const Known& iLayer, QORFace* iFace) const {
  QORListPtrQORGeometry origins;
  iLayer.layer->journal->FindFirsts(iFace, origins);
  QORListPtrQORCell faces;
  for (QORGeometry* origin : origins)
    if (auto* const face = dynamic_cast<QORFace*>(origin); face && face->IsIn(_laminate.GetSkin()))
      faces.AppendUnique(face);
  return faces;
}

void Clearance::AddFaces(const Known& iLayer, const QORMathPoint& iPlace, QORListPtrQORCell& ioFaces) const {
  QORSkinMesh::Near near;
  if (!iLayer.mesh->GetNearest(iPlace, near, HUGE_VAL)) return;
  for (QORCell* face : OriginsOf(iLayer, iLayer.mesh->GetTriangles()[near.triangle].face)) ioFaces.AppendUnique(face);
}

}  // namespace layers
