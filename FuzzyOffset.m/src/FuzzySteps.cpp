/*
 * Holds the steps from a skin to a face: sharing out the deviation, meshing and checking, finding
 * faults of the skin, fitting, measuring, and writing the journal. FuzzyShares comes first, as its
 * values steer the mesher and the fit. Meshes pass from step to step in handles, and null stands
 * for a step that has failed. FuzzyFitting ties the later part together: it fits a face, measures
 * it against the skin and keeps the better of two tries. Bodies that lose are removed from the
 * factory, so nothing but the returned one is left.
 */
#include "FuzzySteps.h"

#include <algorithm>
#include <memory>

#include "Base/Progress.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Meshes/Edits.h"
#include "Meshes/SurfaceFit.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"
#include "Operators/Domains.h"
#include "Operators/Utilities.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORFuzzyOffsetMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

// A deviation of 1 with factor 2 gives a sag of 0.05, 0.1 for the mesh, 0.45 each for offset and
// fitting, and a cell of about 1.29. The three shares add up to the deviation. At 0.1 or less, or
// 0.15 with factor 3, the sag is 0 and Suffice says no. The sag is declared before the mesh, which
// is computed from it.
FuzzyShares::FuzzyShares(double iDeviation, double iFactor)
    : sag(iDeviation > Least * iFactor ? iDeviation / 20 : 0), mesh(sag * iFactor) {
  constexpr double OffByCell = 0.35;  // how far an offset mesh may be off, as a share of its cell
  offset = fitting = (iDeviation - mesh) / 2;
  cell = offset / OffByCell;
}

// ------------------------------------------------------------------ meshes

FuzzyMesh NewFuzzyMesh() {
  FuzzyMesh mesh = QORPolyMeshImpl::New();
  mesh->Release();  // the handle keeps it
  return mesh;
}

FuzzyMesh QORFuzzyTessellateInPolyMesh(QORBody* iSkin, const FuzzyShares& iShares, double iStep) {
  const FuzzyMesh mesh = NewFuzzyMesh();
  const QORTessSettings settings(iShares.sag, iStep, QORPI / 4, 0, 2, 3, "Halvo");
  // Results of 0 and 1 both count as a mesh; anything above gives null.
  if (QORTessPolyMeshTessellator().Compute(iSkin, settings, mesh, nullptr, "Halvo") > 1) return {};
  TurnFuzzyMesh(mesh);  // it faced out of the matter
  return mesh;
}

// Corners 1, 2, 3 become 1, 3, 2, which reverses the normal; turning twice restores it. Numbers of
// triangles may have gaps, so the loop runs to the highest one and skips those that cannot be
// read.
void TurnFuzzyMesh(QORIPolyMesh* ioMesh) {
  for (int t = 1, corners[3]; t <= ioMesh->GetMaxTriangle(); t++)
    if (ioMesh->GetTriangle(t, corners) == S_OK) ioMesh->SetTriangle(t, corners[0], corners[2], corners[1]);
}

FuzzyMeshCheck QORFuzzyCheckPolyMesh(QORIPolyMesh* iMesh, const char* iStep) {
  FuzzyMeshCheck check;
  QORPolyGetHolesOper holes(iMesh);
  QORPolyMeshChecker checker(iMesh);
  if (holes.Run() != S_OK || checker.Run() != S_OK) {
    // One branch is enough for IsSheet and TryCell to refuse the mesh.
    check.branches = 1;  // a border that touches itself
    return check;
  }
  check.borders = holes.GetNbHoles();
  check.branches = checker.GetNbNonManifoldBars();
  int vertices = 0;
  // Unused vertices would spoil the count below.
  for (int v = 1; v <= iMesh->GetMaxVertex(); v++) vertices += iMesh->IsVertexUsed(v);
  // Three per triangle counts inner sides twice and border sides once. Adding the border sides
  // once more makes all count twice, hence the half.
  const int sides = (3 * iMesh->GetNbTriangles() + checker.GetNbHoleBars()) / 2;
  // Euler's formula: vertices - sides + triangles = 2 - 2 * handles - borders. A single triangle
  // has 3 - 3 + 1 = 1 and one border, so no handle. It holds for one connected part; two separate
  // triangles would give -1.
  check.handles = (2 - check.borders - (vertices - sides + iMesh->GetNbTriangles())) / 2;
  QORVUXOutput::GetOut() << "Number of boundaries (" << iStep << "): " << check.borders
                         << "\nNumber of non-manifold bars (" << iStep << "): " << check.branches
                         << "\nEuler Genus for " << iStep << ": " << check.handles << "\n";
  return check;
}

