#include "Run/RoundingLedger.h"

#include "Base/Trace.h"
#include "Base/TraceSwitch.h"
#include "Geometry/Factory.h"
#include "Topology/Queries.h"

static QORVUXOutput& Output() { return QORTraceOutput("AutoFilletLedger"); }

RoundingLedger::~RoundingLedger() {
  std::vector<QOREdge*> edges;
  std::unordered_map<QOREdge*, std::string> texts;
  for (const Entry& entry : _entries) {
    std::string& text = texts[entry.edge];
    if (text.empty()) edges.push_back(entry.edge);
    text += entry.text;
  }
  for (QOREdge* edge : edges) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    Output() << QORVUXName(edge) << " at " << middle << "\n" << texts[edge];
  }
}

void RoundingLedger::Note(QOREdge* iEdge, const std::string& iText) {
  if (Output().IsOpen()) _entries.push_back({iEdge, "  " + std::string(_step) + ": " + iText + "\n"});
}

void RoundingLedger::NoteSharp(QOREdge* iEdge, const std::string& iReason) {
  // What the kernel's fillet says where it knows nothing.
  constexpr const char* kNothing = "no fillet can be built here";
  std::string& reason = _reasons[iEdge];
  if (reason.empty() || reason == kNothing) reason = iReason;
  Note(iEdge, "sharp, " + iReason);
}

std::string RoundingLedger::GetReason(QOREdge* iEdge) const {
  const auto known = _reasons.find(iEdge);
  return known != _reasons.end() ? known->second : "no ball has come as far as here";
}
