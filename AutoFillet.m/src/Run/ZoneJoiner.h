#pragma once
#include <memory>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "AutoBase/Dressmaker.h"
#include "Operators/Fillet.h"
#include "Run/RoundedPart.h"

/// Rounds the zones of a trial by the search of a whole run, with its corners closed as they ask for it.
class QORAutoFilletZoneJoiner : public QORAutoBaseZoneJoiner {
 public:
  /// What it does to the part is noted there.
  QORAutoFilletZoneJoiner(QORTopOracle* iOracle, const std::vector<SharpEdge>& iEdges, RoundedPart& ioPart);
  /// Edges that none of them is for are laid with those that they meet.
  void SetZones(const QORListPtrQORAutoBaseZone& iZones);
  QORPersistentBody* Join(const QORAutoBaseSewingTrial& iTrial, QORPersistentBody* iBody, QORPersistentCellsJournal*,
                          QORListPtrQORPersistentCell&) override;

 private:
  struct Corner {
    std::unordered_set<QORPersistentEdge*> edges = {}, first = {};  // of the ribbons that end there; of these
    std::string reason = {};                                        // why some of them may stay sharp
    std::vector<QORPersistentVertex*> vertices = {};
    std::optional<QORDynFilletCorner::Closure> closure = {};
  };
  /// What the zones of a trial ask for, on the part as it is now.
  struct Group {
    std::vector<SharpEdge> edges = {};
    std::vector<QORPersistentEdge*> names = {};  // of each
    std::vector<Corner> corners = {};
    RoundedPart::Origins origins = {};
    QORListPtrQOREdge FindFirst(const Corner& iCorner) const;  // that others run over there, and that run over none
  };
  void Append(QORPersistentEdge* iName, QORPersistentBody* iBody, Group& ioGroup) const;
  Group ReadGroup(const QORListPtrQORAutoBaseZone& iZones, QORPersistentBody* iBody) const;
  std::vector<QORDynFilletCorner> ReadCorners(const Group& iGroup, QORPersistentBody* iBody) const;

  QORTopOracle* _oracle;
  std::unordered_map<QORPersistentEdge*, SharpEdge> _edges;
  std::vector<QORPersistentEdge*> _names, _strays;
  RoundedPart& _part;
};