// With no parts, or when they cannot be found, nothing is removed and 0 is returned.
double QORFuzzyKeepLargestMeshComponent(QORIPolyMesh* ioMesh) {
  QORPolyAttributeDomains parts;
  if (QORPolyMeshComponentOper(ioMesh, parts).Run() != S_OK || !parts.GetNbDomains()) return 0;
  std::vector<QORRawCollint> triangles(parts.GetNbDomains());
  // Counted before triangles are removed, as the share refers to the whole mesh.
  const int all = ioMesh->GetNbTriangles();
  size_t largest = 0;
  for (size_t i = 0; i < triangles.size(); i++) {
    parts.GetTriangles(int(i) + 1, triangles[i]);
    // Of parts with equally many triangles the first one stays.
    if (triangles[i].Size() > triangles[largest].Size()) largest = i;
  }
  for (size_t i = 0; i < triangles.size(); i++)
    if (i != largest) ioMesh->RemoveTriangles(triangles[i], 1);
  // If 950 of 1000 triangles stay, this is 0.05, which is above kFuzzyCrumbs and so brings a
  // warning.
  return 1 - double(triangles[largest].Size()) / all;
}

FuzzyMesh QORFuzzyDecimatePolyMesh(const QORIPolyMesh* iMesh, double iBorderDeviation, QORVUXProgressBar* iProgress) {
  constexpr int Triangles = 5000;  // it only tells the fitted face where its parameters run
  const FuzzyMesh simple = NewFuzzyMesh();
  // The work is done on a copy, because the full mesh is still needed for the fit.
  QORPolyMeshCopier::Copy(iMesh, simple);
  QORPolyDecimatePlusOper decimation;
  decimation.SetTriangleCount(Triangles);
  decimation.SetChordalDeviationForFreeBars(iBorderDeviation);
  decimation.SetCallback(iProgress);
  decimation.SetMesh(simple);
  if (decimation.Run() != S_OK) return {};
  return simple;
}

// ------------------------------------------------------------------ the skin

/// Round a hole, which a patch without much curvature would close, the skin turns by nearly a full turn backwards.
static int CountBordersWithoutHoles(const QORIPolyMesh& iMesh) {
  QORPolyGetHolesOper borders(&iMesh);
  // The caller expects exactly 1 from a sheet, so 0 leaves the skin under suspicion.
  if (borders.Run() != S_OK) return 0;
  // Vertices are numbered from 1, so place 0 stays unused.
  std::vector<double> around(size_t(iMesh.GetMaxVertex()) + 1, 0);  // angles of the triangles at each vertex
  for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++) {
    if (iMesh.GetTriangle(t, corners) != S_OK) continue;
    QORMathPoint points[3];
    for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], points[k]);
    for (int k = 0; k < 3; k++)
      around[size_t(corners[k])] += (points[(k + 1) % 3] - points[k]).GetAngleTo(points[(k + 2) % 3] - points[k]);
  }
  int count = 0;
  for (int i = 1; i <= borders.GetNbHoles(); i++) {
    double turn = 0;
    // A vertex on a straight border has angles that add up to half a turn and adds nothing. The
    // four corners of a square plate add a quarter turn each, a full turn in all. Round a square
    // hole they take a quarter turn each, a full turn backwards.
    for (const int vertex : borders.GetHole(i)) turn += QORPI - around[size_t(vertex)];
    // The limit lies midway between the 0 of a straight tube's end and the full turn backwards of
    // a flat hole. Both ends of a tube are counted, which gives 2.
    count += turn > -QORPI;
  }
  return count;
}

