/*
 * Offers operations on bodies that share the oracle and factory of the context: building them from
 * cells or a curve, cloning them with the support of their edges, counting sharp edges and
 * locating vertices. Where a body is built, errors are caught and become a null result. The clone
 * functions first clone, then walk the original edges to give each clone the supports of its
 * original. The vertex functions build on each other, the normal being searched face by face
 * through GetVertexGeometryOnFace.
 */
#include "AutoBase/Utilities.h"

#include <memory>
#include <unordered_set>

#include "AutoBase/Levels.h"
#include "Base/AtEnd.h"
#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "Geometry/Points.h"
#include "Operators/Domains.h"
#include "Operators/Primitives.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

QORVUXImplementMetaClass(QORAutoBaseUtilities, QOROracleObject);

QORBody* QORAutoBaseUtilities::CreateBodyFromCellPack(const QORListPtrQORCell& iCells,
                                                      const QORRawCollint* iOrientations,
                                                      QORListPtrQORDomain* ioDomains) {
  if (!iCells.Size()) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(_context)->GetFactory();
  QORBody* const body = QORTopTools::CreateBodyWithTheSameTypeOf(iCells[1], factory);
  if (!body) return nullptr;
  QORListPtrQORDomain domains;
  // Runs on each way out from here and removes the body if it has no domains. The list is declared
  // earlier so that it still exists then.
  const QORAtEnd clean([&] {
    if (!domains.Size()) factory->Remove(body);
  });
  const auto error = QORTry([&] {
    std::unique_ptr<QORTopCreateDomains> create(
        QORCreateTopCreateDomains(body, iCells, iOrientations ? *iOrientations : QORRawCollint(), domains,
                                  QORTopData(GetOracle()->GetSoftwareConfiguration())));
    create->Run();
  });
  // After an error the list may be partly filled; emptying it makes the cleanup above remove the
  // body.
  if (error) domains.RemoveAll();
  if (!domains.Size()) return nullptr;
  // Appends, so the caller can gather the domains of several packs in one list.
  if (ioDomains) ioDomains->Append(domains);
  return body;
}

// ------------------------------------------------------------------ copies

/// Clones the body alone, and tells the journal.
static QORBody* Clone(QORCloneManager& ioClones, QORBody* iBody, QORVUXJournalList* ioJournal) {
  ioClones.Add(QORVUXCheck(iBody));
  ioClones.Run();
  QORListPtrQORCell cells;
  iBody->GetCells(-1, cells);
  if (ioJournal)
    for (QORCell* cell : cells)
      if (cell->GetDimension() < 3) ioClones.Report(cell, ioJournal);
  return static_cast<QORBody*>(QORVUXCheck(ioClones.GetClone(iBody)));
}

/// The clones of the edges lie on the cells of the support, or on the clones of these, that the edges lie on.
static void CopySupports(const QORCloneManager& iClones, QORBody* iBody, QORBody* iSupport,
                         const QORCloneManager* iSupportClones) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORCell* const clone = static_cast<QORCell*>(QORVUXCheck(iClones.GetClone(edge)));
    const auto liesOn = [&](QORCell* iCell, short iOrientation) {
      if (iSupportClones) iCell = static_cast<QORCell*>(QORVUXCheck(iSupportClones->GetClone(iCell)));
      clone->AddSupport(iCell, iOrientation);
    };
    QORListPtrQORCell supports;
    // The first case is an edge that already lies on cells of the support: each of them is carried
    // over with the orientation of the edge's geometry on it.
    edge->GetSupports(iSupport, supports);
    for (QORCell* support : supports) {
      short orientation = 1;
      edge->GetGeometryOn(support, &orientation);
      liesOn(support, orientation);
    }
    // The second case is an edge that belongs to the support body itself. It has no support there,
    // so the first cell it bounds is taken, with its side as orientation.
    if (supports.Size() || !iSupport->Contains(edge)) continue;
    QORRawCollint sides;
    edge->GetBoundedCells(iSupport, supports, &sides);
    if (supports.Size()) liesOn(supports[1], short(sides[1]));
  }
}

QORBody* QORAutoBaseUtilities::CloneWithLyingOn(QORBody* iBody, QORVUXJournalList* ioJournal, QORBody* iSupport) {
  QORCloneManager clones(GetFactory(), 1, GetOracle()->GetSoftwareConfiguration());
  QORBody* const clone = Clone(clones, iBody, ioJournal);
  // The clone lies on the support itself, which is not copied; DualCloneWithLyingOn copies both.
  if (iSupport) CopySupports(clones, iBody, iSupport, nullptr);
  return clone;
}

void QORAutoBaseUtilities::DualCloneWithLyingOn(QORBody* iBody, QORBody*& oClone, QORBody* iSupport,
                                                QORBody*& oSupportClone, QORVUXJournalList* ioJournal) {
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORCloneManager clones(GetFactory(), 1, configuration), supportClones(GetFactory(), 1, configuration);
  oClone = Clone(clones, iBody, ioJournal);
  // Set before the early return, so the caller reads null when there is no support.
  oSupportClone = nullptr;
  if (!iSupport) return;
  // The journal is told of the body only, hence the null.
  oSupportClone = Clone(supportClones, iSupport, nullptr);
  CopySupports(clones, iBody, iSupport, &supportClones);
}

