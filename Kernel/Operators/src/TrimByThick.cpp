#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <memory>

#include "ComputedOperator.h"
#include "Geometry/Curves.h"
#include "Geometry/OcctGeometry.h"
#include "Geometry/Surfaces.h"
#include "Ground/ShapeGroups.h"
#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Operators/Outline.h"
#include "Operators/Primitives.h"
#include "Operators/SkinExtrapolation.h"
#include "Operators/Split.h"
#include "Topology/Queries.h"
#include "Walk/LayDown.h"
#include "Walls/Skin.h"

QORVUXImplementMetaClass(QORTrimByThick, QORDRepOperator);

namespace {

QORListPtrQORCell FacesOf(QORBody* iBody) {
  QORListPtrQORCell faces;
  if (iBody) iBody->GetCells(2, faces);
  return faces;
}

/// The cells that an error shows.
QORListPtrQORCell CellsAtFault(const QORError* iError) {
  QORListPtrQORCell cells;
  const auto* error = dynamic_cast<const QORTopOpInError*>(iError);
  QORListPtrQORVUXDiagnosis diagnoses;
  if (error) error->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody bodies, context;
    diagnosis->GetLocation(bodies, context);
    for (QORBody* body : bodies)
      for (int dimension : {2, 1, 0}) {
        const int before = cells.Size();
        body->GetCells(dimension, cells);
        if (cells.Size() > before) break;
      }
    diagnosis->Release();
  }
  return cells;
}

QORListPtrQORGeometry ImagesOf(QORGeometry* iObject, const QORVUXJournalList& iJournal) {
  QORListPtrQORGeometry images;
  iJournal.FindLasts(iObject, images);
  if (!images.Size()) images.Append(iObject);  // it lives on
  return images;
}

/// What takes the room of a solid out of another body, or keeps that alone.
QORTopOperator* Trimmer(const QORTopData& iData, QORBody* iBody, QORBody* iThick, bool iKeepsInside) {
  short dimension = -1;
  unsigned char isAlike = 0;
  iBody->GetDimension(dimension, isAlike);
  if (dimension == 3) return QORPGMCreateDynBoolean(iBody->GetFactory(), iData, iKeepsInside ? 2 : 3, iBody, iThick);
  auto* const relimit = new QORTopRelimitByVolume(iBody->GetFactory(), iData, iBody, iThick);
  relimit->SetSideToKeep(iKeepsInside ? 1 : 6);
  return relimit;
}

/// The bodies between the first and the last step, and the journals of all of them as one.
class Steps {
 public:
  explicit Steps(const QORTopOperator& iOperator)
      : _factory(iOperator.GetFactory()),
        _configuration(iOperator.GetSoftwareConfiguration()),
        _journal(iOperator.GetSoftwareConfiguration()) {}
  ~Steps() {
    for (QORBody* const body : _between) _factory->Remove(body, 1);
  }
  QORGeoFactory* GetFactory() const { return _factory; }
  QORTopData DataFor(QORVUXJournalList& ioJournal) const { return {_configuration, &ioJournal}; }

  /// Runs a step that writes into a journal of its own. When it fails, the cells at fault are told.
  QORBody* Run(QORTopOperator& ioStep, const QORVUXJournalList& iOwn, QORListPtrQORCell& ioTricky) {
    if (auto error = QORTry([&] { ioStep.Run(); })) {
      ioTricky.Append(CellsAtFault(error.get()));
      QORError::Throw(error.release());
    }
    iOwn.Duplicate(&_journal);
    return ioStep.GetResult();
  }
  QORBody* Keep(QORBody* iBody) {
    if (iBody) _between.push_back(iBody);
    return iBody;
  }
  void Report(QORVUXJournalList* ioJournal) {
    _journal.Tass();  // drops the cells between the steps
    _journal.Duplicate(ioJournal);
  }

 private:
  QORGeoFactory* _factory;
  QORSoftwareConfiguration* _configuration;
  QORVUXJournalList _journal;
  std::vector<QORBody*> _between;
};

/// How the side of a thick sheet is to lie at one of its borders.
struct SideCut {
  QOREdge* edge;
  QORSurface* surface;
  bool isBehind;  // the sheet lies behind the normals of the surface
  double reach;   // by which the sheet must grow for the side to be cut out of it
};

class SidePlanner {
 public:
  SidePlanner(QORBody* iSheet, double iThickness) : _skin(QOROcctBridge::ToOcct(iSheet)), _thickness(iThickness) {}

  /// False when the surface runs along the sheet there, so that it cannot be its side.
  bool Plan(QOREdge* iEdge, QORSurface* iSurface, SideCut& oCut) const {
    const TopoDS_Edge edge = TopoDS::Edge(QOROcctBridge::ToOcct(iEdge));
    const std::vector<int>& faces = _skin.FacesAt(edge);
    if (faces.size() != 1) return false;
    const walls::OnBorder at = _skin.Look(faces[0], edge, .5);
    const gp_XYZ out = _skin.WayOut(faces[0], edge, at);
    QORSurParam place;
    QORMathVector normal;
    if (!iSurface->GetParamOf(QORFromOcct(gp_Pnt(at.place)), place) || !iSurface->EvalNormal(place, normal))
      return false;
    const double upright = QORToOcct(normal).XYZ().Dot(out);
    if (std::abs(upright) < .2) return false;
    const double lean = std::sqrt(std::max(0., 1 - upright * upright)) / std::abs(upright);
    oCut = {iEdge, iSurface, upright > 0, _thickness * (1 + 1.5 * lean)};
    return true;
  }

