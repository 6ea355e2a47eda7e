/*
 * Strings the edges of a wire body into one curve and maps an abscissa from 0 to 1, in proportion
 * to length, to a parameter on one of its edge curves and back. CreateCompositeCurve gathers
 * edges, curves, orientations and limits in parallel lists. The mapping makes a Piece with a table
 * of lengths from each curve and sets joints between them; points and tangents then go through
 * GetParam. The distance search needs the composite alone. Ranks of curves count from 0 for
 * callers, while the _curves list counts from 1.
 */
#include "Topology/CompositeCurve.h"

#include <algorithm>
#include <cstdlib>

#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "Geometry/PointOnGeometry.h"

QORFrFCompositeCurve* CreateCompositeCurve(QORBody* iWire, int, int) {
  if (!iWire) return nullptr;
  QORListPtrQORDomain wires;
  iWire->GetDomains(wires, 1, 3);
  std::unique_ptr<QORFrFCompositeCurve> composite(new QORFrFCompositeCurve);
  for (QORDomain* wire : wires)
    for (int i = 1; i <= wire->GetNbCells(); i++) {
      short onWire = 1, onEdge = 1;
      QOREdge* edge = wire->GetCell(i, &onWire)->CastToEdge();
      QOREdgeCurve* curve = edge->GetCurve(&onEdge);
      QORCrvLimits limits;
      // One edge without a curve or limits gives up the whole composite; the unique_ptr frees what
      // was gathered.
      if (!curve || edge->GetLimits(limits) < 0) return nullptr;
      composite->_edges.Append(edge);
      composite->_curves.Append(curve);
      // An edge passed backwards in the wire (-1) whose curve also runs against the edge (-1) is
      // run along its curve: the product is +1.
      composite->_orientations.push_back(short(onWire * onEdge));
      composite->_limits.push_back(limits);
    }
  return composite->_curves.Size() ? composite.release() : nullptr;
}

QOREdgeCurve* QORFrFCompositeCurve::GetCurve(int iRank) const {
  return iRank < 0 || iRank >= GetNumberOfCurves() ? nullptr : static_cast<QOREdgeCurve*>(_curves[iRank + 1]);
}

QOREdgeCurve* QORFrFCompositeCurve::GetCurve(int iRank, QORCrvLimits& oLimits) const {
  QOREdgeCurve* curve = GetCurve(iRank);
  if (curve) oLimits = _limits[iRank];
  return curve;
}

short QORFrFCompositeCurve::GetOrientation(int iRank) const {
  return iRank < 0 || iRank >= GetNumberOfCurves() ? short(0) : _orientations[iRank];
}

// ------------------------------------------------------------------ lengths

// Lengths are known at some places of each curve; what is asked for lies near one of them.
double QORFrFCompositeCurveMapping::Piece::LengthAt(double iParam) const {
  // Finds the table interval that holds the parameter and measures only from its start. With
  // params 0, 1, 2, 3, a value of 1.5 gives i = 1. The clamp keeps to real intervals at the ends:
  // 3 gives i = 2, and anything below 0 gives i = 0.
  const size_t i = std::clamp<size_t>(std::upper_bound(params.begin(), params.end(), iParam) - params.begin(), 1,
                                      params.size() - 1) -
                   1;
  return lengths[i] + QORMassProperties1D(nullptr, curve)
                          .GetLengthFromParams(curve->CreateParam(params[i]), curve->CreateParam(iParam));
}

double QORFrFCompositeCurveMapping::Piece::ParamAt(double iLength) const {
  const size_t i = std::clamp<size_t>(std::upper_bound(lengths.begin(), lengths.end(), iLength) - lengths.begin(), 1,
                                      lengths.size() - 1) -
                   1;
  QORCrvParam found;
  QORMassProperties1D(nullptr, curve).GetParamFromLength(curve->CreateParam(params[i]), iLength - lengths[i], found);
  // Keeps a result that strays past an end within the limits of the piece.
  return std::clamp(found.GetParam(), params.front(), params.back());
}

QORFrFCompositeCurveMapping* CreatePreciseCompositeCurveMapping(const QORFrFCompositeCurve* iCurve) {
  if (!iCurve) return nullptr;
  constexpr int places = 16;
  auto* mapping = new QORFrFCompositeCurveMapping;
  mapping->_joints.push_back(0);
  for (int c = 0; c < iCurve->GetNumberOfCurves(); c++) {
    QORCrvLimits limits;
    QORFrFCompositeCurveMapping::Piece piece{iCurve->GetCurve(c, limits), iCurve->GetOrientation(c), {}, {}};
    const double low = limits.GetLow().GetParam(), high = limits.GetHigh().GetParam();
    const QORMassProperties1D measure(nullptr, piece.curve);
    for (int i = 0; i <= places; i++) {
      // The places are evenly spaced in parameter, not in length: limits 2 and 10 give 2, 2.5, 3
      // and so on to 10. Lengths add up from the low end, whatever the orientation.
      piece.params.push_back(low + (high - low) * i / places);
      piece.lengths.push_back(i ? piece.lengths[i - 1] +
                                      measure.GetLengthFromParams(piece.curve->CreateParam(piece.params[i - 1]),
                                                                  piece.curve->CreateParam(piece.params[i]))
                                : 0);
    }
    mapping->_joints.push_back(mapping->_joints.back() + piece.lengths.back());
    mapping->_pieces.push_back(piece);
  }
  // The total must be taken before the joints are divided by it. Pieces of length 2, 3 and 5 give
  // joints 0, 2, 5, 10, which become 0, 0.2, 0.5, 1.
  mapping->_length = mapping->_joints.back();
  for (double& joint : mapping->_joints) joint /= mapping->_length;
  mapping->_joints.back() = 1;
  return mapping;
}