// Borders are counted on the exact skin, while the mesh only helps to tell holes from further
// outer borders. Lengths are compared first, and angles are looked at just in doubtful cases.
QORListPtrQORVUXDiagnosis FindFuzzySkinFaults(QORBody* iSkin, const QORIPolyMesh& iMesh, int& oBorders) {
  constexpr double Hole = 0.9;  // of the length of the outer border; larger ones must show that they are holes
  QORListPtrQORVUXDiagnosis faults;
  QORGeoFactory* const factory = iSkin->GetFactory();
  const std::unique_ptr<QORTopOperator> boundary(QORCreateTopBoundary(factory, QORTopData(), iSkin));
  oBorders = 0;
  // If the boundary cannot be made or is empty, the count stays 0, which callers take for a closed
  // skin.
  if (!QORTry([&] { boundary->Run(); }) && boundary->GetResult()) {
    QORBody* const wires = boundary->GetResult();
    std::vector<double> lengths;
    for (int i = 1; i <= wires->GetNbDomains(); i++)
      QORSurfacicTopoTools::ComputeWireLenght(factory, nullptr, wires->GetDomain(i), lengths.emplace_back());
    // Sorting through reverse iterators puts the longest first, so the second entry is the largest
    // candidate for a hole.
    std::sort(lengths.rbegin(), lengths.rend());
    oBorders = int(lengths.size());
    QORListPtrQORCell edges;
    wires->GetCells(1, edges);
    // With borders of 400 and 100 the second is below 360 and passes as a hole. A tube with two
    // borders of 300 goes on to the angles, which count 2, and is reported.
    if (oBorders > 1 && lengths[1] > Hole * lengths[0] && CountBordersWithoutHoles(iMesh) != 1)
      faults.Append(QORCreateDiagnosis(QORFuzzySeveralBorders, factory, edges));
    // The wires are a helper and go only after the message has been made from their edges.
    factory->Remove(wires, 1);
  }
  QORListPtrQORCell edges, branching;
  iSkin->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iSkin, faces);
    // Two faces meet at an ordinary inner edge, and a border edge has one.
    if (faces.Size() > 2) branching.Append(edge);
  }
  if (branching.Size()) faults.Append(QORCreateDiagnosis(QORFuzzyBranches, factory, branching));
  return faults;
}

// ------------------------------------------------------------------ deviation

/// Places all over a face, its border included.
static QORListValQORMathPoint PlacesOn(QORFace* iFace) {
  constexpr int Steps = 64;
  QORListValQORMathPoint points;
  QORkyvXTrimUtil::ComputeSamples(iFace, Steps, points);
  QORListPtrQORCell edges;
  iFace->GetCells(1, edges);
  for (QORCell* cell : edges) {
    QORCrvParam start, end;
    cell->CastToEdge()->GetParam(1, start), cell->CastToEdge()->GetParam(-1, end);
    const QORCurve* const curve = cell->CastToEdge()->GetCurve();
    // Both ends are included, which gives 65 points per edge; points that the curve cannot
    // evaluate are left out.
    for (int i = 0; i <= Steps; i++) {
      QORMathPoint point;
      const double at = start.GetParam() + (end.GetParam() - start.GetParam()) * i / Steps;
      if (curve->EvalPoint(curve->CreateParam(at), point)) points.Append(point);
    }
  }
  return points;
}