  /// The borders that lie on faces of a support.
  std::vector<std::pair<QOREdge*, QORSurface*>> FindOn(QORBody* iSupport) const {
    std::vector<std::pair<QOREdge*, QORSurface*>> found;
    const skins::LayDown support(QOROcctBridge::ToOcct(iSupport), QORResolution);
    QORShapes faces;
    for (int i = 0; i < _skin.Count(); i++) faces.push_back(_skin.Face(i));
    for (const TopoDS_Shape& edge : cutting::BorderOf(faces)) {
      const auto stretches = support.Follow(TopoDS::Edge(edge));
      if (stretches.size() != 1 || stretches[0].carrier.IsNull()) continue;
      QORCell *const border = QOROcctBridge::FindCell(edge), *const carrier =
                                                                 QOROcctBridge::FindCell(stretches[0].carrier);
      if (border && carrier && carrier->CastToFace())
        found.push_back({border->CastToEdge(), carrier->CastToFace()->GetSurface()});
    }
    return found;
  }

 private:
  walls::Skin _skin;
  double _thickness;
};

/// A face at one of the two distances, 1 or 2, from a face of the sheet.
struct Moved {
  QORGeometry *face, *image;
  int distance;
};

struct ThickSheet {
  QORBody* body = nullptr;
  std::vector<Moved> faces;
};

/// The faces that run against the normals of the sheet have their distances turned round.
ThickSheet Thicken(Steps& ioSteps, QORBody* iSheet, double iOffset1, double iOffset2, const std::vector<SideCut>& iCuts,
                   const QORListPtrQORCell& iReversed, QORListPtrQORCell& ioTricky) {
  QORBody* sheet = iSheet;
  QORVUXJournalList grown, thickened;
  if (!iCuts.empty()) {
    QORSkinExtrapol growth(ioSteps.GetFactory(), ioSteps.DataFor(grown), iSheet);
    growth.SetPropagationMode(0);
    for (const SideCut& side : iCuts) growth.Append(side.edge, side.reach);
    sheet = ioSteps.Keep(ioSteps.Run(growth, grown, ioTricky));
  }
  QORThickSurfacePlus thickening(ioSteps.DataFor(thickened), sheet, iOffset1, iOffset2);
  for (QORCell* const face : iReversed)
    for (QORGeometry* const image : ImagesOf(face, grown))
      if (auto* own = dynamic_cast<QORFace*>(image)) thickening.Append(own, -iOffset1, -iOffset2);
  ThickSheet thick{ioSteps.Keep(ioSteps.Run(thickening, thickened, ioTricky)), {}};
  for (QORCell* const face : FacesOf(iSheet))
    for (QORGeometry* const start : ImagesOf(face, grown))
      for (QORVUXJournalItem* const item : thickened.GetItems())
        if (item->GetAssociatedInfo() && item->GetFirstObjs()->Locate(start))
          for (QORGeometry* const image : *item->GetLastObjs())
            thick.faces.push_back({face, image, item->GetAssociatedInfo()->GetValue()});
  return thick;
}

void Follow(const QORVUXJournalList& iJournal, std::vector<Moved>& ioFaces) {
  std::vector<Moved> images;
  for (const Moved& moved : ioFaces)
    for (QORGeometry* const image : ImagesOf(moved.image, iJournal))
      images.push_back({moved.face, image, moved.distance});
  ioFaces.swap(images);
}

}  // namespace

QORTrimByThick::QORTrimByThick(const QORTopData& iData, QORBody* iToThick, QORBody* iToTrim, QORBody* iSupport,
                               double iOffset1, double iOffset2)
    : QORDRepOperator(QORVUXCheck(iToTrim)->GetFactory(), iData),
      _toThick(QORVUXCheck(iToThick)),
      _toTrim(iToTrim),
      _support(iSupport),
      _offset1(iOffset1),
      _offset2(iOffset2) {
  AddInputBody(iToThick, QORTopMainInput);
  AddInputBody(iToTrim, QORTopMainInput);
  if (iSupport) AddInputBody(iSupport, QORTopOtherInput);
}

const QORString* QORTrimByThick::GetDefaultOperatorId() {
  static const QORString id("TrimByThick");
  return &id;
}

void QORTrimByThick::SetCoefOriForShellToThick(QORShell* iShell, short iSense) {
  if (iSense < 0)
    _reversed.AppendUnique(iShell);
  else if (const int rank = _reversed.Locate(iShell))
    _reversed.RemovePosition(rank);
}
void QORTrimByThick::SetSideFaceFromEdge(QOREdge* iEdge, QORFace* iSide) {
  _sides.push_back({QORVUXCheck(iEdge), QORVUXCheck(iSide)->GetSurface()});
}
void QORTrimByThick::SetSpecSideSurface(QOREdge* iEdge, QORSurface* iSide) {
  _sides.push_back({QORVUXCheck(iEdge), QORVUXCheck(iSide)});
}

