#pragma once
#include <string>
#include <unordered_map>
#include <vector>

#include "Topology/Objects.h"

/// What each step of the automatic fillet has made of each edge, and why it failed.
///
/// With the variables QORVUXDebug=1 and AutoFilletLedger=1 it is printed at the end, the edges that stay sharp first:
///
///   15 of 280 edges stay sharp; these come first
///   QOREdge 771 at (-1.46, 1.37, -3.28): the strip does not meet this edge at its end
///     groups: sharp, the strip does not meet this edge at its end
///     once more: sharp, the radius is too large for this face
///
/// Steps bear the names that Begin gets. Each attempt of the search that goes step by step prints a list of its own,
/// between its name and, where it is the best one so far, a line that says so; those that lay all edges at once print
/// none. QORFilletLedger=1 does the same for each run of the kernel's fillet.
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

  /// An edge stays sharp after all steps. Gives back the first reason that says anything: those after it often come
  /// from what others have been given meanwhile.
  std::string NoteLeft(QOREdge* iEdge);

 private:
  void Note(QOREdge* iEdge, const std::string& iText);
  std::string GetReason(QOREdge* iEdge) const;

  const char* _step = "";
  std::unordered_map<QOREdge*, std::string> _reasons;
  struct Entry {
    QOREdge* edge;
    std::string text;
  };
  std::vector<Entry> _entries;
  std::vector<QOREdge*> _left;
};
