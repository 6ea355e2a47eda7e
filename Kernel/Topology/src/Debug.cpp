#include "Topology/Debug.h"

#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <mutex>

#include "Base/Diagnosis.h"
#include "Base/Stream.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Questions/CellPlaces.h"
#include "Questions/CellSets.h"
#include "Questions/Places.h"
#include "Topology/OcctBridge.h"
#include "Topology/Queries.h"

// ------------------------------------------------------------------ names and notes

QORVUXImplementMetaClass(QORNoteAttribute, QORVUXStreamAttribute);
QORImplementAttribute(QORNoteAttribute, QORVUXStreamAttribute);

void QORNoteAttribute::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteString(_text, "Text");
  ioStream.WriteString(_kind, "Kind");
}
void QORNoteAttribute::UnStream(QORVUXStream& ioStream) {
  ioStream.ReadString(_text, "Text");
  ioStream.ReadString(_kind, "Kind");
}

void QORBodyPutName(QORBody* ioBody, const QORUnicodeString& iName) {
  if (ioBody) ioBody->PutAttribute(new QORNoteAttribute(iName));
}

QORUnicodeString QORPGMBodyGetName(QORBody* iBody) {
  auto* name = iBody ? static_cast<QORNoteAttribute*>(iBody->GetAttribute(&QORNoteAttribute::_UAID)) : nullptr;
  return name ? name->GetText() : QORUnicodeString();
}

void QORTopBodyTools::Inactivate(QORBody* ioBody) {
  if (ioBody) QORVUXDebug::NoShow(ioBody);
}

void QORkyvUtilDebug::PutNameAndColorOnBody(QORBody* ioBody, const QORUnicodeString& iName, int iRed, int iGreen,
                                            int iBlue, int, int, int) {
  QORBodyPutName(ioBody, iName);
  if (ioBody && iRed >= 0) QORVUXDebug::PutColor(ioBody, iRed, iGreen, iBlue);
}

void QORkyvUtilDebug::PutColorOnCellDim(QORBody* ioBody, int iDimension, int iRed, int iGreen, int iBlue) {
  QORListPtrQORCell cells;
  if (ioBody) ioBody->GetCells(iDimension, cells);
  for (QORCell* cell : cells) QORVUXDebug::PutColor(cell, iRed, iGreen, iBlue);
}

void QORkyvUtilDebug::PutAnnotationOnCell(QORCell* ioCell, const QORUnicodeString& iText, const char* iKind) {
  if (ioCell) ioCell->PutAttribute(new QORNoteAttribute(iText, iKind ? iKind : ""));
}
void QORkyvUtilDebug::PutAnnotationOnCell(QORCell* ioCell, const QORUnicodeString& iText, int iRed, int iGreen,
                                          int iBlue, const char* iKind) {
  PutAnnotationOnCell(ioCell, iText, iKind);
  if (ioCell) QORVUXDebug::PutColor(ioCell, iRed, iGreen, iBlue);
}

// ------------------------------------------------------------------ dumps

void QORkyvUtilDebug::DumpList(const QORAnyCells& iCells, const char* iTitle, QORVUXOutput& ioOut) {
  ioOut << iTitle << " : " << int(iCells.size()) << "\n";
  for (QORCell* cell : iCells) ioOut << "  " << QORVUXName(cell) << "\n";
}

void QORkyvUtilDebug::DumpJournal(const QORVUXJournalList* iJournal, const char* iTitle, QORVUXOutput& ioOut) {
  ioOut << iTitle << " : " << (iJournal ? iJournal->GetNbItems() : 0) << "\n";
  if (iJournal) iJournal->Dump(ioOut);
}

