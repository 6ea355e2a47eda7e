/*
 * Carries points from one shell of a sheet to another by way of a bend line that both share. A
 * point is dropped on the first shell, its foot on the line is carried by CarryPlace, and its
 * length along the section there is laid off on the section of the second shell. Each Side
 * prepares its shell once, with slits and holes closed, and keeps the line and the optional spine
 * that places are measured on. ExtendFirstShell must run before Carry if points beside the first
 * shell are to be accepted. Carry answers with an Outcome, and fills its Image step by step, so
 * parts of it may be set even when the point is refused.
 */
#include "QORUnFoldedAeroOperator.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"
#include "Operators/Assemble.h"
#include "Operators/Primitives.h"
#include "Operators/Simplify.h"
#include "PlaceLaw.h"
#include "QORUnFoldedAeroMessages.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"
#include "UnFoldedAero/TopoTools.h"

namespace {

// An error raised while running becomes null here, so the callers can fall back on the shell they
// were given.
QORBody* ResultOf(QORTopOperator& ioOperation) {
  const std::unique_ptr<QORError> error = QORTry([&] { ioOperation.Run(); });
  return error ? nullptr : ioOperation.GetResult();
}

/// Whether free borders lie on each other, as on both sides of a tear.
bool HasSlits(QORBody* iShell) {
  QORListPtrQOREdge borders;
  QORGMLumoShapeUtilities::GetBorderEdgeList(iShell, borders);
  const double near = iShell->GetFactory()->GetResolution();
  const auto isOn = [&](const QORMathPoint& point, QOREdge* edge) {
    QORMathBox box;  // of hundreds of borders, as round holes, nearly all lie elsewhere
    QORCrvParam place;
    edge->GetBox(box);
    return box.SquareDistanceTo(QORMathBox(point, point)) <= near * near && edge->GetCurve() &&
           edge->GetCurve()->GetParamOf(point, place);
  };
  // One point stands for a whole edge. The edge itself is left out, since its own point lies on it
  // and every shell with a border would seem torn.
  return std::ranges::any_of(borders, [&](QOREdge* edge) {
    QORMathPoint middle;
    edge->GetReferencePoint(middle);
    return std::ranges::any_of(borders, [&](QOREdge* other) { return other != edge && isOn(middle, other); });
  });
}

/// The shell itself when it has no slits without width, or when they cannot be closed.
QORBody* CloseSlits(QORBody* iShell, const QORTopData& iData) {
  if (!HasSlits(iShell)) return iShell;
  QORListPtrQORBody shell;
  shell.Append(iShell);
  const std::unique_ptr<QORTopOperator> joint(QORCreateTopAssemble(iShell->GetFactory(), iData, shell));
  QORBody* const closed = ResultOf(*joint);
  return closed ? closed : iShell;
}

/// The shell itself when it has no holes, or when they cannot be closed.
QORBody* CloseHoles(QORBody* iShell, const QORTopData& iData) {
  QORListPtrQORCell faces;
  QORListPtrQOREdge holes;
  iShell->GetCells(2, faces);
  // Loops with a negative location count as holes. Of these, an edge is taken when the shell uses
  // it once; one that is used twice joins two faces and is no free border.
  for (QORCell* face : faces)
    for (int i = 1; i <= face->GetNbDomains(); i++) {
      short location;
      QORDomain* const loop = face->GetDomain(i, &location);
      for (int k = 1; location < 0 && k <= loop->GetNbCells(); k++)
        if (QOREdge* const edge = loop->GetCell(k)->CastToEdge(); edge->GetNbUses(iShell) == 1) holes.Append(edge);
    }
  if (!holes.Size()) return iShell;
  QORRemoveEdgePlusOpe removal(iShell->GetFactory(), iData, iShell);
  removal.Append(holes);
  QORBody* const closed = ResultOf(removal);
  return closed ? closed : iShell;
}

/// Whether a point stands above a shell, and where. Its foot on the border counts only when it is right below.
bool StandsOn(const ShellSections& iShell, const QORMathPoint& iPoint, double iNear, ShellSections::Place& oPlace) {
  // When this succeeds oPlace is filled even if the answer below is no, and Carry relies on that
  // to name the nearest face.
  if (!iShell.Find(iPoint, oPlace)) return false;
  const QORMathVector off = iPoint - oPlace.point, normal = iShell.GetNormal(oPlace);
  // What is left of the offset after its part along the normal is taken away is the sideways miss.
  // An offset of (0.3, 0, 5) over a normal along z misses by 0.3, however high the point stands.
  return (off - normal * (off * normal)).Norm() <= iNear;
}

}  // namespace

