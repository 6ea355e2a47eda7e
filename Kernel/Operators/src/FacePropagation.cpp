#include <cmath>
#include <functional>

#include "Geometry/Factory.h"
#include "Maths/Constants.h"
#include "Operators/Domains.h"
#include "Operators/Propagation.h"
#include "Persistence/PersistentBody.h"
#include "Topology/CellTables.h"
#include "Topology/Smoothness.h"

QORVUXImplementMetaClass(QORTopPropagationFace, QORTopOperator);
QORVUXImplementMetaClass(QORGMLumoShapeSelectFaceOpe, QORTopOperator);

namespace {

using Crossing = std::function<bool(QOREdge*, QORFace* iFrom, QORFace* iTo)>;

// All faces reached from the seeds, these first, then in the order in which they are met.
QORListPtrQORFace Flood(QORBody* iBody, const QORListPtrQORFace& iSeeds, const Crossing& iMayCross) {
  QORFaceHashTable reached;
  QORListPtrQORFace faces;
  for (QORFace* seed : iSeeds)
    if (reached.Insert(QORVUXCheck(seed))) faces.Append(seed);
  for (int i = 1; i <= faces.Size(); i++) {
    QORFace* face = faces[i];
    QORListPtrQORCell edges;
    face->GetCells(1, edges);
    for (QORCell* edge : edges) {
      QORListPtrQORCell beside;
      edge->GetBoundedCells(iBody, beside);
      for (QORCell* cell : beside) {
        QORFace* next = cell->CastToFace();
        if (next && next != face && !reached.Locate(next) && iMayCross(edge->CastToEdge(), face, next)) {
          reached.Insert(next);
          faces.Append(next);
        }
      }
    }
  }
  return faces;
}

// Largest angle between the faces, at three places of the edge; positive at convex edges.
double AngleAlong(QOREdge* iEdge, QORFace* iFace, QORFace* iNext) {
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  double largest = 0;
  for (double share : {0.5, 0.1, 0.9}) {
    QORCrvParam place;
    place.SetParam(share, limits);
    double angle = iEdge->GetAngle(place, QORTopData(), iFace, iNext);
    if (std::abs(angle) > std::abs(largest)) largest = angle;
  }
  return largest;
}

}  // namespace

// ---------------------------------------------------------------- through smooth edges

QORTopPropagationFace::QORTopPropagationFace(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             const QORListPtrQORFace& iStarts)
    : QORTopOperator(iFactory, iData), _body(iBody), _starts(iStarts) {
  AddInputBody(iBody, QORTopMainInput);
  for (QORFace* start : _starts) AddInputObject(start, QORTopOtherInput);
}

void QORTopPropagationFace::SetPropagationPerFace(const QORRawCollint& iModes) {
  _modes.clear();
  for (int i = 1; i <= iModes.Size(); i++) _modes.push_back(iModes[i]);
}

int QORTopPropagationFace::RunOperator() {
  SetResult(nullptr);
  auto smoothly = [&](QOREdge* edge, QORFace* from, QORFace* to) {
    QORTopSharpness sharpness{1, 0};
    if (_excluded.Locate(to) || edge->GetSharpness(QORTopData(), from, to, sharpness) < 0) return false;
    return sharpness.kind == 2 || (_convexity && sharpness.convexity == _convexity);
  };
  auto everywhere = [&](QOREdge*, QORFace*, QORFace* to) { return !_excluded.Locate(to); };
  _faces.RemoveAll();
  _faces.AppendUnique(_starts);
  QORListPtrQORFace growing;  // those with one rule grow together
  for (int i = 1; i <= _starts.Size(); i++) {
    int mode = size_t(i) <= _modes.size() ? _modes[i - 1] : 1;
    QORListPtrQORFace start;
    start.Append(_starts[i]);
    if (mode == 0) _faces.AppendUnique(Flood(_body, start, everywhere));
    if (mode > 0) growing.Append(_starts[i]);
  }
  _faces.AppendUnique(Flood(_body, growing, smoothly));
  QORListPtrQORCell cells;
  cells.Append(_faces);
  QORTopData data;
  GetTopData(data);
  QORExtractCellsOpe extraction(GetFactory(), data);
  extraction.Append(_body, cells);
  if (int status = extraction.Run()) return status;
  SetResult(extraction.GetResult());
  return 0;
}

bool QORTopPropagationFace::AreAllOnStartSurface() const {
  for (QORFace* face : _faces) {
    bool on = false;
    for (QORFace* start : _starts) on |= face->GetSurface() == start->GetSurface();
    if (!on) return false;
  }
  return true;
}

QORTopPropagationFace* QORCreatePropagationFace(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                const QORListPtrQORFace& iStarts) {
  return iFactory && iBody && iStarts.Size() ? new QORTopPropagationFace(iFactory, iData, iBody, iStarts) : nullptr;
}

// ---------------------------------------------------------------- up to limits