double QORFrFCompositeCurveMapping::GetAbscissa(int iRank, const QORCrvParam& iParam) const {
  // No valid place yields -1, since other results are clamped to 0 to 1.
  if (iRank < 0 || iRank >= int(_pieces.size())) return -1;
  const Piece& piece = _pieces[iRank];
  const double length = piece.LengthAt(iParam.GetParam());
  // A piece run against its curve is measured from the high end: on a curve of length 5, a place
  // at length 2 has a run of 3.
  const double run = piece.orientation > 0 ? length : piece.lengths.back() - length;
  return std::clamp(_joints[iRank] + run / _length, 0., 1.);
}

long QORFrFCompositeCurveMapping::GetParam(double iAbscissa, QORFrFCCvParam& oPlace, int iImposed) const {
  constexpr double sameJoint = 1e-9;
  const double abscissa = std::clamp(iAbscissa, 0., 1.);
  // At a joint the later piece wins: with joints 0, 0.2, 0.5, 1, abscissa 0.2 gives rank 1.
  // Abscissa 1 would give a rank past the end and is cut back to the last piece, 2.
  int rank =
      std::min(int(std::upper_bound(_joints.begin(), _joints.end(), abscissa) - _joints.begin()), int(_pieces.size())) -
      1;
  // At a joint the caller may ask for the piece on either side, so imposing 0 at 0.2 gives the end
  // of the first curve. A rank whose piece does not reach the abscissa is ignored.
  if (iImposed >= 0 && iImposed < int(_pieces.size()) && abscissa >= _joints[iImposed] - sameJoint &&
      abscissa <= _joints[iImposed + 1] + sameJoint)
    rank = iImposed;
  const Piece& piece = _pieces[rank];
  const double run = std::clamp((abscissa - _joints[rank]) * _length, 0., piece.lengths.back());
  const double param = piece.ParamAt(piece.orientation > 0 ? run : piece.lengths.back() - run);
  oPlace = QORFrFCCvParam(rank, piece.curve->CreateParam(param));
  return 0;
}

long QORFrFCompositeCurveMapping::EvalPoint(double iAbscissa, QORMathPoint& oPoint) const {
  QORFrFCCvParam place;
  GetParam(iAbscissa, place);
  return _pieces[place.GetRank()].curve->EvalPoint(place.GetParam(), oPoint) ? 0 : long(E_FAIL);
}

long QORFrFCompositeCurveMapping::EvalTangent(double iAbscissa, QORMathVector& oTangent, int iImposed) const {
  QORFrFCCvParam place;
  GetParam(iAbscissa, place, iImposed);
  const Piece& piece = _pieces[place.GetRank()];
  if (!piece.curve->EvalTangent(place.GetParam(), oTangent)) return E_FAIL;
  // The tangent follows the run of the composite, not that of the curve beneath it.
  if (piece.orientation < 0) oTangent = -oTangent;
  return 0;
}

void QORFrFCompositeCurveMapping::GetJunctions(int& oCount, double*& oAbscissas) const {
  oCount = int(_joints.size());
  // The array passes to the caller, who must release it with free and not with delete. It holds
  // one entry more than there are pieces, both ends included.
  oAbscissas = static_cast<double*>(std::malloc(_joints.size() * sizeof(double)));
  std::copy(_joints.begin(), _joints.end(), oAbscissas);
}

// ------------------------------------------------------------------ distance

QORFrFDistanceMin* CreateDistanceMin(QORGeoFactory* iFactory, const QORMathPoint& iPoint, QORFrFCompositeCurve* iCurve,
                                     int) {
  if (!iFactory || !iCurve) return nullptr;
  auto* nearest = new QORFrFDistanceMin;
  nearest->_distance = QORMathInfinite;
  for (int i = 0; i < iCurve->GetNumberOfCurves(); i++) {
    QORCrvLimits limits;
    QOREdgeCurve* curve = iCurve->GetCurve(i, limits);
    QORDistanceMin search(iFactory, nullptr, iPoint, curve);
    search.SetLimits(limits);
    // A later curve must be strictly nearer to win, so when the nearest point is a joint met at
    // equal distance from both curves, the lower rank is kept.
    if (search.GetDistance() >= nearest->_distance) continue;
    QORCrvParam param;
    search.GetParam(param);
    nearest->_distance = search.GetDistance();
    nearest->_place = QORFrFCCvParam(i, param);
  }
  return nearest;
}
