// What a record holds of a run, and dumps.
#include <cmath>

#include "Base/Trace.h"
#include "QORMSJSTopoUtil.h"
#include "QORMidSurfaceJunctionSolverImpl.h"
#include "Topology/RecordFields.h"

using Impl = QORMidSurfaceJunctionSolverImpl;

void Impl::RequireDefinitionOfInputAndOutputObjects() { AddInputBody(GetInputBodyWithCheck(), QORTopMainInput); }

// Reads or writes the inputs with the same code, so the order of the calls is the format of the
// record and must not change.
void Impl::Describe(QORRecordFields& ioFields) {
  QORVUXStream& stream = ioFields.GetStream();
  ioFields.IsReading() ? ReadDRepInputData(stream, GetFactory()) : WriteDRepInputData(stream);
  _Version = ioFields.Version("Version", kNewest, 0);
  ioFields.Each("NbJunctions", _AppendedJunctions,
                [](QORRecordFields& ioOne, QORMidSurfaceJunctionInput& ioJunction) { ioJunction.Describe(ioOne); });
  // Records before version 6 end here, and reading on would go past their data. The mode then
  // keeps its current value.
  if (ioFields.GetVersion() < 6) return;
  short mode = _SimplifyMode;
  ioFields("SimplifyMode", mode);
  // Goes through the setter, so the pilot's switch has the last word on replay as well.
  if (ioFields.IsReading()) SetSimplifyMode(mode != 0);
}

/// What a run is compared by, beside its result.
struct Impl::Output {
  std::vector<QOREdge*> junctionEdges, lateralJunctionEdges;
  short status = QORMSJSNotRun;
  double successRate = 0;  // percent with two decimals; 0 unless it is partial

  // Serves both directions too: WriteOutput calls it on the current output, ValidateOutput on an
  // empty one that it fills.
  void Describe(QORRecordFields& ioFields) {
    ioFields.Block([&] {
      const auto edges = [&](const char* count, const char* tag, std::vector<QOREdge*>& all) {
        ioFields.Each(count, all, [tag](QORRecordFields& ioOne, QOREdge*& ioEdge) { ioOne(tag, ioEdge); });
      };
      const short version = ioFields.Version("Version", kNewest);
      edges("NbJunctionEdges", "TagJunctionEdge", junctionEdges);
      ioFields("Status", status);
      // The status has to be handled before the rate, since on reading its value decides whether a
      // rate follows.
      if (status == QORMSJSPartial) ioFields("SuccessRate", successRate);
      // The version here is that of the output block, which has a number of its own beside the one
      // of the inputs.
      if (version >= 4) edges("NbLateralJunctionEdges", "TagLateralJunctionEdge", lateralJunctionEdges);
    });
  }
};

Impl::Output Impl::GetOutput() {
  Output output{{_JunctionEdges.begin(), _JunctionEdges.end()},
                {_LateralJunctionEdges.begin(), _LateralJunctionEdges.end()},
                short(GetStatus())};
  // Rounds to the nearest hundredth of a percent: 0.45678 becomes 4568.3, floor makes it 4568, and
  // the result is 45.68.
  if (output.status == QORMSJSPartial) output.successRate = std::floor(GetSuccessRate() * 10000 + 0.5) / 100;
  return output;
}

void Impl::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  GetOutput().Describe(fields);
}

