#include "Ground/Debug.h"

#include <cstdlib>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Ground/Context.h"
#include "Harness/Queries.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"
#include "Operators/Primitives.h"
#include "Topology/Attributes.h"
#include "Topology/Debug.h"
#include "Topology/ShapeUtilities.h"

QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Black = {0, 0, 0};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::White = {15, 15, 15};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Grey = {10, 10, 10};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Yellow = {15, 15, 0};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Pink = {15, 2, 8};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Red = {15, 0, 0};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Purple = {9, 0, 9};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Orange = {15, 10, 0};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Green = {0, 15, 0};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::Blue = {0, 0, 15};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::LightBlue = {8, 8, 15};
QORAutoMidSurfaceDebug::Color QORAutoMidSurfaceDebug::LightYellow = {15, 15, 8};

namespace {

template <size_t Count>
const char* TextOf(const char* const (&iTexts)[Count], int iValue) {
  return iValue >= 0 && iValue < int(Count) && iTexts[iValue] ? iTexts[iValue] : "UNKNOWN";
}

void PutColor(QORCell* ioCell, const short* iColor) {
  if (ioCell && iColor) QORVUXDebug::PutColor(ioCell, iColor[0], iColor[1], iColor[2]);
}

QORListPtrQORCell CellsOf(QORBody* iBody, int iDimension) {
  QORListPtrQORCell cells;
  if (iBody) iBody->GetCells(iDimension, cells);
  return cells;
}

}  // namespace

// ------------------------------------------------------------------ who is looking

int QORAutoMidSurfaceDebug::IsPCSMode() {
  static const int mode = [] {
    const char* const text = QORGetEnv("QORVUX_SHL_PCSMode");
    return text ? std::atoi(text) : 0;
  }();
  return mode;
}
bool QORAutoMidSurfaceDebug::IsDebugOn() const { return !IsPCSMode() && _Context && _Context->GetTraceLevel(); }
bool QORAutoMidSurfaceDebug::IsDebugVerbose() const {
  return !IsPCSMode() && _Context && _Context->GetTraceLevel() >= 2;
}
bool QORAutoMidSurfaceDebug::IsDebugActive() const {
  return IsDebugOn() || (!IsPCSMode() && QORVUXIsUnderQWT::IsUnderQWT());
}
bool QORAutoMidSurfaceDebug::IsDebugFacesGroupsActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::DebugFacesGroups);
}
bool QORAutoMidSurfaceDebug::IsDebugBodyAnalyzerActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::DebugBodyAnalyzer);
}
bool QORAutoMidSurfaceDebug::IsDebugGraphActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::DebugGraph);
}
bool QORAutoMidSurfaceDebug::IsDebugJunctionsActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::DebugJunctions);
}
bool QORAutoMidSurfaceDebug::IsDebugMMSActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::DebugMMS);
}
bool QORAutoMidSurfaceDebug::IsDebugPairingsActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::DebugPairings);
}
bool QORAutoMidSurfaceDebug::IsColorizeInputBodyActive() const {
  return _Context && _Context->GetLevel(QORAutoMidSurfacePilot::ColorizeInputBody);
}

void QORAutoMidSurfaceDebug::WriteTitle(const char* iText) const {
  const std::string line = " " + std::string(75, '*') + "\n";
  if (IsDebugOn()) QORVUXOutput::GetOut() << line << " " << iText << "\n" << line;
}

long QORAutoMidSurfaceDebug::ReturnAbort() { return E_ABORT; }
long QORAutoMidSurfaceDebug::ReturnInvalidArg() { return E_INVALIDARG; }
long QORAutoMidSurfaceDebug::ReturnOutOfMemory() { return E_OUTOFMEMORY; }
long QORAutoMidSurfaceDebug::ReturnPointer() { return E_POINTER; }

// ------------------------------------------------------------------ texts

