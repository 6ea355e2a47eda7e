// Recording of wall-thickness runs: what goes into a case, and how it is dumped and compared.
#include "Base/Stream.h"
#include "Harness/Queries.h"
#include "QORTopWallThickness3DImpl.h"
#include "Topology/Queries.h"
#include "WTAResultStream.h"
#include "WallThicknessSwitches.h"

// One field list serves reading and writing, so a changed name or order affects both. The checks
// at the end run after the fields have gone through, which lets them correct values just read.
void QORTopWallThickness3DImpl::Describe(QORRecordFields& ioFields) {
  const bool isTraced = wallThicknessSwitches.traces != 0;
  if (isTraced && !ioFields.IsReading()) WallThicknessTrace("QORTopWallThickness3DImpl::WriteInputExt") << "\n";
  ioFields("_Method", _method);
  ioFields("_AutomaticSagP", _automaticSag);
  ioFields.Length("_Sag", _sag);
  ioFields("_AutomaticMaxLengthP", _automaticMaxLength);
  ioFields.Length("_MaxLength", _maxLength);
  // An index outside the two known methods falls back to SphereMethod, so code that rules out one
  // method can assume the other.
  if (_method != QORTopWallThickness3D::SphereMethod && _method != QORTopWallThickness3D::NormalRayMethod) {
    if (isTraced) WallThicknessTrace("QORLoadWallThickness3D") << " warning : unrecognized method index\n";
    _method = QORTopWallThickness3D::SphereMethod;
  }
  // Either flag switches on the other: automatic sag with an explicit maximum length becomes both
  // automatic, while two false flags stay false.
  if (_automaticSag || _automaticMaxLength) _automaticSag = _automaticMaxLength = true;  // both or none
}

void QORTopWallThickness3D::Describe(QORRecordFields& ioFields) { GetWallThickness3DImpl().Describe(ioFields); }

QORImplementRecord(QORTopWallThickness3D, WallThickness3D, .header = "") {
  return QORCreateTopWallThickness3D(iFactory, iData, iInputs.Other(1));
}

void QORTopWallThickness3DImpl::WriteOutputExt(QORVUXStream& ioStream) {
  if (wallThicknessSwitches.traces) WallThicknessTrace("QORTopWallThickness3DImpl::WriteOutputExt") << "\n";
  // The base part goes first and the oracle results follow; ValidateOutputExt consumes the stream
  // in this same order.
  QORTopWallThicknessImpl::WriteOutputExt(ioStream);
  if (_context.GetOracle()) WTAResultStream(_context.GetOracle(), _polyhedralBody.get()).Write(ioStream);
}

unsigned char QORTopWallThickness3DImpl::ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  constexpr const char* where = "QORTopWallThickness3DImpl::ValidateOutputExt";
  ioOut << where << "\n";
  const unsigned char baseIsSame = QORTopWallThicknessImpl::ValidateOutputExt(ioStream, ioOut, iVersion);
  QORTopOracle* oracle = _context.GetOracle();
  // With no oracle, WriteOutputExt adds nothing after the base part, so no result block is read
  // here either.
  if (!oracle) return baseIsSame;
  const WTAResultStream current(oracle, _polyhedralBody.get());
  // The reference gets no body because its contents come from the stream, not from the current
  // run.
  WTAResultStream reference(oracle, nullptr);
  reference.Read(ioStream, ioOut, iVersion);
  const QORTopOperator* front = GetTopOperator();
  // Only the reference is scaled, never the current results; without an operator or a scale
  // manager it stays as read.
  if (const QORVUXQWTScaleManager* scale = front ? front->GetVUXQWTScaleManager() : nullptr)
    reference.Scale(scale->GetScaleRatio());
  ioOut << "Comparing _curResultStream vs _refResultStream\n";
  const bool same = current.Compare(reference, ioOut, iVersion, _sag);
  // On a mismatch, a zero switch returns 0 here, while a nonzero one goes on to the message and
  // returns 1.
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
  // _body is dereferenced here, so it must be set before a dump. Any method other than
  // SphereMethod prints as NormalRayMethod.
  ioOut << GetVUXLevel(GetTopData().GetSoftwareConfiguration(), where) << "\n\n"
        << "  * Input body = " << _body->GetMetaClass()->GetName() << "#" << _body->GetPersistentTag() << " ("
        << (QORPGMTopTools::IsAVUXPolyhedralTopology(_body) ? "Polyhedral" : "Exact") << " body)\n\n"
        << " _Method " << (_method == QORTopWallThickness3D::SphereMethod ? "SphereMethod\n" : "NormalRayMethod\n")
        << " _AutomaticSagP " << word(_automaticSag) << "\n _Sag " << _sag << "\n _AutomaticMaxLengthP "
        << word(_automaticMaxLength) << "\n _MaxLength " << _maxLength << "\n";
}

void QORTopWallThickness3DImpl::DumpOutputExt(QORVUXOutput& ioOut) {
  ioOut << "QORTopWallThickness3DImpl::DumpOutputExt NYI\n";
  // The polyhedral body is optional; when present it is dumped ahead of the base output.
  if (_polyhedralBody) _polyhedralBody->DumpOutputExt(ioOut);
  QORTopWallThicknessImpl::DumpOutputExt(ioOut);
}

void QORTopWallThickness3DImpl::CheckInputExt(QORVUXOutput& ioOut) {
  ioOut << "QORTopWallThickness3DImpl::CheckInputExt ?\n";
  QORTopWallThicknessImpl::CheckInputExt(ioOut);
}