QORGMLumoShapeSelectFaceOpe::QORGMLumoShapeSelectFaceOpe(const QORTopData& iData, QORBody* iBody,
                                                         const QORListPtrQORFace& iSeeds, int iMode,
                                                         const QORListPtrQORCell& iLimits,
                                                         const QORListPtrQORFace* iCandidates)
    : QORTopOperator(iBody->GetFactory(), iData),
      _body(iBody),
      _seeds(iSeeds),
      _limits(iLimits),
      _mode(iMode),
      _restricted(iCandidates) {
  if (iCandidates) _candidates = *iCandidates;
  AddInputBody(iBody, QORTopOtherInput);
}

int QORGMLumoShapeSelectFaceOpe::RunOperator() {
  _faces = Flood(_body, _seeds, [&](QOREdge* edge, QORFace* from, QORFace* to) {
    if (_limits.Locate(edge) || _limits.Locate(to) || (_restricted && !_candidates.Locate(to))) return false;
    if (_mode == 0 || _angle >= QORPI) return true;
    return _angle > QORSmoothAngle ? std::abs(AngleAlong(edge, from, to)) <= _angle : QORIsSmooth(edge, from, to);
  });
  return 0;
}

QORGMLumoShapeSelectFaceOpe* QORCreateLumoSelectFaceOpe(const QORTopData& iData, QORBody* iBody,
                                                        const QORListPtrQORFace& iSeeds, int iMode,
                                                        const QORListPtrQORCell& iLimits) {
  return iBody ? new QORGMLumoShapeSelectFaceOpe(iData, iBody, iSeeds, iMode, iLimits) : nullptr;
}

QORGMLumoShapeSelectFaceOpe* QORCreateLumoSelectFaceOpe(const QORTopData& iData, QORPersistentBody* iBody,
                                                        QORPersistentCellInfra*, const QORListPtrQORFace& iSeeds,
                                                        int iMode, const QORListPtrQORCell& iLimits) {
  return iBody ? QORCreateLumoSelectFaceOpe(iData, iBody->GetBody(), iSeeds, iMode, iLimits) : nullptr;
}

QORGMLumoShapeSelectFaceOpe* QORCreateLumoSelectFaceBasicOpe(const QORTopData& iData, QORBody* iBody,
                                                             const QORListPtrQORFace& iSeeds, int iMode,
                                                             const QORListPtrQORFace& iCandidates) {
  if (!iBody) return nullptr;
  return new QORGMLumoShapeSelectFaceOpe(iData, iBody, iSeeds, iMode, QORListPtrQORCell(), &iCandidates);
}

// ---------------------------------------------------------------- at once

long QORGMLumoShapeSelectFaces(QORBody* iBody, const QORListPtrQORFace& iSeeds, int iMode, QORListPtrQORFace& ioFaces,
                               const QORListPtrQORFace* iSelected, int, QORSoftwareConfiguration*, int) {
  if (!iBody || !iSeeds.Size() || (iMode != 2 && iMode != 3 && iMode != 28)) return E_FAIL;
  const bool fresh = iMode == 28 && iSelected;
  QORListPtrQORFace faces = Flood(iBody, iSeeds, [&](QOREdge* edge, QORFace* from, QORFace* to) {
    return !(fresh && iSelected->Locate(to)) && QORIsSmooth(edge, from, to);
  });
  if (iMode == 3) {
    QORListPtrQORFace beside = faces;
    for (QORFace* face : faces) face->GetNeighbours(iBody, beside);
    faces = Flood(iBody, beside, [](QOREdge* edge, QORFace* from, QORFace* to) { return QORIsSmooth(edge, from, to); });
  }
  ioFaces.AppendUnique(faces);
  return 0;
}

long QORGMLumoShapeSelectFacesWithAnglePropagation(QORBody* iBody, const QORListPtrQORFace& iSeeds, double iAngle,
                                                   QORListPtrQORFace& ioFaces, QORSoftwareConfiguration*, int,
                                                   const QORListPtrQORFace& iStops) {
  if (!iBody || !iSeeds.Size()) return E_FAIL;
  ioFaces.AppendUnique(Flood(iBody, iSeeds, [&](QOREdge* edge, QORFace* from, QORFace* to) {
    return !iStops.Locate(to) && std::abs(AngleAlong(edge, from, to)) <= iAngle;
  }));
  return 0;
}

long QORGMLumoShapeSelectFacesWithAngleByConvexityPropagation(QORBody* iBody, QORFace* iSeed, double iConvex,
                                                              double iConcave, QORListPtrQORFace& ioFaces,
                                                              QORSoftwareConfiguration*, int,
                                                              const QORListPtrQORFace& iStops) {
  if (!iBody || !iSeed) return E_FAIL;
  QORListPtrQORFace seeds;
  seeds.Append(iSeed);
  ioFaces.AppendUnique(Flood(iBody, seeds, [&](QOREdge* edge, QORFace* from, QORFace* to) {
    double angle = AngleAlong(edge, from, to);
    return !iStops.Locate(to) && (angle >= 0 ? angle <= iConvex : -angle <= iConcave);
  }));
  return 0;
}