// ------------------------------------------------------------------ new and changed bodies

QORBody* QORAutoBaseUtilities::CreateBodyFromCurve(QORCurve* iCurve, const QORCrvLimits& iLimits, short iOrientation,
                                                   QORVUXJournalList* ioJournal) {
  QORBody* wire = nullptr;
  const auto error = QORTry([&] {
    const std::unique_ptr<QORTopWire> create(
        QORCreateTopWire(GetFactory(), QORTopData(GetOracle()->GetSoftwareConfiguration(), ioJournal), 1, &iCurve,
                         &iLimits, &iOrientation));
    create->Run();
    wire = create->GetResult();
  });
  // A result assigned before an error is dropped too, so the caller gets either a finished wire or
  // null.
  return error ? nullptr : wire;
}

// ------------------------------------------------------------------ sharpness

int QORAutoBaseUtilities::CountAllSharpEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  int count = 0;
  QORVUXCheck(iBody)->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iBody, faces);
    // Sharpness is an angle between two faces, so borders and edges where more than two faces meet
    // are not counted.
    if (faces.Size() != 2) continue;
    count += QORIsSharp(edge->CastToEdge(), faces[1]->CastToFace(), faces[2]->CastToFace());
  }
  return count;
}

// Unlike CountAllSharpEdges, this judges each edge within its shell and tells which faces meet
// there. Edges, first faces and second faces are parallel lists that replace what the caller
// passed. Convexities are appended instead, so they match the edges by position only if that list
// came in empty.
int QORAutoBaseUtilities::CountSharpEdges(QORBody* iBody, QORListPtrQOREdge* oEdges, QORListPtrQORFace* oFirst,
                                          QORListPtrQORFace* oSecond, QORRawCollint* ioConvexities) const {
  QORListPtrQOREdge sharp;
  QORListPtrQORFace sides[2];
  QORListPtrQORDomain shells;
  iBody->GetDomains(shells, 2, 3);
  for (QORDomain* domain : shells) {
    QORListPtrQORCell edges;
    domain->GetCells(1, edges);
    for (QORCell* cell : edges) {
      QORListPtrQORCell faces;
      cell->GetBoundedCells(iBody, faces);
      if (faces.Size() != 2) continue;
      QORTopSharpness sharpness;
      QORFace *const first = faces[1]->CastToFace(), *const second = faces[2]->CastToFace();
      TopologicalBasic::GetGlobalSharpness(GetOracle()->GetSoftwareConfiguration(), cell->CastToEdge(), first, second,
                                           sharpness, nullptr, domain->CastToShell());
      if (sharpness.kind != 1) continue;
      sharp.Append(cell->CastToEdge());
      sides[0].Append(first), sides[1].Append(second);
      if (ioConvexities) ioConvexities->Append(sharpness.convexity);
    }
  }
  if (oEdges) *oEdges = sharp;
  if (oFirst) *oFirst = sides[0];
  if (oSecond) *oSecond = sides[1];
  return sharp.Size();
}

// ------------------------------------------------------------------ vertices

void QORAutoBaseUtilities::GetVertexMathPoint(QORVertex* iVertex, QORMathPoint& oPoint) {
  // A negative status means that no point was obtained, so the output is not handed back as if it
  // were valid.
  if (QORVUXCheck(iVertex)->GetMathPoint(oPoint) < 0) QORVUXnull();
}

// A caller that passes oFound gets a vertex missing on the face as an answer; for one that does
// not, it is an internal error. The surface is given in both cases.
void QORAutoBaseUtilities::GetVertexGeometryOnFace(QORVertex* iVertex, QORFace* iFace, QORSurParam& oParam,
                                                   QORSurface** oSurface, bool* oFound) const {
  QORSurface* const surface = QORVUXCheck(QORVUXCheck(iFace)->GetSurface());
  if (oSurface) *oSurface = surface;
  const bool found = QORVUXCheck(iVertex)->GetParamOnFace(iFace, oParam) >= 0;
  if (!found && !oFound) AutoFilletInternalError();
  if (oFound) *oFound = found;
}

// Takes the first face that has the vertex and a normal there, and does not average over the
// others. If there is none it returns false and leaves oNormal untouched.
bool QORAutoBaseUtilities::GetVertexNormalOnBody(QORVertex* iVertex, QORBody* iBody, QORMathVector& oNormal) const {
  QORListPtrQORCell faces;
  QORVUXCheck(iBody)->GetCells(2, faces);
  for (QORCell* cell : faces) {
    QORFace* const face = cell->CastToFace();
    QORSurParam place;
    bool found = false;
    GetVertexGeometryOnFace(iVertex, face, place, nullptr, &found);
    QORMathVector normal;
    // A face without the vertex, or whose normal cannot be evaluated there, passes the question on
    // to the next face.
    if (!found || face->EvalNormal(place, normal) < 0) continue;
    // Starts at 0, which is no orientation, so a lookup that does not set it is caught below.
    short orientation = 0;
    QORTopTools::GetShell(iBody, face, &orientation);
    if (orientation != 1 && orientation != -1) AutoFilletInternalError();
    // Turns the normal of the face to the side given by its shell: an orientation of -1 makes (0,
    // 0, 1) into (0, 0, -1).
    oNormal = normal * orientation;
    return true;
  }
  return false;
}