long QORTrimByThick::GetOffsetMappings(QORFace* iFace, QORListPtrQORFace& ioAtOffset1,
                                       QORListPtrQORFace& ioAtOffset2) const {
  if (FacesOf(_toThick).Locate(iFace) == 0) return E_FAIL;
  for (const Image& image : _images)
    if (image.face == iFace) (image.distance == 1 ? ioAtOffset1 : ioAtOffset2).AppendUnique(image.image);
  return S_OK;
}

long QORTrimByThick::CheckOutputOffsetMappings() const {
  if (_images.empty()) return E_FAIL;
  for (QORCell* face : FacesOf(_toThick))
    if (std::none_of(_images.begin(), _images.end(), [&](const Image& image) { return image.face == face; }))
      return S_FALSE;
  return S_OK;
}

void QORTrimByThick::GetTrickyCellsToThick(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const {
  ioCells.Append(_trickyToThick);
  for (QORCell* cell : _trickyToThick) ioDimensions.Append(cell->GetDimension());
}
void QORTrimByThick::GetTrickyCellsToTrim(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const {
  ioCells.Append(_trickyToTrim);
  for (QORCell* cell : _trickyToTrim) ioDimensions.Append(cell->GetDimension());
}

int QORTrimByThick::RunOperator() {
  _images.clear();
  _trickyToThick.RemoveAll(), _trickyToTrim.RemoveAll();
  SetResult(nullptr);
  if (!FacesOf(_toThick).Size() || std::abs(_offset1 - _offset2) < QORResolution) Fail(QOROutlineNothingToThicken);
  if (!FacesOf(_toTrim).Size()) Fail(QOROutlineNothingToTrim);

  const SidePlanner planner(_toThick, std::max(std::abs(_offset1), std::abs(_offset2)));
  std::vector<SideCut> cuts;
  SideCut cut;
  for (const Side& side : _sides) {
    if (!planner.Plan(side.edge, side.surface, cut)) Fail(QOROutlineNoSuchSide, side.edge);
    cuts.push_back(cut);
  }
  if (_support)
    for (const auto& [edge, surface] : planner.FindOn(_support)) {
      const bool isImposed =
          std::any_of(_sides.begin(), _sides.end(), [edge = edge](const Side& known) { return known.edge == edge; });
      if (!isImposed && planner.Plan(edge, surface, cut)) cuts.push_back(cut);
    }

  QORListPtrQORCell reversed;
  for (QORCell* const face : FacesOf(_toThick))
    if (_reversed.Locate(QORTopTools::GetShell(_toThick, face))) reversed.Append(face);
  Steps steps(*this);
  ThickSheet thick = Thicken(steps, _toThick, _offset1, _offset2, cuts, reversed, _trickyToThick);
  for (const SideCut& side : cuts) {
    const std::unique_ptr<QORTopOperator> tool(QORCreateTopSkin(GetFactory(), QORTopData(), side.surface));
    tool->Run();
    QORVUXJournalList own;
    QORSplitBySkin split(GetFactory(), steps.DataFor(own), thick.body, steps.Keep(tool->GetResult()));
    split.SetKeepBehind(side.isBehind);
    thick.body = steps.Keep(steps.Run(split, own, _trickyToThick));
    if (!thick.body) Fail(QOROutlineNoSuchSide, side.edge);
    Follow(own, thick.faces);
  }

  QORVUXJournalList trimmed;
  const std::unique_ptr<QORTopOperator> trim(Trimmer(steps.DataFor(trimmed), _toTrim, thick.body, _side < 0));
  QORBody* const result = steps.Run(*trim, trimmed, _trickyToTrim);
  if (!result) Fail(_side < 0 ? QOROutlineApart : QOROutlineAllGone);
  const QORListPtrQORCell before = FacesOf(_toTrim), after = FacesOf(result);
  if (before.Size() == after.Size() &&
      std::all_of(after.begin(), after.end(), [&](QORCell* face) { return before.Locate(face) > 0; }))
    Fail(QOROutlineApart);
  Follow(trimmed, thick.faces);
  for (const Moved& moved : thick.faces)
    if (auto* face = dynamic_cast<QORFace*>(moved.face), *image = dynamic_cast<QORFace*>(moved.image);
        face && image && after.Locate(image))
      _images.push_back({face, image, moved.distance});
  steps.Report(GetJournal());
  SetResult(result);
  return 0;
}

QORTrimByThick* QORCreateTrimByThick(const QORTopData& iData, QORBody* iToThick, QORBody* iToTrim, QORBody* iSupport,
                                     double iOffset1, double iOffset2) {
  return iToThick && iToTrim ? new QORTrimByThick(iData, iToThick, iToTrim, iSupport, iOffset1, iOffset2) : nullptr;
}