void QORkyvUtilDebug::DumpTopOpInError(const QORTopOpInError* iError, const char* iTitle, QORVUXOutput& ioOut) {
  QORListPtrQORVUXDiagnosis diagnoses;
  if (iError) iError->GetDiagnosisList(diagnoses);
  ioOut << iTitle << " : " << (iError ? iError->GetKey() : "none") << "\n";
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    ioOut << "  " << diagnosis->GetMessageText();
    for (QORBody* place : places) ioOut << " " << QORVUXName(place);
    ioOut << "\n";
    diagnosis->Release();
  }
}
void QORkyvUtilDebug::DumpTopOpInError(const QORTopOpInError* iError, const char* iTitle) {
  DumpTopOpInError(iError, iTitle, QORVUXOutput::GetOut());
}

namespace {

struct ReplayPrefix {
  std::mutex mutex;
  QORUnicodeString text;
  static ReplayPrefix& Get() {
    static auto* const prefix = new ReplayPrefix;  // records are written until the very end
    return *prefix;
  }
};

}  // namespace

void QORkyvUtilDebug::SetVUXReplayPrefixeName(const QORUnicodeString& iName, int iIndex) {
  char number[16] = "";
  if (iIndex > 0) std::snprintf(number, sizeof number, "#%02d", iIndex);
  std::lock_guard lock(ReplayPrefix::Get().mutex);
  ReplayPrefix::Get().text = iName + QORUnicodeString(number);
}
QORUnicodeString QORkyvUtilDebug::GetVUXReplayPrefixeName() {
  std::lock_guard lock(ReplayPrefix::Get().mutex);
  return ReplayPrefix::Get().text;
}

// ------------------------------------------------------------------ checks

QORBody* QORkyvUtilDebugCheck::CreateDebugBody(QORGeoFactory* iFactory, const QORAnyCells& iCells,
                                               const QORUnicodeString& iName, const QORUnicodeString& iSuffix) {
  QORBody* body = QORCreatePlace(iFactory, iCells);
  if (body) QORBodyPutName(body, iName + "_" + iSuffix);
  return body;
}

int QORkyvUtilDebugCheck::GetNumberOfCrackEdgesForDebug(QORBody* iBody, const QORUnicodeString&,
                                                        QORListPtrQORCell* ioEdges, bool) {
  if (!iBody) return 0;
  QORCellPlaces places(iBody->GetFactory()->GetResolution());
  std::vector<QORCell*> free;
  for (QORCell* edge : QORTopoAccess::Index(iBody).Cells(1))
    if (QORTopoAccess::Index(iBody).Above(edge).size() == 1) free.push_back(edge);
  int count = 0;
  for (QORCell* edge : free) {
    auto isBeside = [&](QORCell* iOther) {
      return iOther != edge && !places.Box(edge).IsOut(places.Box(iOther)) && places.AreTogether(edge, iOther);
    };
    if (std::none_of(free.begin(), free.end(), isBeside)) continue;
    count++;
    if (ioEdges) ioEdges->Append(edge);
  }
  return count;
}

bool QORkyvUtilDebugCheck::DetectBigSlopeForOneCouple(const QORListValQORMathPoint& iSources,
                                                      const QORListValQORMathPoint& iTargets, double iSlope, int iFirst,
                                                      int iSecond, double& ioMax, QORListValQORMathPoint& ioPoints,
                                                      QORRawCollint& ioRanks) {
  const double apart = iSources[iFirst].DistanceTo(iSources[iSecond]);
  const double change = ((iTargets[iFirst] - iSources[iFirst]) - (iTargets[iSecond] - iSources[iSecond])).Norm();
  if (apart > 0) ioMax = std::max(ioMax, change / apart);
  if (change <= iSlope * apart) return false;
  for (int rank : {iFirst, iSecond})
    if (!ioRanks.Locate(rank)) {
      ioRanks.Append(rank);
      ioPoints.Append(iTargets[rank]);
    }
  return true;
}