/// The surface of a face as triangles, without its borders.
static QORTriangleTree TrianglesOf(QORFace* iFace) {
  constexpr int Steps = 160;
  QORSurLimits limits;
  double u0, v0, u1, v1;
  iFace->GetLimits(limits);
  limits.GetExtremities(u0, v0, u1, v1);
  const QORSurface* const surface = iFace->GetSurface();
  // 161 by 161 points over the limits of the parameters give 51200 triangles. Trimming is ignored,
  // so they may reach beyond the face.
  std::vector<QORMathPoint> points((Steps + 1) * (Steps + 1));
  const auto at = [&](int i, int j) -> QORMathPoint& { return points[i * (Steps + 1) + j]; };
  for (int i = 0; i <= Steps; i++)
    for (int j = 0; j <= Steps; j++)
      surface->EvalPoint(surface->CreateParam(u0 + (u1 - u0) * i / Steps, v0 + (v1 - v0) * j / Steps), at(i, j));
  std::vector<QORTriangleTree::Triangle> triangles;
  for (int i = 0; i < Steps; i++)
    for (int j = 0; j < Steps; j++) {
      // The two triangles of a grid cell share the diagonal from (i, j) to (i + 1, j + 1). The
      // number is taken before the triangle is added and so starts at 1.
      triangles.push_back({at(i, j), at(i + 1, j), at(i + 1, j + 1), int(triangles.size()) + 1});
      triangles.push_back({at(i, j), at(i + 1, j + 1), at(i, j + 1), int(triangles.size()) + 1});
    }
  return QORTriangleTree(std::move(triangles));
}

/// Adds how far points are from a distance off the triangles, or by how much they are known to be off if that is less.
static void QORFuzzyCheckPointsDeviation(const QORListValQORMathPoint& iPoints, const QORTriangleTree& iTriangles,
                                         double iOffset, const QORRawColldouble* iKnown, double iAllowed,
                                         FuzzyDeviation& ioDeviation) {
  QORTriangleTree::Hit foot;
  for (int i = 1; i <= iPoints.Size(); i++) {
    // A point without a nearest triangle does not count as checked either.
    if (!iTriangles.GetNearest(iPoints[i], foot)) continue;
    // A distance has no side, so the sign of the offset is dropped: with an offset of -5, a point
    // 5.2 away is off by 0.2.
    double off = std::abs(foot.length - std::abs(iOffset));
    if (iKnown) off = std::min(off, (*iKnown)[i]);
    ioDeviation.points++;
    ioDeviation.most = std::max(ioDeviation.most, off);
    // A point off by just the allowed value still keeps it.
    if (off > iAllowed) ioDeviation.beyond.emplace_back(iPoints[i], off);
  }
}

// First places of the face are held against the skin at the offset, then the points that the fit
// has missed against the face at distance 0. Both go into one deviation, so its share is that of
// the points measured, not of all points of the mesh.
FuzzyDeviation QORFuzzyComputeMaxDeviation(QORPolygon2Surface& iFit, QORIPolyMesh* iSkin, double iOffset,
                                           double iAllowed) {
  FuzzyDeviation deviation;
  QORFuzzyCheckPointsDeviation(PlacesOn(iFit.GetFace()), QORTriangleTree(*iSkin), iOffset, nullptr, iAllowed,
                               deviation);
  QORListValQORMathPoint strayed;  // the others are near enough in any case
  QORRawColldouble errors;
  iFit.GetPointsOutOfTolerance(strayed, &errors);
  // Another part of the face may be nearer than the one fitted to the point.
  if (strayed.Size())
    QORFuzzyCheckPointsDeviation(strayed, TrianglesOf(iFit.GetFace()), 0, &errors, iAllowed, deviation);
  return deviation;
}

// ------------------------------------------------------------------ the face

