#include "Operators/Assemble.h"

#include <algorithm>

#include "ComputedOperator.h"
#include "Fill/LidSewing.h"
#include "Geometry/Factory.h"
#include "Ground/CutSoundness.h"
#include "Ground/ShapeGroups.h"
#include "Ground/ShapeItems.h"
#include "Join/FaceSewing.h"
#include "Join/ShapeJoin.h"
#include "Join/ShapeSew.h"
#include "Join/ShapeSimplify.h"
#include "Operators/Domains.h"
#include "Topology/Attributes.h"

QORVUXImplementMetaClass(QORHybAssemble, QORTopOperator);
QORVUXImplementMetaClass(QORDynTrimSew, QORTopOperator);
QORVUXImplementMetaClass(QORReplaceFaces, QORTopOperator);
QORVUXImplementMetaClass(QORSewSkin, QORTopOperator);

// ---------------------------------------------------------------- join

QORHybAssemble::QORHybAssemble(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBodies)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, new QORExtHybOperatorImp(iFactory, iData)), _bodies(iBodies) {
  _bodies.RemoveNulls();
  for (QORBody* body : _bodies) AddInputBody(body, QORTopMainInput);
}

int QORHybAssemble::RunOperator() {
  _seams.RemoveAll();
  _history.reset();
  cutting::JoinedShapes joined;
  return QORRunAlgorithm(
      *this,
      [&](QORShapeRun& run) -> QORShapeOutcome {
        cutting::JoinOptions options{_tolerance > 0 ? _tolerance : GetFactory()->GetResolution(), _twinsOnce};
        joined = cutting::Join(run.GetShapes(_bodies), options, run.GetProgress());
        if (!_simplify || joined.shape.IsNull()) return joined;
        QORShapeOutcome simple = cutting::Simplify(joined.shape);
        if (simple.history.modified) joined.history = QORChained(joined.history, simple.history);
        joined.shape = simple.shape;
        return joined;
      },
      QORShapeRun::Bare,
      [&](QORShapeRun& run, QORBody* result) {
        QORMidSurfaceAttr::CarryToImages(GetJournal(), result);
        for (const TopoDS_Shape& seam : joined.seams)
          if (QORCell* cell = run.GetCell(seam); cell && result->Contains(cell)) _seams.Append(cell);
        QORShapeTable images;  // in what was delivered
        for (QORBody* body : _bodies)
          for (QOREdge* edge : body->GetEdges()) {
            const TopoDS_Shape shape = QOROcctBridge::ToOcct(edge);
            for (const TopoDS_Shape& image : joined.history.modified ? joined.history.modified(shape) : QORShapes())
              if (QORCell* cell = run.GetCell(image)) images.Modified(shape, QOROcctBridge::ToOcct(cell));
          }
        _history = std::make_shared<QORShapeHistory>(images.GetHistory());
      });
}

QORBody* QORHybAssemble::GetAllMergedEdges() {
  if (!_seams.Size() || !_seams[1]->CastToEdge()) return nullptr;
  QORBody* body = GetFactory()->CreateBody();
  QORListPtrQORDomain domains;
  QORTopCreateDomains(body, _seams, QORRawCollint(), domains, GetSoftwareConfiguration()).Run();
  body->Complete();
  return body;
}

void QORHybAssemble::GetImageEdgesFromInitialEdge(QOREdge* iEdge, QORBody* iBody, QORFace* iFace,
                                                  QORListPtrQOREdge& ioEdges) {
  if (!_history || !iEdge || (iBody && !iBody->Contains(iEdge)) || (iFace && !iEdge->Bounds(iFace))) return;
  if (GetResult()->Contains(iEdge)) {
    ioEdges.AppendUnique(iEdge);
    return;
  }
  for (const TopoDS_Shape& image : _history->modified(QOROcctBridge::ToOcct(iEdge)))
    if (QORCell* cell = QOROcctBridge::FindCell(image); cell && cell->CastToEdge() && GetResult()->Contains(cell))
      ioEdges.AppendUnique(cell->CastToEdge());
}

QORHybAssemble* QORCreateTopAssemble(QORGeoFactory* iFactory, const QORTopData& iData,
                                     const QORListPtrQORBody& iBodies) {
  QORListPtrQORBody bodies = iBodies;
  bodies.RemoveNulls();
  return iFactory && bodies.Size() ? new QORHybAssemble(iFactory, iData, bodies) : nullptr;
}

QORHybAssemble* QORCreateNewTopAssemble(QORGeoFactory* iFactory, const QORTopData& iData,
                                        const QORListPtrQORBody& iBodies) {
  return QORCreateTopAssemble(iFactory, iData, iBodies);
}

// ---------------------------------------------------------------- sew into a solid

QORDynTrimSew::QORDynTrimSew(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid)
    : QORTopOperator(iFactory, iData), _solid(iSolid) {
  AddInputBody(iSolid, QORTopMainInput);
}

void QORDynTrimSew::SetFacesToTrim(const QORListPtrQORFace& iFaces, QORBody*, QORShell*, QORBody* iSewn,
                                   QORShell* iSewnShell, int) {
  _offered = iFaces;
  _sewn = iSewn;
  _sewnShell = iSewnShell;
  AddInputBody(iSewn, QORTopMainInput);
}