int QORkyvUtilDebugCheck::DetectCrossedVectors(const QORListValQORMathPoint& iSources,
                                               const QORListValQORMathPoint& iTargets, double iLength,
                                               QORRawCollint& ioRanks) {
  std::vector<bool> crossed(iSources.Size() + 1);
  for (int i = 1; i <= iSources.Size(); i++)
    for (int j = i + 1; j <= iSources.Size(); j++) {
      const QORMathVector between = iSources[j] - iSources[i];
      if (between.Norm() <= iLength && between * (iTargets[j] - iTargets[i]) < 0) crossed[i] = crossed[j] = true;
    }
  int count = 0;
  for (int i = 1; i <= iSources.Size(); i++)
    if (crossed[i]) {
      ioRanks.Append(i);
      count++;
    }
  return count;
}

// What is larger than the limits was meant so.
void QORkyvUtilDebugCheck::DetectMaxGapG0G1WithTrace(QORBody* iInput, QORBody* iResult, const QORUnicodeString& iName,
                                                     QORVUXOutput& ioTrace, double iMaxGap, double iMaxAngle) {
  for (QORBody* body : {iInput, iResult}) {
    if (!body) continue;
    const QORBodyIndex& index = QORTopoAccess::Index(body);
    double gap = 0, angle = 0;
    for (QORCell* vertex : index.Cells(0)) {
      const double here = ComputeGapOnVertex(vertex->CastToVertex(), nullptr);
      if (here <= iMaxGap) gap = std::max(gap, here);
    }
    for (QORCell* edge : index.Cells(1)) {
      auto uses = index.Above(edge);
      if (uses.size() != 2) continue;
      const double inside = QORTopTools::AverageAngleComputation(edge->CastToEdge(), uses.first[0].cell->CastToFace(),
                                                                 uses.first[1].cell->CastToFace());
      const double here = (QORPI - std::abs(inside)) * 180 / QORPI;
      if (here <= iMaxAngle) angle = std::max(angle, here);
    }
    ioTrace << iName << (body == iInput ? " input" : " result") << " : gap " << gap << ", angle " << angle << "\n";
  }
}

// ------------------------------------------------------------------ records

namespace {

struct Records {
  std::mutex mutex;
  std::string directory = ".";
  std::map<std::string, std::unique_ptr<QORCX_NVUX>> known;
  static Records& Get() {
    static auto* const records = new Records;
    return *records;
  }
};

}  // namespace

QORCX_NVUX* QORCX_NVUX::GetDebug(const char* iRecord, const char*, int) {
  if (!iRecord || !QORMathDebug::integerGetEnv(iRecord)) return nullptr;
  std::lock_guard lock(Records::Get().mutex);
  auto& record = Records::Get().known[iRecord];
  if (!record) record.reset(new QORCX_NVUX(iRecord));
  return record.get();
}

void QORCX_NVUX::SetRecordDirectory(const char* iDirectory) {
  std::lock_guard lock(Records::Get().mutex);
  Records::Get().directory = iDirectory && *iDirectory ? iDirectory : ".";
}

int QORCX_NVUX::Save(QORBody* iBody) {
  QORListPtrQORGeometry objects;
  objects.Append(iBody);
  return SaveObjects(objects);
}

int QORCX_NVUX::SaveObjects(const QORListPtrQORGeometry& iObjects) {
  TopoDS_Compound shapes;
  BRep_Builder().MakeCompound(shapes);
  bool found = false;
  for (QORGeometry* object : iObjects) {
    TopoDS_Shape shape = object ? QOROcctBridge::ToOcct(object) : TopoDS_Shape();
    if (shape.IsNull()) continue;
    BRep_Builder().Add(shapes, shape);
    found = true;
  }
  if (!found) return int(E_FAIL);
  std::lock_guard lock(Records::Get().mutex);
  const std::string path =
      Records::Get().directory + "/" + _record.CastToCharPtr() + "_" + std::to_string(++_count) + ".brep";
  return BRepTools::Write(shapes, path.c_str()) ? 0 : int(E_FAIL);
}

// ------------------------------------------------------------------ errors with a place

QORTopOpInError* MakeDiagError(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells) {
  return iCells.empty() ? nullptr : QORCreateError(iKey, iFactory, iCells);
}