std::unique_ptr<QORPolygon2Surface> QORFuzzyFitSurfaceOnPolyMesh(QORGeoFactory* iFactory,
                                                                 QORSoftwareConfiguration* iConfiguration,
                                                                 QORIPolyMesh* iMesh, QORIPolyMesh* iBase,
                                                                 double iTolerance, double iMost, double iShare,
                                                                 QORVUXProgressBar* iProgress) {
  constexpr int MostArcs = 16384;
  std::unique_ptr<QORPolygon2Surface> fit(QORCreatePolygon2Surface(iFactory, QORTopData(iConfiguration), iMesh));
  fit->SetBase(iBase);
  fit->SetTolerance(iTolerance);
  fit->SetSuccessRatio(iShare);
  fit->SetMaxDeviation(iMost);
  fit->SetMaxArcs(MostArcs);
  if (iProgress) fit->SetProgress(iProgress);
  // The body of the result outlives this object: FuzzyFitting goes on using it when the fit is
  // gone, and removes it through the factory.
  return fit->Run() > 1 || !fit->GetResult() ? nullptr : std::move(fit);
}

// Tries the tolerance and then half of it, and keeps the face with the larger share of points
// within the deviation. The stored deviation is that of the kept face, and it stays readable when
// even that one is refused, so that the caller can tell where it strays.
QORBody* FuzzyFitting::Run(QORIPolyMesh* iMesh, QORIPolyMesh* iBase, double iTolerance, double iShare,
                           QORVUXProgressBar* iProgress) {
  constexpr double Reserve = 0.9;  // the face is measured at other places than it is fitted to
  QORBody* best = nullptr;
  // Faces that are far rougher than the details of a mesh may cross themselves or lack area. Finer ones then do better.
  for (const double tolerance : {iTolerance, iTolerance / 2}) {
    // The limit shrinks with the tolerance: for an allowed 1 it is 0.9 in the first try and 0.45
    // in the second.
    const auto fit = QORFuzzyFitSurfaceOnPolyMesh(_factory, _configuration, iMesh, iBase, tolerance,
                                                  Reserve * _allowed * tolerance / iTolerance,
                                                  std::min(iShare, 0.99),  // the last points are told by the deviation
                                                  iProgress);
    if (!fit) continue;
    const FuzzyDeviation deviation = QORFuzzyComputeMaxDeviation(*fit, _skin, _offset, _allowed);
    QORVUXOutput::GetOut() << "Fitted within " << tolerance << ": off by up to " << deviation.most << "\n";
    // Between equal shares the first, coarser face stays.
    const bool isBetter = !best || deviation.GetShare() > _deviation.GetShare();
    // Either the former best, which is null at first, or the new face has lost and is removed
    // below.
    QORBody* const worse = isBetter ? std::exchange(best, fit->GetResult()) : fit->GetResult();
    if (worse) _factory->Remove(worse, 1);
    if (isBetter) _deviation = deviation;
    // No point is beyond the deviation, so a finer try could gain nothing.
    if (_deviation.beyond.empty()) break;
  }
  // A share of 1 asks that no measured point be beyond. With no face at all, null is returned
  // here, too.
  if (!best || _deviation.GetShare() >= iShare) return best;
  _factory->Remove(best, 1);
  return nullptr;
}

QORVUXDiagnosis* TellFuzzyStray(QORGeoFactory* iFactory, const FuzzyDeviation& iDeviation) {
  if (iDeviation.beyond.empty()) return nullptr;
  // The references point into the deviation, which is not changed while they are used.
  const auto& [place, off] = *std::max_element(iDeviation.beyond.begin(), iDeviation.beyond.end(),
                                               [](const auto& a, const auto& b) { return a.second < b.second; });
  QORVertex* vertex = nullptr;
  QORBody* const body = QORkyvBodyUtil::CreateVertexBody(iFactory, place, vertex);
  QORVUXDiagnosis* const message = QORCreateDiagnosis(QORFuzzyStrays, iFactory, vertex);
  // The vertex exists only to give the message its place, so its body goes once the message is
  // made.
  iFactory->Remove(body, 1);
  char text[32];
  std::snprintf(text, sizeof text, "%.3g", off);
  message->SetRequestParameter(1, text);
  return message;
}

void WarnOfFuzzyDeviation(QORTopOperator& ioOperator, const FuzzyDeviation& iDeviation) {
  QORVUXDiagnosis* const message = TellFuzzyStray(ioOperator.GetFactory(), iDeviation);
  if (!message) return;
  ioOperator.AppendWarning(message);
  message->Release();
}