const char* QORAutoMidSurfaceDebug::BuildResultToString(int iResult) {
  static constexpr const char* texts[] = {"Failure", "Complete", "Partial"};
  return TextOf(texts, iResult);
}
const char* QORAutoMidSurfaceDebug::BuildableObjectStatusToString(int iStatus) {
  static constexpr const char* texts[] = {"Built", "Expecting", "Buildable", "Failure", "Unbuildable"};
  return TextOf(texts, iStatus);
}
const char* QORAutoMidSurfaceDebug::ConvexityToString(int iConvexity) {
  static constexpr const char* texts[] = {nullptr, "Concave", "Convex", "FreeForm", "Ambiguous"};
  return TextOf(texts, iConvexity);
}
const char* QORAutoMidSurfaceDebug::MacroPatternTypeToString(int iType) {
  static constexpr const char* texts[] = {
      "NoneMacroType",      "MacroLWithFreeFormJunction", "MacroTWithFreeFormJunction", "MacroRibJunction",
      "MacroLHoleJunction", "MacroHullJunction",          "MacroStructureJunction"};
  return TextOf(texts, iType);
}
const char* QORAutoMidSurfaceDebug::PairingTypeToString(int iType) {
  static constexpr const char* texts[] = {"NoPairing",      "ExactPairing",  "QuasiPairing",    "FilletPairing",
                                          "GenericPairing", "MirrorPairing", "VariablePairing", "WorkPairing"};
  return TextOf(texts, iType);
}
const char* QORAutoMidSurfaceDebug::PatternTypeToString(int iType) {
  static constexpr const char* texts[] = {"NoneType",
                                          "RibJunction",
                                          "LJunction",
                                          "TJunction",
                                          "YJunction",
                                          "KJunction",
                                          "5BranchBottomJunction",
                                          "NBranchBottomJunction",
                                          "XJunction",
                                          "5BranchJunction",
                                          "6BranchJunction",
                                          "NBranchJunction",
                                          "FreeFormJunction",
                                          "SimpleFreeFormJunction",
                                          "DoubleFreeFormJunction",
                                          "HullJunction",
                                          "Hole",
                                          "StructureJunction",
                                          "ParasiteSquare",
                                          "YCyclicJunction",
                                          "XCyclicJUnction",
                                          "ParasiteCrossedT",
                                          "ParasiteCrossedStool",
                                          "YSmoothJunction",
                                          "XSmoothJunction",
                                          "DoubleReturnFreeForm",
                                          "ParasiteCrossedStairs",
                                          "ParasiteCrossedL",
                                          "IndirectFreeForm"};
  return TextOf(texts, iType);
}

QORUnicodeString QORAutoMidSurfaceDebug::GetObjectName(const QORVUXVirtual* iObject) { return QORVUXName(iObject, 3); }
unsigned QORAutoMidSurfaceDebug::GetTag(const QORGeometry* iObject) {
  return iObject ? iObject->GetPersistentTag() : 0;
}

// ------------------------------------------------------------------ bodies

QORBody* QORAutoMidSurfaceDebug::CreateDebugBodyFromCells(const QORListPtrQORCell& iCells, QORBody* ioBody) const {
  if (!_Context) return nullptr;
  QORListPtrQORCell cells = iCells;
  cells.RemoveDuplicates();
  QORBody* const made = QORAutoMidSurfaceTopoUtil::CreateBodyFromCells(_Context, cells);
  if (!ioBody || !made) return made;
  while (made->GetNbDomains()) {
    QORDomain* const domain = made->GetDomain(1);
    made->RemoveDomain(domain);
    ioBody->AddDomain(domain);
  }
  _Context->GetFactory()->Remove(made);
  return ioBody;
}

QORBody* QORAutoMidSurfaceDebug::Finish(QORBody* ioBody, const QORListPtrQORCell& iCells, const char* iName,
                                        const char* iLabel, const short* iColor) const {
  if (!ioBody) return nullptr;
  if (iName) QORBodyPutName(ioBody, iName);
  for (QORCell* cell : iCells) PutColor(cell, iColor);
  if (iLabel && iCells.Size()) PutDebugText(iCells[1], ioBody, iLabel, White);
  return ioBody;
}

QORBody* QORAutoMidSurfaceDebug::CreateDebugBody(const QORListPtrQORFace& iFaces, const char* iName, const char* iLabel,
                                                 const short* iColor) const {
  QORListPtrQORCell cells;
  cells.Append(iFaces);
  return Finish(CreateDebugBodyFromCells(cells), cells, iName, iLabel, iColor);
}
QORBody* QORAutoMidSurfaceDebug::CreateDebugBody(const QORListPtrQOREdge& iEdges, const char* iName, const char* iLabel,
                                                 const short* iColor) const {
  QORListPtrQORCell cells;
  cells.Append(iEdges);
  return Finish(CreateDebugBodyFromCells(cells), cells, iName, iLabel, iColor);
}

QORBody* QORAutoMidSurfaceDebug::CreateDebugLine(const QORMathPoint& iPoint, const QORMathVector& iDirection,
                                                 double iLength, QORBody* ioBody, const char* iName, const char* iLabel,
                                                 const short* iEdge, const short* iStart, const short* iEnd) const {
  if (!_Context || iDirection.Norm() < _Context->GetLengthTolerance()) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(_Context->GetFactory());
  QORBody* const line =
      factory->CreateWireBody(factory->CreateLine(iPoint, iPoint + iDirection * (iLength / iDirection.Norm())));
  if (!line) return nullptr;
  const QORListPtrQORCell edges = CellsOf(line, 1);
  QORBody* const body = ioBody ? CreateDebugBodyFromCells(edges, ioBody) : line;
  QOREdge* const edge = edges[1]->CastToEdge();
  ColorBody(line, iEdge, iEdge, iEdge);
  PutColor(edge->GetStartVertex(), iStart), PutColor(edge->GetEndVertex(), iEnd);
  return Finish(body, edges, iName, iLabel, nullptr);
}
QORBody* QORAutoMidSurfaceDebug::CreateDebugSegment(const QORMathPoint& iFrom, const QORMathPoint& iTo, QORBody* ioBody,
                                                    const char* iName, const char* iLabel, const short* iEdge,
                                                    const short* iStart, const short* iEnd) const {
  return CreateDebugLine(iFrom, iTo - iFrom, (iTo - iFrom).Norm(), ioBody, iName, iLabel, iEdge, iStart, iEnd);
}

