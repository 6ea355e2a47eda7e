#include "Operators/Compare.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Factory.h"
#include "Geometry/OcctGeometry.h"
#include "Ground/ShapeCompare.h"
#include "Topology/OcctBridge.h"

// ---------------------------------------------------------------- at the same place

int QORBodiesMapping::Run() {
  _pairs.clear();
  double tolerance = _tolerance > 0 ? _tolerance : _reference->GetFactory()->GetResolution();
  QORShapes left;
  bool apart = false;
  QORError* error = VUXTkCompatCtx::Run([&] {
    for (const cutting::Match& match : cutting::MatchCells(
             QOROcctBridge::ToOcct(_reference), QOROcctBridge::ToOcct(_body), _angle * M_PI / 180, tolerance, left)) {
      _pairs.push_back({QOROcctBridge::FindCell(match.first), QOROcctBridge::FindCell(match.second), match.deviation});
      apart |= match.deviation > tolerance;
    }
  });
  if (error) QORError::Throw(error);
  _unmapped = !left.empty();
  _status = _unmapped || apart;
  return 0;
}

void QORBodiesMapping::GetMapped(QORListPtrQORGeometry& ioReference, QORListPtrQORGeometry& ioBody,
                                 QORRawColldouble& ioDeviations) const {
  for (const Pair& pair : _pairs) {
    ioReference.Append(pair.reference);
    ioBody.Append(pair.cell);
    ioDeviations.Append(pair.deviation);
  }
}

QORBodiesMapping* CreateBodiesMapping(QORBody* iReference, QORBody* iBody, int) {
  return iReference && iBody ? new QORBodiesMapping(iReference, iBody) : nullptr;
}

// ---------------------------------------------------------------- anywhere

const QORTrdOptions QORTrdOptionsOnlyIsometry{true}, QORTrdOptionsDefault{false};

void QORTrdReport::Give(const std::vector<Group>& iGroups, QORListPtrVUXVoidP& ioFirst, QORListPtrVUXVoidP& ioSecond) {
  for (const Group& group : iGroups) {
    ioFirst.Append(new QORListPtrQORCell(group.first));
    ioSecond.Append(new QORListPtrQORCell(group.second));
  }
}

QORTrdReport* QORPGMCreateTrdReportBody() { return new QORTrdReport; }

long QORBodyAnalyzer::GetMainDirections(int iBody, QORListValQORMathVector& ioDirections, QORRawColldouble& ioScores,
                                        QORListPtrVUXVoidP& ioFaces) const {
  if (iBody < 1 || iBody > _bodies.Size() || !_bodies[iBody]) return E_INVALIDARG;
  for (const cutting::Generator& generator : cutting::FindGenerators(QOROcctBridge::ToOcct(_bodies[iBody]))) {
    ioDirections.Append(QORFromOcct(generator.direction));
    ioScores.Append(generator.share);
    auto* faces = new QORListPtrQORFace;
    for (const TopoDS_Shape& face : generator.faces)
      if (QORCell* cell = QOROcctBridge::FindCell(face)) faces->Append(cell->CastToFace());
    ioFaces.Append(faces);
  }
  return 0;
}

long QORBodyAnalyzer::Compare(int i, int j, double iSimilarity, const QORTrdOptions& iOptions,
                              QORTrdReport* oReport) const {
  if (std::min(i, j) < 1 || std::max(i, j) > _bodies.Size() || !_bodies[i] || !_bodies[j]) return E_INVALIDARG;
  cutting::Likeness likeness = cutting::FindMotion(QOROcctBridge::ToOcct(_bodies[i]), QOROcctBridge::ToOcct(_bodies[j]),
                                                   _factory->GetResolution(), !iOptions.onlyIsometry);
  using Group = QORTrdReport::Group;
  auto groupOf = [](const QORShapes& first, const QORShapes& second) {
    Group group;
    for (const TopoDS_Shape& face : first) group.first.Append(QOROcctBridge::FindCell(face));
    for (const TopoDS_Shape& face : second) group.second.Append(QOROcctBridge::FindCell(face));
    return group;
  };
  QORTrdReport report;
  report._similarity = likeness.share;
  gp_Mat turn = likeness.motion.VectorialPart();
  gp_XYZ shift = likeness.motion.TranslationPart();
  report._motion =
      QORMathTransformation(QORMath3x3Matrix({turn(1, 1), turn(2, 1), turn(3, 1)}, {turn(1, 2), turn(2, 2), turn(3, 2)},
                                             {turn(1, 3), turn(2, 3), turn(3, 3)}),
                            {shift.X(), shift.Y(), shift.Z()});
  for (const cutting::Match& match : likeness.same) report._same.push_back(groupOf({match.first}, {match.second}));
  if (!iOptions.onlyIsometry) {
    for (const cutting::Match& match : likeness.modified)
      report._modified.push_back(groupOf({match.first}, {match.second}));
    if (!likeness.firstOnly.empty() || !likeness.secondOnly.empty())
      report._other.push_back(groupOf(likeness.firstOnly, likeness.secondOnly));
  }
  if (oReport) *oReport = report;
  return likeness.share > 0 && likeness.share >= iSimilarity ? 0 : E_FAIL;
}

QORBodyAnalyzer* QORPGMCreateBodyAnalyzer(QORGeoFactory* iFactory, QORSoftwareConfiguration*,
                                          const QORListPtrQORBody& iBodies) {
  return iFactory && iBodies.Size() ? new QORBodyAnalyzer(iFactory, iBodies) : nullptr;
}