// CloseSlits and CloseHoles return their input when they have nothing to do, so these members may
// be the caller's own shell, which has to stay.
QORUnFoldedAeroOperator::Side::~Side() {
  wider.reset();
  for (QORBody* body : {widerBody, filled, closed})
    if (body && body != shellBody && body->GetFactory()) body->GetFactory()->Remove(body, 1);
}

// Each member feeds the next: closed is needed for filled, and filled for shell. Members are
// initialised in the order of their declaration, so the class must keep declaring them in this
// order.
QORUnFoldedAeroOperator::Side::Side(const SheetState& iState, const QORTopData& iData)
    : shellBody(iState.shell),
      closed(CloseSlits(iState.shell, iData)),
      filled(CloseHoles(closed, iData)),
      shell(filled, iData.GetSoftwareConfiguration()),
      bendLine(iState.bendLine) {
  // A spine that is the bend line itself is not stored, so that Cut takes its direct way.
  if (iState.spine && iState.spine != iState.bendLine) spine.emplace(iState.spine);
  if (iState.across) SetAcross(*iState.across);
}

/// The direction is given once: it holds halfway along the line.
void QORUnFoldedAeroOperator::Side::SetAcross(const QORMathVector& iAcross) {
  constexpr double kInShell = 0.5 * QORPI / 180;
  const double middle = bendLine.GetLength() / 2;
  ShellSections::Place place;
  if (!shell.Find(bendLine.GetPoint(middle), place)) return;
  const QORMathVector normal = shell.GetNormal(place);
  // The normal crossed with the tangent points to the left of the line. With the normal along z
  // and the tangent along x, left is y, so a direction (0, 1, 0) gives sense 1 and one along x
  // gives 0.
  const double left = (normal ^ bendLine.GetTangent(middle)) * iAcross;
  sense = std::abs(left) < 1e-9 ? 0 : left > 0 ? 1 : -1;
  // For a unit direction this holds up to half a degree out of the shell's tangent plane.
  hasAcrossInShell = std::abs(normal * iAcross) <= std::sin(kInShell);
}

// The place is a length on the spine, but the section starts on the bend line: the plane square to
// the spine may cross that line several times, and the crossing nearest to the spine point is
// taken. Without a crossing the section is empty, which callers must test.
ShellSections::Section QORUnFoldedAeroOperator::Side::Cut(const ShellSections& iShell, double iPlace,
                                                          double iMost) const {
  const QORMathPoint origin = Spine().GetPoint(iPlace);
  const QORMathVector normal = Spine().GetTangent(iPlace);
  if (!spine) return iShell.Cut(origin, normal, iMost);
  const QORMathPoint* nearest = nullptr;
  QORMathPoint point, best;
  for (const double place : bendLine.Cross(origin, normal)) {
    point = bendLine.GetPoint(place);
    if (!nearest || point.DistanceTo(origin) < best.DistanceTo(origin)) best = point, nearest = &best;
  }
  return nearest ? iShell.Cut(best, normal, iMost) : ShellSections::Section();
}

// Sides are 1 for left and -1 for right, so the product tells whether left stays left. Senses 1
// and -1 give -1, and a length of 20 is then laid off as -20. If either sense is 0, GetOnlySide
// decides, and a shell on both sides counts as 0 and leaves 1.
QORUnFoldedAeroOperator::QORUnFoldedAeroOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 const SheetState& iFrom, const SheetState& iTo,
                                                 QORUnFoldedAeroReportLaw* iLaw)
    : _factory(iFactory),
      _configuration(iData.GetSoftwareConfiguration()),
      _from(iFrom, iData),
      _to(iTo, iData),
      _law(iLaw) {
  // Without directions an image stays on the same side of the line, unless one shell lies to its left and the other one
  // to its right.
  _sense = _from.sense && _to.sense ? _from.sense * _to.sense : _from.GetOnlySide() * _to.GetOnlySide() < 0 ? -1 : 1;
}
QORUnFoldedAeroOperator::~QORUnFoldedAeroOperator() = default;