void QORFuzzyCreateResultBody(QORTopOperator& ioOperator, QORBody* iSkin, QORBody* iBody) {
  ioOperator.SetResult(iBody);
  QORVUXJournalList* const journal = ioOperator.GetJournal();
  if (!journal) return;
  QORListPtrQORCell faces, edges;
  QORListPtrQORGeometry allFaces, border, ends;
  iSkin->GetCells(2, faces), iSkin->GetCells(1, edges);
  allFaces.Append(faces);
  for (QORCell* edge : edges) {
    QORListPtrQORCell beside, vertices;
    edge->GetBoundedCells(iSkin, beside);
    // An edge with exactly one face lies on the border of the skin.
    if (beside.Size() != 1) continue;
    border.Append(edge);
    edge->GetCells(0, vertices);
    ends.Append(vertices);
  }
  // Neighbouring border edges share a vertex, which would otherwise be listed twice.
  ends.RemoveDuplicates();
  // A closed skin has no border, so edges and vertices of the result are said to come from its
  // faces as well.
  if (!border.Size()) border = ends = allFaces;
  for (int dimension : {2, 1, 0}) {
    QORListPtrQORCell made;
    iBody->GetCells(dimension, made);
    for (QORCell* cell : made)
      journal->ReportCreation(dimension == 2 ? allFaces : dimension == 1 ? border : ends, cell);
  }
}

// ------------------------------------------------------------------ dumps

const char* NameOfMemoryGuess(int iGuess) {
  constexpr const char* Names[] = {"--------- MemAlloc_SECURE ---------\n", ">>>>>>>>> MemAlloc_NOT_SECURE <<<<<<<<<\n",
                                   "********* MemAlloc_DEADLOCK *********\n"};
  return Names[iGuess];
}

void DumpFuzzyDeviation(QORVUXOutput& ioOut, const char* iOperator, double iAllowed, const FuzzyDeviation* iDeviation) {
  constexpr const char* Line = "---------------------------------------------------------\n";
  ioOut << "\n" << Line << iOperator << "::GetMaxDeviation() : ";
  if (!iDeviation) {
    ioOut << " FAILED !\n" << Line;
    return;
  }
  int classes[3] = {0, 0, 0};
  // For an allowed 1, an error of 1.2 falls in the first class, 1.7 in the second and 2 in the
  // third. Points within the deviation are not in the list.
  for (const auto& [point, off] : iDeviation->beyond) classes[off < 1.5 * iAllowed ? 0 : off < 2 * iAllowed ? 1 : 2]++;
  ioOut << " SUCCEEDED\n User Deviation = " << iAllowed << "\n Max Deviation Computed = " << iDeviation->most
        << "\n Nb Points KO / User Deviation = " << int(iDeviation->beyond.size())
        << "\n NbPtsKO (100% UserDev < PtDev < 150% UserDev) = " << classes[0]
        << "\n NbPtsKO (150% UserDev < PtDev < 200% UserDev) = " << classes[1]
        << "\n NbPtsKO (PtDev > 200% UserDev) = " << classes[2] << "\n Nb All Check Points = " << iDeviation->points
        << "\n Ratio OK = " << iDeviation->GetShare() << "\n"
        << Line;
}

FuzzyStep::FuzzyStep(QORVUXProgressBar* iWhole, double iFrom, double iTo)
    : _bar(iWhole ? iWhole->CreateChild(iFrom, iTo) : nullptr) {}
FuzzyStep::FuzzyStep(QORTopOperator* iOperator, double iFrom, double iTo)
    : FuzzyStep(iOperator->RequireExtensible()->GetProgressBar(), iFrom, iTo) {}
// Completes its part of the bar however the step ends, also when an exception or an early return
// leaves it unfinished.
FuzzyStep::~FuzzyStep() {
  if (!_bar) return;
  _bar->ForceComplete();
  _bar->Release();
}
