#pragma once
#include <string>
#include <unordered_map>
#include <vector>

#include "Topology/Objects.h"

/// What each step of the automatic fillet has made of each edge, and why it failed. With the variables
/// QORVUXDebug=1 and AutoFilletLedger=1 it is printed at the end; QORFilletLedger does the same for each run of the
/// kernel.
class RoundingLedger {
 public:
  RoundingLedger() = default;
  RoundingLedger(const RoundingLedger&) = delete;
  RoundingLedger& operator=(const RoundingLedger&) = delete;
  ~RoundingLedger();

  /// All that is noted from now on belongs to this step.
  void Begin(const char* iStep) { _step = iStep; }
  void NoteSharp(QOREdge* iEdge, const std::string& iReason);
  void Forget() { _reasons.clear(); }  // what was made is taken back
  void NoteRound(QOREdge* iEdge) { Note(iEdge, "round"); }

  /// The first reason that says anything: those after it often come from what others have been given meanwhile.
  std::string GetReason(QOREdge* iEdge) const;

 private:
  void Note(QOREdge* iEdge, const std::string& iText);

  const char* _step = "";
  std::unordered_map<QOREdge*, std::string> _reasons;
  struct Entry {
    QOREdge* edge;
    std::string text;
  };
  std::vector<Entry> _entries;
};
