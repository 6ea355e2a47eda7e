#pragma once
#include <memory>
#include <string>
#include <unordered_map>

#include "Run/KernelRounding.h"

/// What has become of a part, over several steps that each round some of its edges. Edges are those of the part as it
/// was given. Copies go on from the same state, each in its own way; a body goes with the last one that needs it.
class RoundedPart {
 public:
  using Origins = std::unordered_map<QOREdge*, QOREdge*>;  // of edges as they are now

  RoundedPart(QORBody* iBody, QORSoftwareConfiguration* iConfiguration, QORVUXProgressBar* iProgress);
  RoundedPart(const RoundedPart& iOther);
  RoundedPart& operator=(RoundedPart&& iOther) = default;

  /// Rounds edges by the kernel's fillet, as far as they are still sharp.
  void Round(const std::vector<SharpEdge>& iEdges, const std::vector<Stop>& iStops = {});
  /// By strips from face to face: over the top of a wall, too, and with patches in corners that no ball closes.
  void RoundByStrips(const std::vector<SharpEdge>& iEdges);
  /// Step by step, as the whole run does.
  void RoundBySearch(const std::vector<SharpEdge>& iEdges);
  void Add(const Rounding& iNext, const Origins& iOrigins);  // made of the part as it is now
  void Explain(QOREdge* iEdge, const std::string& iReason) { _reasons.emplace(iEdge, iReason); }  // if it stays sharp

  QORBody* GetBody() const;
  bool IsRounded() const { return _made != nullptr; }
  /// What an edge is now, where it is sharp.
  std::vector<SharpEdge> GetSharpImages(const SharpEdge& iEdge) const;
  /// All that is to be told of the edges; of several reasons the first one counts. The body stays with the part …
  std::unique_ptr<Rounding> Tell(const std::vector<SharpEdge>& iEdges) const;
  std::unique_ptr<Rounding> Release(const std::vector<SharpEdge>& iEdges);  // … or is the caller's

 private:
  struct Made;
  template <class Way>
  void RoundBy(const Way& iWay, const std::vector<SharpEdge>& iEdges);

  QORBody* _given;
  QORSoftwareConfiguration* _configuration;
  QORVUXProgressBar* _progress;
  std::shared_ptr<Made> _made;  // null: nothing so far
  std::vector<Rounding::Reduced> _reduced;
  std::unordered_map<QOREdge*, std::string> _reasons;
};