QORBody* QORAutoMidSurfaceDebug::CreateDebugArrow(const QORMathPoint& iPoint, const QORMathVector& iDirection,
                                                  double iLength, const char* iName, const char* iLabel,
                                                  const short* iColor) const {
  if (!_Context || iDirection.Norm() < _Context->GetLengthTolerance()) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(_Context->GetFactory());
  const QORMathVector along = iDirection * (1 / iDirection.Norm());
  const double radius = std::max(10 * factory->GetTolerance()->GetSmallLength(), iLength / 20);
  const QORTopData data(_Context->GetSoftwareConfiguration());
  QORListPtrQORBody parts;
  QORListPtrQORCell faces;
  for (QORSurface* surface :
       {static_cast<QORSurface*>(
            factory->CreateCylinder(QORMathAxis(iPoint, along), radius, 0, 0.7 * iLength, 0, QOR2PI)),
        static_cast<QORSurface*>(factory->CreateCone(QORMathAxis(iPoint + along * iLength, along * -1), 0, QORPI / 3, 0,
                                                     QOR2PI, 0, 0.4 * iLength))}) {
    if (!surface) continue;
    const std::unique_ptr<QORTopOperator> skin(QORCreateTopSkin(factory, data, surface, nullptr));
    skin->Run();
    parts.Append(skin->GetResult());
    faces.Append(CellsOf(skin->GetResult(), 2));
  }
  QORBody* const body = CreateDebugBodyFromCells(faces);
  for (QORBody* part : parts) factory->Remove(part);
  ColorBody(body, iColor, iColor, iColor);
  return Finish(body, faces, iName, iLabel, nullptr);
}

QORBody* QORAutoMidSurfaceDebug::CreateDebugBox(const QORMathOBB& iBox, const char* iName, const char* iLabel,
                                                const short* iColor) const {
  QORMathPoint corners[8];
  if (!_Context || FAILED(iBox.GetCorners(corners))) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(_Context->GetFactory());
  QORSolidCuboid cuboid(factory, QORTopData(_Context->GetSoftwareConfiguration()), corners[0], corners[1], corners[2],
                        corners[4]);
  cuboid.Run();
  const QORListPtrQORCell edges = CellsOf(cuboid.GetResult(), 1);
  QORBody* const body = Finish(CreateDebugBodyFromCells(edges), edges, iName, iLabel, iColor);
  factory->Remove(cuboid.GetResult());
  return body;
}

// ------------------------------------------------------------------ colours and notes

void QORAutoMidSurfaceDebug::PutDebugText(QORCell* ioCell, QORBody* iBody, const char* iText, const short* iColor) {
  if (!ioCell || !QORVUXDebug::QORVUXDebugUI(iBody)) return;
  QORListPtrQORCell vertices;
  if (ioCell->GetDimension() == 2) ioCell->GetCells(0, vertices);
  const auto part = [&](int iWhich) { return iColor ? iColor[iWhich] * 16 : 0; };
  QORkyvUtilDebug::PutAnnotationOnCell(vertices.Size() ? vertices[1] : ioCell, iText, part(0), part(1), part(2), "AMS");
}

void QORAutoMidSurfaceDebug::ColorBody(QORBody* ioBody, const short* iFaces, const short* iEdges,
                                       const short* iVertices) {
  const short* const colors[] = {iVertices, iEdges, iFaces};
  for (int dimension = 2; dimension >= 0; dimension--)
    for (QORCell* cell : CellsOf(ioBody, dimension)) PutColor(cell, colors[dimension]);
}

void QORAutoMidSurfaceDebug::ColorFacesWithMidSurfaceAttr(QORBody* ioBody) {
  for (QORCell* face : CellsOf(ioBody, 2)) {
    const bool known = face->GetAttribute(&QORMidSurfaceAttr::_UAID);
    PutColor(face, known ? Green : Red);
    for (int dimension = 1; known && dimension >= 0; dimension--) {
      QORListPtrQORCell around;
      face->GetCells(dimension, around);
      for (QORCell* cell : around) PutColor(cell, Green);
    }
  }
}
