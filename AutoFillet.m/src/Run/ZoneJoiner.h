#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "AutoBase/Dressmaker.h"
#include "Run/KernelRounding.h"
#include "Zones/FilletRequest.h"

/// What has become of a part, over several calls of the kernel. Edges are those of the part as it was given.
class RoundedPart {
 public:
  using Origins = std::unordered_map<QOREdge*, QOREdge*>;  // of edges as they are now

  RoundedPart(QORBody* iBody, QORSoftwareConfiguration* iConfiguration)
      : _given(iBody), _configuration(iConfiguration), _made(std::make_unique<Rounding>(iConfiguration)) {}
  /// Goes on from what another one has made so far, and leaves that as it is.
  RoundedPart(const RoundedPart& iOther);
  QORBody* GetBody() const { return _made->body ? _made->body : _given; }
  /// Lays edges, as far as they are still sharp. False, and nothing done, when none could be laid.
  bool Lay(const std::vector<SharpEdge>& iEdges, const std::vector<Stop>& iStops, QORVUXProgressBar* iProgress);
  /// Made of the part as it is now; its body is taken over.
  void Add(const Rounding& iNext, const Origins& iOrigins);
  void Drop();  // what has been made
  /// What an edge is now, where it is sharp.
  std::vector<SharpEdge> GetSharpImages(const SharpEdge& iEdge) const;
  /// With what is to be told of the edges. Of several reasons the first one counts.
  std::unique_ptr<Rounding> Take(const std::vector<SharpEdge>& iEdges);

 private:
  void Note(const Rounding& iNext, const Origins& iOrigins);

  QORBody *_given, *_borrowed = nullptr;
  QORSoftwareConfiguration* _configuration;
  std::unique_ptr<Rounding> _made;
  std::unordered_map<QOREdge*, std::string> _reasons;
};

/// Lays the zones of a trial by the kernel's fillet.
class QORAutoFilletZoneJoiner : public QORAutoBaseZoneJoiner {
 public:
  /// What it does to the part is noted there.
  QORAutoFilletZoneJoiner(QORTopOracle* iOracle, const std::vector<SharpEdge>& iEdges, RoundedPart& ioPart);
  QORPersistentBody* Join(const QORAutoBaseSewingTrial& iTrial, QORPersistentBody* iBody, QORPersistentCellsJournal*,
                          QORListPtrQORPersistentCell& oFailureCells) override;

 private:
  /// What the zones of a trial ask for, on the part as it is now.
  struct Group {
    std::vector<SharpEdge> edges = {};
    std::vector<QORPersistentEdge*> names = {};  // of each
    std::vector<bool> goFirst = {};              // of each: others run over its fillet
    std::vector<Stop> stops = {};
    RoundedPart::Origins origins = {};
  };
  Group ReadGroup(const QORListPtrQORAutoBaseZone& iZones, QORPersistentBody* iBody) const;
  std::unique_ptr<Rounding> LayAll(const Group& iGroup, QORBody* iBody, QORListPtrQORPersistentCell& oFailures) const;
  std::unique_ptr<Rounding> LayMost(const Group& iGroup, QORBody* iBody) const;
  QORVUXProgressBar* GetProgress() const { return _oracle->GetVUXProgressBar(); }

  QORTopOracle* _oracle;
  std::unordered_map<QORPersistentEdge*, SharpEdge> _edges;
  RoundedPart& _part;
};
