// What a record holds of a run, and dumps.
#include <cmath>

#include "Base/Trace.h"
#include "QORMSJSTopoUtil.h"
#include "QORMidSurfaceJunctionSolverImpl.h"
#include "Topology/RecordFields.h"

using Impl = QORMidSurfaceJunctionSolverImpl;

void Impl::RequireDefinitionOfInputAndOutputObjects() { AddInputBody(GetInputBodyWithCheck(), QORTopMainInput); }

void Impl::Describe(QORRecordFields& ioFields) {
  _Version = ioFields.Version("Version", kNewest, 0);
  ioFields.Each("NbJunctions", _AppendedJunctions,
                [](QORRecordFields& ioOne, QORMidSurfaceJunctionInput& ioJunction) { ioJunction.Describe(ioOne); });
  if (ioFields.GetVersion() < 6) return;
  short mode = _SimplifyMode;
  ioFields("SimplifyMode", mode);
  if (ioFields.IsReading()) SetSimplifyMode(mode != 0);
}

/// What a run is compared by, beside its result.
struct Impl::Output {
  std::vector<QOREdge*> junctionEdges, lateralJunctionEdges;
  short status = QORMSJSNotRun;
  double successRate = 0;  // percent with two decimals; 0 unless it is partial

  void Describe(QORRecordFields& ioFields) {
    ioFields.Block([&] {
      const auto tag = [](QORRecordFields& ioOne, QOREdge*& ioEdge) { ioOne("TagJunctionEdge", ioEdge); };
      const short version = ioFields.Version("Version", kNewest);
      ioFields.Each("NbJunctionEdges", junctionEdges, tag);
      ioFields("Status", status);
      if (status == QORMSJSPartial) ioFields("SuccessRate", successRate);
      if (version >= 4) ioFields.Each("NbLateralJunctionEdges", lateralJunctionEdges, tag);
    });
  }
};

Impl::Output Impl::GetOutput() {
  Output output{{_JunctionEdges.begin(), _JunctionEdges.end()},
                {_LateralJunctionEdges.begin(), _LateralJunctionEdges.end()},
                short(GetStatus())};
  if (output.status == QORMSJSPartial) output.successRate = std::floor(GetSuccessRate() * 10000 + 0.5) / 100;
  return output;
}

void Impl::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  GetOutput().Describe(fields);
}

unsigned char Impl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  if (_Version < 2) return 1;  // the first records hold nothing to compare with
  const Output now = GetOutput();
  Output recorded;
  QORRecordFields fields(ioStream);
  recorded.Describe(fields);
  const char* const title = "\nQORMidSurfaceJunctionSolverOpe::ValidateOutput() : DIFFERENT ";
  bool areSame = true;
  auto compare = [&](const char* what, const char* label, double result, double reference, double tolerance) {
    if (std::abs(result - reference) <= tolerance) return;
    areSame = false;
    ioOut << title << what << ".\n"
          << label << " : " << result << (result > reference ? " > " : " < ") << reference << " (REFERENCE).\n\n";
  };
  if (now.status != recorded.status) {
    areSame = false;
    ioOut << title << "STATUS.\nExpected Status : " << QORMSJSTopoUtil::GetStatusText(QORMSJSStatus(recorded.status))
          << "\nResult Status : " << QORMSJSTopoUtil::GetStatusText(QORMSJSStatus(now.status)) << "\n\n";
  } else {
    compare("SUCCESS RATE", "Result Success Rate", now.successRate, recorded.successRate, 0.001);
  }
  const auto compareEdges = [&](const char* what, const char* label, const auto& result, const auto& reference) {
    compare(what, label, double(result.size()), double(reference.size()), 0);
  };
  compareEdges("JUNCTION EDGES", "Number of junction edges", now.junctionEdges, recorded.junctionEdges);
  compareEdges("LATERAL JUNCTION EDGES", "Number of lateral junction edges", now.lateralJunctionEdges,
               recorded.lateralJunctionEdges);
  return areSame;
}

void Impl::Dump(QORVUXOutput& ioOut) {
  const char* const rule = "--------------------------------------------------\n";
  ioOut << "\nVUXReplay version = " << _Version << "\n\n"
        << rule << "            MID SURFACE JUNCTION SOLVER           \n"
        << rule << "\n";
  ioOut << "SET MyBody tag" << GetInputBody()->GetPersistentTag() << "\n\n";
  ioOut << "BEGIN MIDSURFACE_JUNCTION_SOLVER\n  INITBODY MyBody\n\n";
  if (!_SimplifyMode) ioOut << "  SET SIMPLIFY  0\n\n";
  int number = 0;
  for (const QORMidSurfaceJunctionInput& junction : _AppendedJunctions) {
    ioOut << "  ####### JUNCTION " << ++number << " #######\n\n";
    junction.Dump(ioOut);
    ioOut << "  ##### END JUNCTION " << number << " #####\n\n";
  }
  ioOut << "  COMPUTE 0\nEND MIDSURFACE_JUNCTION_SOLVER\n";
}

void Impl::DumpOutput(QORVUXOutput& ioOut) {
  for (int chain = 0; QORkyvChainMaster* const elements = _Context->GetChain(chain); chain++)
    for (QORkyvAlgoElt* element = NextElt(elements); element; element = NextElt(elements, element))
      element->DumpObj(ioOut, 0, 0);
  for (QOREdge* edge : _JunctionEdges) ioOut << "  SET JUNCTION_EDGE  tag" << edge->GetPersistentTag() << "\n";
  for (QOREdge* edge : _LateralJunctionEdges)
    ioOut << "  SET LATERAL_JUNCTION_EDGE  tag" << edge->GetPersistentTag() << "\n";
  const Output output = GetOutput();
  ioOut << "\n  SET STATUS  " << output.status << " # " << QORMSJSTopoUtil::GetStatusText(QORMSJSStatus(output.status))
        << "\n";
  if (output.status == QORMSJSPartial) ioOut << "  SET SUCCESS_RATE  " << output.successRate << " # %\n";
}