// Without a law places keep their proportion: 30 on a line of 100 becomes 60 on a line of 200. A
// PlaceLaw is asked for the length directly, which saves the detour through vertices.
bool QORUnFoldedAeroOperator::CarryPlace(double iPlace, double& oPlace) const {
  const QORUnFoldedAeroCompositeWire &from = _from.Spine(), &to = _to.Spine();
  if (from.GetBody() == to.GetBody()) return oPlace = iPlace, true;
  if (!_law) return oPlace = iPlace / from.GetLength() * to.GetLength(), true;
  if (const auto* const law = dynamic_cast<const PlaceLaw*>(_law)) return law->Carry(iPlace, false, oPlace);
  // A law of the caller's own speaks of points.
  QORUnFoldedVertex place(_factory);
  const int edge = from.GetEdgeAt(iPlace);
  place._Object = QORCreateVertex(_factory, {}, from.GetPoint(iPlace));
  // Edges count from 0 in the composite wire but from 1 in the vertex.
  place._Wire = from.GetWire(), place._CellNumber = edge + 1, place._Param = from.GetParam(iPlace, edge);
  QORUnFoldedVertex* found = nullptr;
  if (_law->FindEquivalentPointFromWire1ToWire2(&place, found) < 0 || !found) return false;
  // The vertex that the law hands out is owned from here on, so the early return below frees it
  // too.
  const std::unique_ptr<QORUnFoldedVertex> image(found);
  QORListPtrQORCell vertices;
  if (image->_Object) image->_Object->GetCells(0, vertices);
  QORMathPoint point;
  if (vertices.Size() != 1 || vertices[1]->CastToVertex()->GetMathPoint(point) < 0) return false;
  oPlace = to.Project(point);
  return true;
}

/// Where only one side of a bend line has a shell.
double QORUnFoldedAeroOperator::Side::GetOnlySide() const {
  const ShellSections::Section section =
      shell.Cut(bendLine.GetPoint(bendLine.GetLength() / 2), bendLine.GetTangent(bendLine.GetLength() / 2));
  const double left = section ? section.GetReach(true) : 0, right = section ? section.GetReach(false) : 0;
  // A side counts as empty when it reaches at most a hundredth of the other. Reaches of 50 and 0.2
  // give 1 for left, while 50 and 1 give 0, since 1 is more than 0.5.
  return std::min(left, right) > 1e-2 * std::max(left, right) ? 0 : left > right ? 1 : -1;
}

// This asks the shell itself and not the wider one, so ExtendFirstShell does not change the
// answer.
bool QORUnFoldedAeroOperator::LiesBeside(const QORMathPoint& iPoint) const {
  ShellSections::Place place;
  return !StandsOn(_from.shell, iPoint, 2 * _factory->GetResolution(), place);
}

void QORUnFoldedAeroOperator::ExtendFirstShell() {
  if (_from.wider) return;
  const QORTopData quiet(_configuration);
  if (QORTry([&] {
        QORUnFoldedAeroTopoTools::ShellExtrapolation(_factory, _from.filled, _from.bendLine.GetBody(), _from.widerBody,
                                                     quiet);
      }))
    return;  // what cannot go on ends at its border
  if (_from.widerBody) _from.wider = std::make_unique<ShellSections>(_from.widerBody, _configuration);
}

