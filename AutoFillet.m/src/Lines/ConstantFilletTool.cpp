#include <algorithm>
#include <utility>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Context.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Support.h"
#include "Lines/FrontiersExtractor.h"
#include "Lines/WorkBodyCreator.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoConstantFilletTool.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoConstantFilletTool, QORAutoTool);

QORAutoConstantFilletTool::QORAutoConstantFilletTool(QORTopOracle* iOracle) : QORAutoTool(iOracle) {}
QORAutoConstantFilletTool::~QORAutoConstantFilletTool() = default;

bool QORAutoConstantFilletTool::HasEdgeRadii() const {
  return QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_MultiRadius);
}

void QORAutoConstantFilletTool::SetRadii(double iConvex, double iConcave) {
  _convex = iConvex, _concave = iConcave;
  std::tie(_least, _most) = std::minmax(iConvex, iConcave);
}

void QORAutoConstantFilletTool::SetRadData(const QORListValQORAutoFilletRadiusData& iRadii) {
  _edgeRadii = iRadii;
  _radiusOf.clear();
  for (const QORAutoFilletRadiusData& own : iRadii) _radiusOf.emplace(own.GetEdgeTag(), own.GetRadius());
  std::tie(_least, _most) = std::minmax(_convex, _concave);
  if (!HasEdgeRadii()) return;
  for (const QORAutoFilletRadiusData& own : iRadii)
    _least = std::min(_least, own.GetRadius()), _most = std::max(_most, own.GetRadius());
}

void QORAutoConstantFilletTool::WarnOfWallsAcross(QORAutoBaseAtomicOperation* iOperation,
                                                  const QORListPtrQORAutoBasePolyLineSupport& iSupports) {
  QORAutoBasePolyLineSupportConnexion across(GetOracle(), QORVUXCheck(_radii.get()));
  across.SetSelectedSupports(iSupports);
  across.Compute(iOperation->GetWorkBody(), iOperation, false, nullptr);
}

double QORAutoConstantFilletTool::GetRadiusOf(QOREdge* iEdge) const {
  const auto found = _radiusOf.find(QORVUXCheck(iEdge)->GetPersistentTag());
  return found == _radiusOf.end() ? 0 : found->second;
}

double QORAutoConstantFilletTool::GetQuarterMinRadius() const { return std::min(_convex, _concave) / 4; }
double QORAutoConstantFilletTool::GetHalfMaxRadius() const {
  return (HasEdgeRadii() ? _most : std::max(_convex, _concave)) / 2;
}

bool QORAutoConstantFilletTool::UseBlendForLinearZones(const bool* iOn) { return _blends = iOn ? *iOn : _blends; }
bool QORAutoConstantFilletTool::FitTrimRibbon(const bool* iOn) {
  return _fitsTrimRibbon = iOn ? *iOn : _fitsTrimRibbon;
}
bool QORAutoConstantFilletTool::UseEnhancedHardZonesManagement(const bool* iOn) {
  return _enhancesHardZones = iOn ? *iOn : _enhancesHardZones;
}

QORHardZoneSubdivisionSpec* QORAutoConstantFilletTool::GetHardZoneSubdivisionSpec() {
  if (!_subdivision) _subdivision = std::make_unique<QORHardZoneSubdivisionSpec>(GetOracle());
  _subdivision->enabled = _enhancesHardZones;
  _subdivision->length = 3 * GetHalfMaxRadius();
  return _subdivision.get();
}

QORAutoBasePolyLineSupportConnexion* QORAutoConstantFilletTool::CreateSupportConnexion(
    QORAutoBaseAtomicOperation* iOperation, QORPersistentBody* iBody) {
  if (!_radii) _radii = std::make_unique<QORAutoFilletRadiiSpecification>();
  _radii->SetConvexRadius(_convex);
  _radii->SetConcaveRadius(_concave);
  QORBody* const skin = QORVUXCheck(iOperation)->GetSkinRepresentation()->GetBody(GetOracle()->GetThreadContext());
  for (QORFace* face : _removeFaces)
    if (face->IsIn(skin)) _removedSupports.AppendUnique(QORAutoBasePolyLineSupport::GetSupportOfCell(face));
  auto connexion = std::make_unique<QORAutoBasePolyLineSupportConnexion>(GetOracle(), _radii.get());
  connexion->SetRadiusData(_edgeRadii);
  connexion->SetSelectedSupports(_removedSupports);
  connexion->Compute(iBody, iOperation, _smoothFrontiers, iBody);
  return connexion->HasLinks() ? connexion.release() : nullptr;
}

QORAutoWorkBodyCreator* QORAutoConstantFilletTool::CreateWorkBodyCreator() {
  auto* const creator = new QORAutoKeepFaceWorkBodyCreator(GetOracle());
  creator->SetTool(this);
  return creator;
}

QORAutoBaseFrontiersExtractor* QORAutoConstantFilletTool::PrepareAtomicOperation(
    QORAutoBaseAtomicOperation* iOperation) {
  return QORVUXCheck(iOperation)->GetPolyLineSupportConnexion() ? new QORAutoFilletFrontiersExtractor(iOperation, *this)
                                                                : nullptr;
}
