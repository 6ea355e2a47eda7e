/*
 * Describes a chain of edges by its length, centre and convexity, and ties it to the vertices at
 * its two ends. The constructor enters the ribbon at both vertices, and questions about an end are
 * then passed on to the vertex, which knows the other ribbons there. Compare orders ribbons by
 * measured and counted values, not by addresses; SetCommonCentre has to run before it.
 */
#include "QORFOPRibbon.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Base/Diagnosis.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Fillet.h"
#include "QORAutoFilletMessages.h"
#include "SideFaces.h"
#include "Topology/Places.h"

QORFOPRibbon::QORFOPRibbon(QORBody* iBody, const QORListPtrQOREdge& iEdges, QORFOPVertex* iStart, QORFOPVertex* iEnd,
                           short iConvexity)
    : _edges(iEdges), _vertices{QORVUXCheck(iStart), QORVUXCheck(iEnd)}, _convexity(iConvexity), _body(iBody) {
  QORMathVector sum;
  for (QOREdge* edge : _edges) {
    std::unique_ptr<QORDynMassProperties3D> measure(QORDynCreateMassProperties3D(QORTopData(), edge));
    QORMathPoint centre;
    if (measure) measure->GetCenter(centre);
    const double length = measure ? measure->GetLength() : 0;
    _length += length;
    // Weighted by length: an edge of length 1 centred at x = 0 and one of length 3 at x = 4 give
    // 12 / 4 = 3, nearer to the long one.
    sum = sum + (centre - QORMathPoint()) * length;
  }
  // The negation also catches a length that is not a number; the next line divides by it.
  if (!(_length > 1e-300)) QORFail(QORFilletNonManifold, _body->GetFactory(), _edges);
  _centre = QORMathPoint() + sum * (1 / _length);
  // Comes last, so that a ribbon refused above is not left behind in its vertices, and because
  // AddRibbonEnd asks back for the end edge.
  for (int end : {0, 1}) _vertices[end]->AddRibbonEnd(this, end);
}

bool QORFOPRibbon::NeedsNoKeepEdge(double iRadius, QORSoftwareConfiguration* iConfiguration) const {
  constexpr int kMode = 5;
  return !QORFilletUtilities::DoesNeedAKeepEdge(iConfiguration, _body, _edges, iRadius, kMode);
}

bool QORFOPRibbon::SharesEdges(const QORListPtrQOREdge& iEdges) const {
  return std::any_of(_edges.begin(), _edges.end(), [&](QOREdge* edge) { return iEdges.Locate(edge); });
}

// ------------------------------------------------------------------ the ends

bool QORFOPRibbon::IsEndOfType(int iEnd, int iType) const {
  // A higher type accepts whatever a lower one does, and more. A ribbon that closes on itself with
  // no other at its vertex, thus with two entries there, passes for any type.
  const QORFOPVertex* vertex = _vertices[iEnd];
  if (_vertices[0] == _vertices[1] && vertex->GetRibbons() == 2) return true;
  if (iType >= QORFOPStopped &&
      (vertex->IsFreeEnd(this) || vertex->GetFaceAngle(this) <= QORSmoothAngle || vertex->GetMeetingRibbon(this)))
    return true;
  if (iType >= QORFOPPrereq && vertex->IsPrereq(this)) return true;
  return iType >= QORFOPSuitcaseCorner && vertex->IsSuitcaseCorner();
}

bool QORFOPRibbon::IsPrereqEnd(int iEnd) const { return _vertices[iEnd]->IsPrereq(this); }
bool QORFOPRibbon::IsSuitcaseCornerEnd(int iEnd) const { return _vertices[iEnd]->IsSuitcaseCorner(); }
bool QORFOPRibbon::IsSixRibbonEnd(int iEnd) const { return _vertices[iEnd]->CheckSixRibbons(this); }

QORFOPRibbon* QORFOPRibbon::GetCrossingRibbon(int iEnd, int* oEnd) const {
  QORFOPRibbon* const opposite = _vertices[iEnd]->GetOppositeRibbon(this);
  // Left as it was if there is no opposite ribbon; one that is closed at this vertex reports end
  // 0.
  if (opposite && oEnd) *oEnd = opposite->_vertices[0] == _vertices[iEnd] ? 0 : 1;
  return opposite;
}