int QORDynTrimSew::RunOperator() {
  QORVUXCheck(_sewn);
  return QORRunAlgorithm(*this, [this](QORShapeRun& run) {
    cutting::SewOptions options{{}, GetFactory()->GetResolution(), _isExact, _endsOnSolid};
    for (QORFace* face : _offered)
      if (!_kept.Locate(face)) options.offered.push_back(run.GetShape(face));
    TopoDS_Shape skin = _sewnShell ? run.GetShape(_sewnShell) : run.GetShape(_sewn);
    const TopoDS_Shape solid = run.GetShape(_solid);
    const bool isOpen = cutting::CellsOf(solid, TopAbs_SOLID).empty() &&
                        !cutting::BorderOf(cutting::CellsOf(solid, TopAbs_FACE)).empty();
    return isOpen && _endsOnSolid ? skins::SewUnderLids(solid, skin, options, run.GetProgress())
                                  : cutting::SewInto(solid, skin, options, run.GetProgress());
  });
}

QORDynTrimSew* QORCreateDynTrimSew(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid) {
  return iFactory && iSolid ? new QORDynTrimSew(iFactory, iData, iSolid) : nullptr;
}

QORReplaceFaces::QORReplaceFaces(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(QORVUXCheck(iBody)) {
  AddInputBody(iBody, QORTopMainInput);
}

void QORReplaceFaces::Append(const QORListPtrQORFace& iFaces, const QORListPtrQORBody& iSkins) {
  _patches.push_back({iFaces, iSkins});
}

int QORReplaceFaces::RunOperator() {
  return QORRunAlgorithm(*this, [this](QORShapeRun& run) -> QORShapeOutcome {
    const TopoDS_Shape body = run.GetShape(_body);
    QORShapes faces = cutting::CellsOf(body, TopAbs_FACE);
    const size_t free = cutting::BorderOf(faces).size();
    QORShapeOutcome outcome;
    std::vector<std::pair<QORShapes, QORShapes>> patches;
    for (const Patch& patch : _patches) {
      QORShapes gone = run.GetShapes(patch.faces), made;
      for (QORBody* skin : patch.skins)
        for (const TopoDS_Shape& face : cutting::CellsOf(run.GetShape(skin), TopAbs_FACE)) made.push_back(face);
      const auto isIn = [](const QORShapes& shapes) {
        return [&](const TopoDS_Shape& face) {
          return std::ranges::any_of(shapes, [&](const TopoDS_Shape& one) { return one.IsSame(face); });
        };
      };
      const QORShapes former = gone;  // some may stay
      std::erase_if(gone, isIn(made)), std::erase_if(made, isIn(former));
      std::erase_if(faces, isIn(gone));
      patches.emplace_back(gone, made);
    }
    for (const auto& [gone, made] : patches) faces.insert(faces.end(), made.begin(), made.end());
    cutting::SewnFaces sewn = cutting::Sewn(faces, GetFactory()->GetResolution(), run.GetProgress());
    cutting::Orient(sewn.faces);
    const QORShapes border = cutting::BorderOf(sewn.faces);
    if (border.size() != free) return {{}, {}, {{border, "The new faces do not fit into the border of the old ones"}}};
    outcome.shape = free ? cutting::Assembled(sewn.faces) : cutting::Solids(sewn.faces);
    const auto count = [](const TopoDS_Shape& shape) { return cutting::CellsOf(shape, TopAbs_SOLID).size(); };
    if (count(outcome.shape) != count(body))
      return {{}, {}, {{run.GetShapes(_patches[0].faces), "With the new faces the skin no longer closes"}}};
    if (const QORShapes unsound = cutting::FindUnsound(outcome.shape, {body}); !unsound.empty())
      return {{}, {}, {{unsound, "The border of this new face crosses itself"}}};
    // What the skins were made of is nobody's concern.
    TopTools_IndexedMapOfShape own;
    TopExp::MapShapes(body, own);
    const auto ofBody = [own](const std::function<QORShapes(const TopoDS_Shape&)>& told) {
      return [own, told](const TopoDS_Shape& shape) { return told && own.Contains(shape) ? told(shape) : QORShapes(); };
    };
    outcome.history.modified = ofBody(sewn.history.modified);
    outcome.history.generated = ofBody(sewn.history.generated);
    for (const auto& [gone, made] : patches) {
      QORShapes images;
      for (size_t i = 0; i < sewn.faces.size(); i++)
        if (std::ranges::any_of(made, [&](const TopoDS_Shape& one) { return one.IsSame(faces[sewn.origins[i]]); }))
          images.push_back(sewn.faces[i]);
      outcome.history.items.push_back({skins::kCreation, gone, images});
    }
    return outcome;
  });
}

QORSewSkin::QORSewSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iSkin)
    : QORTopOperator(iFactory, iData), _solid(iSolid), _skin(iSkin) {
  AddInputBody(iSolid, QORTopMainInput);
  AddInputBody(iSkin, QORTopMainInput);
}

int QORSewSkin::RunOperator() {
  return QORRunAlgorithm(*this, [this](QORShapeRun& run) {
    return cutting::SewInto(run.GetShape(_solid), run.GetShape(_skin), {{}, GetFactory()->GetResolution()},
                            run.GetProgress());
  });
}

QORSewSkin* QORCreateSewSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iSkin) {
  return iFactory && iSolid && iSkin ? new QORSewSkin(iFactory, iData, iSolid, iSkin) : nullptr;
}
