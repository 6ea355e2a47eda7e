// Recording of wall-thickness runs: what goes into a case, and how it is read, dumped and compared.
#include "Base/Stream.h"
#include "Harness/Queries.h"
#include "QORHalvoOpStreamFactory.h"
#include "QORTopWallThickness3DImpl.h"
#include "RecordedRun.h"
#include "Topology/Queries.h"
#include "Topology/RecordFields.h"
#include "WTAResultStream.h"
#include "WallThicknessSwitches.h"

namespace {

struct Settings {
  int method = 0;
  bool automaticSag = false, automaticMaxLength = false;
  double sag = 0, maxLength = 0;

  void Stream(QORVUXStream& ioStream) {
    QORRecordFields fields(ioStream);
    fields("_Method", method);
    fields("_AutomaticSagP", automaticSag);
    fields("_Sag", sag);
    fields("_AutomaticMaxLengthP", automaticMaxLength);
    fields("_MaxLength", maxLength);
  }
};

}  // namespace

const QORString* QORTopWallThickness3DImpl::GetOperatorId() {
  static const QORString id("WallThickness3D");
  return &id;
}

QORExtVUXReplay* QORTopWallThickness3DImpl::IsRecordableExt(short& oLevel, short& oVersion) {
  oLevel = 1, oVersion = 2;
  return new QORHalvoOpStreamFactory;
}

void QORTopWallThickness3DImpl::WriteInputExt(QORVUXStream& ioStream) {
  if (wallThicknessSwitches.traces) WallThicknessTrace("QORTopWallThickness3DImpl::WriteInputExt") << "\n";
  QORTopWallThicknessImpl::WriteInputExt(ioStream);
  long long position = 0;
  short mark = 0;
  ioStream.OpenWriteStreamHeader(1, "", position, mark);
  Settings{_method, _automaticSag, _automaticMaxLength, _sag, _maxLength}.Stream(ioStream);
  ioStream.CloseWriteStreamHeader(position, mark);
}

extern "C" QORExport QORVUXOperator* QORLoadWallThickness3D(QORVUXStream& ioStream, short, short iVersion) {
  constexpr const char* where = "QORLoadWallThickness3D";
  RecordedRun run(ioStream);
  long long position = 0;
  short mark = 0;
  if (iVersion < 1 || iVersion > 2 || !ioStream.OpenReadStreamHeader(1, "", position, mark)) return nullptr;
  Settings settings;
  settings.Stream(ioStream);
  ioStream.CloseReadStreamHeader(position, mark);
  auto* body = run.others.Size() == 1 ? dynamic_cast<QORBody*>(run.others[1]) : nullptr;
  if (wallThicknessSwitches.traces) WallThicknessTrace(where) << " inputBody " << (body ? "defined" : "NULL") << "\n";
  QORTopWallThickness3D* operation = QORCreateTopWallThickness3D(run.factory, run.data, body);
  if (wallThicknessSwitches.traces) WallThicknessTrace(where) << " op " << (operation ? "defined" : "NULL") << "\n";
  if (!operation) return nullptr;
  if (settings.method == QORTopWallThickness3D::NormalRayMethod)
    operation->UseNormalRayMethod();
  else if (settings.method != QORTopWallThickness3D::SphereMethod && wallThicknessSwitches.traces)
    WallThicknessTrace(where) << " warning : unrecognized method index\n";
  if (!settings.automaticSag && !settings.automaticMaxLength)
    operation->SetTessellationSettings(run.ratio * settings.sag, run.ratio * settings.maxLength);
  return run.Complete(operation);
}

void QORTopWallThickness3DImpl::WriteOutputExt(QORVUXStream& ioStream) {
  if (wallThicknessSwitches.traces) WallThicknessTrace("QORTopWallThickness3DImpl::WriteOutputExt") << "\n";
  QORTopWallThicknessImpl::WriteOutputExt(ioStream);
  if (_context.GetOracle()) WTAResultStream(_context.GetOracle(), _polyhedralBody.get()).Write(ioStream);
}

unsigned char QORTopWallThickness3DImpl::ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  constexpr const char* where = "QORTopWallThickness3DImpl::ValidateOutputExt";
  ioOut << where << "\n";
  const unsigned char baseIsSame = QORTopWallThicknessImpl::ValidateOutputExt(ioStream, ioOut, iVersion);
  QORTopOracle* oracle = _context.GetOracle();
  if (!oracle) return baseIsSame;
  const WTAResultStream current(oracle, _polyhedralBody.get());
  WTAResultStream reference(oracle, nullptr);
  reference.Read(ioStream, ioOut, iVersion);
  const QORTopOperator* front = GetTopOperator();
  if (const QORVUXQWTScaleManager* scale = front ? front->GetVUXQWTScaleManager() : nullptr)
    reference.Scale(scale->GetScaleRatio());
  ioOut << "Comparing _curResultStream vs _refResultStream\n";
  const bool same = current.Compare(reference, ioOut, iVersion, _sag);
  if (same || !wallThicknessSwitches.differencesAreAllowed) return same;
  ioOut << where << " WTAQWT_DisallowCheckerToCauseKO defined, forcing result OK\n";
  return 1;
}

// ------------------------------------------------------------------ dumps

void QORTopWallThickness3DImpl::DumpExt(QORVUXOutput& ioOut) {
  constexpr const char* where = "QORTopWallThickness3DImpl::DumpExt";
  auto word = [](bool iYes) { return iYes ? "TRUE" : "FALSE"; };
  ioOut << where << "\n";
  QORTopWallThicknessImpl::DumpExt(ioOut);
  ioOut << "#  Contextual SoftwareConfig - VUXLevel = ";
  ioOut.SetWidth(6);
  ioOut << GetVUXLevel(GetTopData().GetSoftwareConfiguration(), where) << "\n\n"
        << "  * Input body = " << _body->GetMetaClass()->GetName() << "#" << _body->GetPersistentTag() << " ("
        << (QORPGMTopTools::IsAVUXPolyhedralTopology(_body) ? "Polyhedral" : "Exact") << " body)\n\n"
        << " _Method " << (_method == QORTopWallThickness3D::SphereMethod ? "SphereMethod\n" : "NormalRayMethod\n")
        << " _AutomaticSagP " << word(_automaticSag) << "\n _Sag " << _sag << "\n _AutomaticMaxLengthP "
        << word(_automaticMaxLength) << "\n _MaxLength " << _maxLength << "\n";
}

void QORTopWallThickness3DImpl::DumpOutputExt(QORVUXOutput& ioOut) {
  ioOut << "QORTopWallThickness3DImpl::DumpOutputExt NYI\n";
  if (_polyhedralBody) _polyhedralBody->DumpOutputExt(ioOut);
  QORTopWallThicknessImpl::DumpOutputExt(ioOut);
}

void QORTopWallThickness3DImpl::CheckInputExt(QORVUXOutput& ioOut) {
  ioOut << "QORTopWallThickness3DImpl::CheckInputExt ?\n";
  QORTopWallThicknessImpl::CheckInputExt(ioOut);
}