QORFOPRibbon* QORFOPRibbon::GetMeetingRibbon(int iEnd) const { return _vertices[iEnd]->GetMeetingRibbon(this); }

// ------------------------------------------------------------------ many ribbons

void QORFOPRibbon::SetCommonCentre(const QORListPtrQORFOPRibbon& iRibbons) {
  QORMathVector sum;
  for (QORFOPRibbon* ribbon : iRibbons) sum += (ribbon->_centre - QORMathPoint()) * ribbon->_length;
  for (QORFOPRibbon* ribbon : iRibbons) ribbon->_commonCentre = QORMathPoint() + sum / iRibbons.Size();
}

// Gives 1, -1 or 0, and asks each measure only if the ones before it tie. With a resolution of
// 0.001 the lengths 10 and 10.0005 tie, and the number of edges decides next.
int QORFOPRibbon::Compare(QORFOPRibbon* iFirst, QORFOPRibbon* iSecond) {
  const double resolution = iFirst->_body->GetFactory()->GetResolution();
  const auto order = [](double first, double second, double tolerance) {
    return first > second + tolerance ? 1 : first < second - tolerance ? -1 : 0;
  };
  const auto ends = [](const QORFOPRibbon* ribbon) {
    return ribbon->_vertices[0]->GetRibbons() + ribbon->_vertices[1]->GetRibbons();
  };
  const QORMathVector first = iFirst->_centre - iFirst->_commonCentre,
                      second = iSecond->_centre - iSecond->_commonCentre;
  if (int sign = order(iFirst->_length, iSecond->_length, resolution)) return sign;
  if (int sign = order(iFirst->_edges.Size(), iSecond->_edges.Size(), 0)) return sign;
  if (int sign = order(iFirst->_convexity, iSecond->_convexity, 0)) return sign;
  if (int sign = order(ends(iFirst), ends(iSecond), 0)) return sign;
  if (int sign = order(first.Norm(), second.Norm(), resolution)) return sign;
  for (int i : {0, 1, 2})
    if (int sign = order(first[i], second[i], resolution)) return sign;
  return 0;
}

// Tells at which edge the side face has a convex corner: 1 for iFirst, 2 for iSecond, 0 if neither
// or if the faces are not arranged as needed.
int QORFOPRibbon::FindConvexSide(QORSoftwareConfiguration* iConfiguration, QORBody* iBody, QORVertex* iVertex,
                                 QOREdge* iFirst, QOREdge* iSecond) {
  QORFace *first[2], *second[2];
  for (const auto& [edge, faces] : {std::pair{iFirst, first}, {iSecond, second}})
    if (!FindSideFaces(iBody, edge, faces)) QORFail(QORFilletNonManifold, iBody->GetFactory(), edge);
  QORFace* sides[2] = {nullptr, nullptr};
  // Looks for the face that both edges share and keeps the other two. With A and B at the first
  // edge and B and C at the second, i = 1 and j = 0 match, which leaves A and C.
  for (int i : {0, 1})
    for (int j : {0, 1})
      if (first[i] == second[j]) sides[0] = first[1 - i], sides[1] = second[1 - j];
  if (!sides[0] || sides[0] == sides[1]) return 0;
  QORListPtrQORCell common;
  sides[0]->GetCommonCells(sides[1], 1, common);
  // Exactly one common edge is needed, as the corner is measured between it and the given edge.
  if (common.Size() != 1) return 0;
  for (int i : {0, 1}) {
    QORFace* const face = sides[i];
    // A face with holes has several loops, and only one in which the corner was found may answer.
    for (int rank = 1; rank <= face->GetNbDomains(); rank++) {
      QORLoop* const loop = face->GetDomain(rank)->CastToLoop();
      unsigned char found = 0;
      const int convexity = ComputeVertexConvexityInFace(iConfiguration, iVertex, i ? iSecond : iFirst,
                                                         common[1]->CastToEdge(), loop, face, found);
      if (found && convexity == 1) return i + 1;
    }
  }
  return 0;
}

QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORFOPRibbon& iRibbon) {
  return ioOut << "Ribbon Edges=" << iRibbon.GetEdges() << " Convexity=" << iRibbon.GetConvexity();
}
