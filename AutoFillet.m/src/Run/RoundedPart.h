#pragma once
#include <memory>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "Run/KernelRounding.h"

/// What has become of a part, over several steps that each round some of its edges. Edges are those of the part as it
/// was given.
class RoundedPart {
 public:
  static constexpr const char* kTakesFaces = "its fillet would take other faces away";
  static constexpr const char* kMayTakeFaces =
      "its fillet, or that of another edge, would take other faces away; to find out which would take too long";
  using Origins = std::unordered_map<QOREdge*, QOREdge*>;  // of edges as they are now

  RoundedPart(QORBody* iBody, QORSoftwareConfiguration* iConfiguration);
  ~RoundedPart();

  /// Rounds edges by the kernel's fillet, as far as they are still sharp. All at once: on thin walls each needs the one
  /// across. They stay sharp where that would take other faces away. The answer is how many there were.
  int CallFilletOnUnfilletedParts(const std::vector<SharpEdge>& iEdges);
  /// Those that spoil the part if all of them are rounded at once: the few that do so stay sharp.
  void RoundByHalves(const std::vector<SharpEdge>& iEdges);
  void Add(const Rounding& iNext, const Origins& iOrigins);  // made of the part as it is now
  void SetApart() { _isApart = true; }                       // Rounding::isApart
  void Explain(QOREdge* iEdge, const std::string& iReason) { _reasons.emplace(iEdge, iReason); }  // if it stays sharp

  /// All that is to be told of the edges; of several reasons the first one counts. The body is the caller's.
  std::unique_ptr<Rounding> Release(const std::vector<SharpEdge>& iEdges);

 private:
  struct Made;
  QORBody* GetBody() const;
  bool Round(const std::vector<SharpEdge>& iEdges, int& oCount);  // false, and nothing done: it would spoil the part
  /// What an edge is now, where it is sharp.
  std::vector<SharpEdge> GetSharpImages(const SharpEdge& iEdge) const;

  QORBody* _given;
  QORSoftwareConfiguration* _configuration;
  std::unique_ptr<Made> _made;  // null: nothing so far
  bool _isApart = false;
  std::vector<Rounding::Reduced> _reduced;
  std::unordered_map<QOREdge*, std::string> _reasons;
  std::unordered_set<QOREdge*> _stopped;  // round but for a short piece at an end, which stays sharp in later steps
};