QORUnFoldedAeroOperator::Outcome QORUnFoldedAeroOperator::Carry(const QORMathPoint& iPoint, Image& oImage) const {
  const double resolution = _factory->GetResolution();
  ShellSections::Place place;
  const ShellSections* shell = &_from.shell;
  const bool stands = StandsOn(*shell, iPoint, 2 * resolution, place);
  // A negative face means that no foot was found at all. A point that merely misses sideways has
  // one, and goes on to the wider shell if there is one.
  if (place.face < 0) return BesideShell;
  oImage.from = shell->GetFace(place);
  if (!stands && _from.wider) shell = _from.wider.get();
  if (!stands && !(_from.wider && StandsOn(*shell, iPoint, 2 * resolution, place))) return BesideShell;
  // A negative limit means that any distance is accepted.
  if (_farthest >= 0 && iPoint.DistanceTo(place.point) > _farthest + resolution) return BesideShell;

  double behind;
  const double foot = _from.Spine().Project(place.point, &behind);
  oImage.beyond = behind;
  if (behind > resolution) {
    oImage.beyond = 0;
    if (_from.spine || !_beyondEnds) return BesideSpine;
    // The half of the line in which the foot lies tells which end the point is past.
    return CarryBeyond(place, foot > _from.bendLine.GetLength() / 2, oImage);
  }
  double target;
  if (!CarryPlace(foot, target)) return BesideSpine;

  // Lengths count from the bend line, also where a shell begins beside it.
  const ShellSections::Section from = _from.Cut(*shell, foot, HUGE_VAL);
  double length;
  if (!from || !from.GetLength(place.point, length)) return NoSection;
  oImage.beyond = std::max(oImage.beyond, std::abs(length) - from.GetReach(length > 0));
  // With a length of 30, a gap of 2 here and 0.5 on the other shell, the line is 32 away and 31.5
  // remains to be laid off there.
  length = (length + from.GetGap()) * _sense;
  ShellSections::Section to = _to.Cut(target, std::abs(length) * 1.01 + resolution);
  if (!to) return NoSection;
  length -= to.GetGap();
  if (_angles) {
    // The law runs over the fraction of the line, from 0 to 1. At 60 degrees the length is
    // doubled, or halved if _shorter is set, and the turn then goes the other way.
    const double angle = _angles->Eval(target / _to.Spine().GetLength()) * (_shorter ? -1 : 1);
    const double factor = _shorter ? std::cos(angle) : 1 / std::cos(angle);
    // A negative factor means a turn of more than 90 degrees, where the section would run
    // backwards.
    if (!std::isfinite(factor) || factor < 0) return NoSection;
    length *= factor;
    const QORMathVector turned =
        QORMathTransformation(QORMathLine(to.GetStart(), _axis), angle) * _to.Spine().GetTangent(target);
    to = _to.shell.Cut(to.GetStart(), turned, std::abs(length) * 1.01 + resolution);
    if (!to) return NoSection;
  }
  ShellSections::Place image;
  if (!to.GetPlace(length, image)) return BeyondBorder;
  oImage.beyond = std::max(oImage.beyond, std::abs(length) - to.GetReach(length > 0));
  oImage.point = image.point, oImage.to = _to.shell.GetFace(image);
  return Done;
}

/// First along the section at the end of the line, then square to that section, away from the line.
QORUnFoldedAeroOperator::Outcome QORUnFoldedAeroOperator::CarryBeyond(const ShellSections::Place& iFrom, bool iAtEnd,
                                                                      Image& oImage) const {
  const double ends[2] = {iAtEnd ? _from.bendLine.GetLength() : 0, iAtEnd ? _to.bendLine.GetLength() : 0};
  const ShellSections::Section from = _from.Cut(ends[0]), to = _to.Cut(ends[1]);
  if (!from || !to) return NoSection;
  // Together with the sense this is the same reckoning as in Carry: add the gap of the first
  // shell, apply the sense, subtract the gap of the second.
  const double across = from.Project(iFrom.point), gaps = from.GetGap() * _sense - to.GetGap();
  ShellSections::Place foot, start;
  QORMathVector alongFrom, alongTo;
  if (!from.GetPlace(across, foot, &alongFrom)) return NoSection;
  // The tangent of the first section serves as normal of the second cut, so this section leaves
  // the first one at a right angle.
  const ShellSections::Section out = _from.shell.Cut(foot.point, alongFrom);
  double length;
  if (!out || !out.GetLength(iFrom.point, length)) return NoSection;
  if (!to.GetPlace(across * _sense + gaps, start, &alongTo)) return BeyondBorder;
  const ShellSections::Section image = _to.shell.Cut(start.point, alongTo, std::abs(length) * 1.01 + 1e-3);
  if (!image) return NoSection;
  const QORMathVector outwards = _to.bendLine.GetTangent(ends[1]) * (iAtEnd ? 1 : -1);
  ShellSections::Place place;
  // A section may run either way, so its tangent is compared with the direction out of the line.
  // At the start of the line that direction is the reversed tangent.
  if (!image.GetPlace(std::abs(length) * (image.GetTangent() * outwards > 0 ? 1 : -1), place)) return BeyondBorder;
  oImage.point = place.point, oImage.to = _to.shell.GetFace(place);
  return Done;
}