// Compares the current output with the recorded one and writes a message for each difference. It
// does not stop at the first, and returns 1 if there is none.
unsigned char Impl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  // Needs _Version, so Describe must have read the inputs of the record before.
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
    // The rate is compared only under equal status, since otherwise one side may have no rate. The
    // tolerance lies below the step of 0.01, so it hides rounding noise but no real change.
    compare("SUCCESS RATE", "Result Success Rate", now.successRate, recorded.successRate, 0.001);
  }
  const auto compareEdges = [&](const char* what, const char* label, const auto& result, const auto& reference) {
    // Only the number of edges is compared, not which edges they are.
    compare(what, label, double(result.size()), double(reference.size()), 0);
  };
  compareEdges("JUNCTION EDGES", "Number of junction edges", now.junctionEdges, recorded.junctionEdges);
  // Older records hold no lateral edges, and the empty list would look like a difference.
  if (_Version >= 4)
    compareEdges("LATERAL JUNCTION EDGES", "Number of lateral junction edges", now.lateralJunctionEdges,
                 recorded.lateralJunctionEdges);
  return areSame;
}

namespace {

constexpr int kDigits = 12;

// Calls Dump through an arrow, so it takes lists of raw or owning pointers alike.
void DumpJunctions(QORVUXOutput& ioOut, const auto& iJunctions, const std::string& iTitle) {
  int number = 0;
  for (const auto& junction : iJunctions) {
    ioOut << "  ####### " << iTitle << " " << ++number << " #######\n\n";
    junction->Dump(ioOut);
    ioOut << "  ##### END " << iTitle << " " << number << " #####\n\n";
  }
}

void DumpEdges(QORVUXOutput& ioOut, const QORListPtrQOREdge& iEdges, const char* iSetting) {
  if (iEdges.Size()) ioOut << "\n";
  for (QOREdge* edge : iEdges) ioOut << "  SET " << iSetting << "  tag" << edge->GetPersistentTag() << "\n";
}

}  // namespace

// Writes the inputs as a script that can be run again. It shows the junctions as they were
// appended, not as a run merged or split them.
void Impl::Dump(QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::Dump(ioOut);
  ioOut.SetSetprecisionFormat(kDigits);
  const std::string rule = std::string(50, '-') + "\n";
  ioOut << "\nVUXReplay version = " << _Version << "\n\n"
        << rule << "            MID SURFACE JUNCTION SOLVER           \n"
        << rule << "\n";
  ioOut << "SET MyBody tag" << GetInputBody()->GetPersistentTag() << "\n\n\n";
  ioOut << "BEGIN MIDSURFACE_JUNCTION_SOLVER\n  INITBODY MyBody\n\n";
  // Simplification is mentioned only when it is off.
  if (!_SimplifyMode) ioOut << "  SET SIMPLIFY  0\n\n";
  std::vector<const QORMidSurfaceJunctionInput*> appended;
  for (const QORMidSurfaceJunctionInput& junction : _AppendedJunctions) appended.push_back(&junction);
  DumpJunctions(ioOut, appended, "JUNCTION");
  ioOut << "\n  COMPUTE 0\nEND MIDSURFACE_JUNCTION_SOLVER\n";
}

// Shows what the run made of the inputs, so the junctions listed here are those left after merging
// and splitting.
void Impl::DumpOutput(QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::DumpOutput(ioOut);
  ioOut.SetSetprecisionFormat(kDigits);
  ioOut << "\n";
  DumpJunctions(ioOut, _Junctions, "FILTERED JUNCTION");
  DumpEdges(ioOut, _JunctionEdges, "JUNCTION_EDGE");
  DumpEdges(ioOut, _LateralJunctionEdges, "LATERAL_JUNCTION_EDGE");
  const Output output = GetOutput();
  ioOut << "\n  SET STATUS  " << output.status << " # " << QORMSJSTopoUtil::GetStatusText(QORMSJSStatus(output.status))
        << "\n";
  if (output.status == QORMSJSPartial) ioOut << "  SET SUCCESS_RATE  " << output.successRate << " # %\n";
  // Stops at the first index for which there is no chain, so a new kind of element is dumped
  // without a change here.
  for (int chain = 0; QORkyvChainMaster* const elements = _Context->GetChain(chain); chain++)
    for (QORkyvAlgoElt* element = NextElt(elements); element; element = NextElt(elements, element))
      element->DumpObj(ioOut, 0, 0);
}
