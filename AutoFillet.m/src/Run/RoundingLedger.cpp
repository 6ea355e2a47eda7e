/*
 * Gathers what happens to edges step by step and prints it when the ledger is destroyed. Entries
 * for that list are collected only while the trace is open, but reasons are kept in any case,
 * since NoteLeft hands them to the caller. The edges must still exist at destruction, when their
 * middles are evaluated.
 */
#include "Run/RoundingLedger.h"

#include <unordered_set>

#include "Base/Trace.h"
#include "Base/TraceSwitch.h"
#include "Geometry/Factory.h"
#include "Topology/Queries.h"

static QORVUXOutput& Output() { return QORTraceOutput("AutoFilletLedger"); }

RoundingLedger::~RoundingLedger() {
  std::vector<QOREdge*> edges = _left;  // who reads this asks for them, on parts with hundreds of others
  const std::unordered_set<QOREdge*> left(_left.begin(), _left.end());
  std::unordered_map<QOREdge*, std::string> texts;
  for (const Entry& entry : _entries) {
    std::string& text = texts[entry.edge];
    if (text.empty() && !left.count(entry.edge)) edges.push_back(entry.edge);
    // The same note twice in a row is printed once.
    if (!text.ends_with(entry.text)) text += entry.text;
  }
  // With the trace closed no entries were made, and nothing is printed.
  if (_entries.empty()) return;
  Output() << int(left.size()) << " of " << int(edges.size()) << " edges stay sharp; these come first\n";
  for (QOREdge* edge : edges) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    Output() << QORVUXName(edge) << " at " << middle << ": " << (left.count(edge) ? GetReason(edge) : "round") << "\n"
             << texts[edge];
  }
}

void RoundingLedger::Note(QOREdge* iEdge, const std::string& iText) {
  if (Output().IsOpen()) _entries.push_back({iEdge, "  " + std::string(_step) + ": " + iText + "\n"});
}

void RoundingLedger::NoteSharp(QOREdge* iEdge, const std::string& iReason) {
  // What the kernel's fillet says where it knows nothing.
  constexpr const char* kNothing = "no fillet can be built here";
  std::string& reason = _reasons[iEdge];
  // A reason that says nothing gives way to the next one; one that says something stays until
  // Forget, whatever follows.
  if (reason.empty() || reason == kNothing) reason = iReason;
  Note(iEdge, "sharp, " + iReason);
}

std::string RoundingLedger::NoteLeft(QOREdge* iEdge) {
  _left.push_back(iEdge);
  return GetReason(iEdge);
}

std::string RoundingLedger::GetReason(QOREdge* iEdge) const {
  const auto known = _reasons.find(iEdge);
  return known != _reasons.end() ? known->second : "no ball has come as far as here";
}
