#pragma once
// After a construction step: which edges of the new body are which border? The borders that are wanted are declared,
// chained as they follow each other, with what is known of each; the creator finds the rest.
//
//   QORAutoBaseGeoTrackCreator creator(oracle, body, context);
//   QORAutoBaseGeoTrackDeclaration border(&creator, 1, 2), end(&creator, 1, 0);
//   border.LinkTo(&end);
//   QORAutoBaseGeoTrackFollowThroughJournalKnowledge known(oracle, &border, &journal, source, formerTrack);
//   creator.AddDeclaration(&border), creator.AddDeclaration(&end), creator.AddKnowledge(&known);
//   if (creator.CreateGeoTracks()) … border.GetGeoTrack() …
#include <memory>
#include <vector>

#include "AutoBase/GeoTrack.h"

class QORTopJournalSpy;

class QORExport QORAutoBaseGeoTrackDeclaration : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackDeclaration);

 public:
  /// Orientation: how it runs against the border of its shell. Where two claim an edge, the higher priority gets it.
  QORAutoBaseGeoTrackDeclaration(class QORAutoBaseGeoTrackCreator* iOwner, int iOrientation, int iPriority);
  ~QORAutoBaseGeoTrackDeclaration() override;
  void LinkTo(QORAutoBaseGeoTrackDeclaration* iNext);
  QORAutoBaseGeoTrackDeclaration* GetNeighbour(int iSide) const;
  /// Names that its edges may have already, and the body that shows them. Restricted: edges without a name are refused.
  /// Inclusion: a part of such an edge will do.
  void SetSupport(const QORListPtrQORPersistentCell& iEdges, QORPersistentBody* iContainer, bool iRestricted,
                  bool iInclusion);
  void SetSupportAndCells(const QORListPtrQORPersistentCell& iEdges, const QORListPtrQORPersistentBody& iContainers,
                          bool iRestricted, bool iInclusion);
  const QORListPtrQORPersistentCell& GetSupport(bool& oRestricted, bool& oInclusion) const;
  const QORListPtrQORPersistentBody& GetContainers() const { return _containers; }

  int GetOrientation() const { return _orientation; }
  class QORAutoBaseGeoTrackCreator* GetOwner() const {
    return _owner;
  }
  QORAutoBaseGeoTrack* GetGeoTrack() const { return _geoTrack; }  // null until it was found
  void SetGeoTrack(QORAutoBaseGeoTrack* iGeoTrack);
  bool SharesEdges(const QORAutoBaseGeoTrackDeclaration& iOther) const;
  bool ResolveSharedEdges(QORAutoBaseGeoTrackDeclaration& ioOther);  // false: neither may take them

 private:
  class QORAutoBaseGeoTrackCreator* _owner;
  int _orientation, _priority;
  QORAutoBaseGeoTrackDeclaration *_previous = nullptr, *_next = nullptr;
  QORListPtrQORPersistentCell _support;
  QORListPtrQORPersistentBody _containers;
  bool _restricted = false, _inclusion = false;
  QORAutoBaseGeoTrack* _geoTrack = nullptr;
};

/// A way to find the geometry of one declaration.
class QORExport QORAutoBaseGeoTrackKnowledge : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackKnowledge);

 public:
  QORAutoBaseGeoTrackKnowledge(QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration)
      : QOROracleObject(iOracle), _declaration(iDeclaration) {}
  virtual bool CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge& iAll) = 0;
  virtual QORAutoBaseGeoTrack* CreateGeoTrack(class QORAutoBaseGeoTrackCreator& iCreator) = 0;  // new, or null
  QORAutoBaseGeoTrackDeclaration* GetDeclaration() const { return QORVUXCheck(_declaration); }

 protected:
  /// The name of an edge of the new body, and how the edge runs against it; null when it must not get one.
  QORPersistentEdge* FindPersistentEdge(QOREdge* iEdge, QORPersistentBody* iBody, int& oOrientation) const;

 private:
  friend class QORAutoBaseGeoTrackCreator;
  QORAutoBaseGeoTrackDeclaration* _declaration;
  bool _done = false, _discarded = false;
};

/// Follows cells, names or a former geo track through the journal of the step.
class QORExport QORAutoBaseGeoTrackFollowThroughJournalKnowledge : public QORAutoBaseGeoTrackKnowledge {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackFollowThroughJournalKnowledge);

 public:
  QORAutoBaseGeoTrackFollowThroughJournalKnowledge(QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration,
                                                   QORTopJournalSpy* iSpy, QORVUXJournalList* iJournal,
                                                   const QORListPtrQORCell& iCells, bool iAsSideFaces);
  QORAutoBaseGeoTrackFollowThroughJournalKnowledge(QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration,
                                                   QORTopJournalSpy* iSpy, QORVUXJournalList* iJournal,
                                                   const QORListPtrQORPersistentCell& iNames,
                                                   QORPersistentBody* iSource, bool iAsSideFaces);
  QORAutoBaseGeoTrackFollowThroughJournalKnowledge(QORTopOracle* iOracle, QORAutoBaseGeoTrackDeclaration* iDeclaration,
                                                   QORTopJournalSpy* iSpy, QORVUXJournalList* iJournal,
                                                   QORPersistentBody* iSource, QORAutoBaseGeoTrack* iFormer);
  bool CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge&) override { return true; }
  QORAutoBaseGeoTrack* CreateGeoTrack(class QORAutoBaseGeoTrackCreator& iCreator) override;

 private:
  QORTopJournalSpy* _spy;
  QORVUXJournalList* _journal;
  QORListPtrQORCell _cells;
  QORListPtrQORPersistentCell _names;
  QORPersistentBody* _source = nullptr;
  QORAutoBaseGeoTrack* _former = nullptr;
  bool _asSideFaces = false;
};

/// Finds edges of a border by their neighbours.
class QORExport QORAutoBaseGeoTrackContextualKnowledge : public QORAutoBaseGeoTrackKnowledge {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackContextualKnowledge);

 public:
  using QORAutoBaseGeoTrackKnowledge::QORAutoBaseGeoTrackKnowledge;

 protected:
  QORAutoBaseGeoTrack* CreateFromEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                                       class QORAutoBaseGeoTrackCreator& iCreator) const;
};

/// One edge beside a neighbour.
class QORExport QORAutoBaseGeoTrackMonoEdgeKnowledge : public QORAutoBaseGeoTrackContextualKnowledge {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackMonoEdgeKnowledge);

 public:
  using QORAutoBaseGeoTrackContextualKnowledge::QORAutoBaseGeoTrackContextualKnowledge;
  bool CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge& iAll) override;
  QORAutoBaseGeoTrack* CreateGeoTrack(class QORAutoBaseGeoTrackCreator& iCreator) override;
};

/// All edges between both neighbours.
class QORExport QORAutoBaseGeoTrackSurroundedKnowledge : public QORAutoBaseGeoTrackContextualKnowledge {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackSurroundedKnowledge);

 public:
  using QORAutoBaseGeoTrackContextualKnowledge::QORAutoBaseGeoTrackContextualKnowledge;
  bool CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge& iAll) override;
  QORAutoBaseGeoTrack* CreateGeoTrack(class QORAutoBaseGeoTrackCreator& iCreator) override;
};

class QORExport QORAutoBaseGeoTrackCreator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackCreator);

 public:
  QORAutoBaseGeoTrackCreator(QORTopOracle* iOracle, QORPersistentBody* iBody, QORAutoBaseThreadContext* iContext)
      : QOROracleObject(iOracle), _body(iBody), _context(iContext) {}
  ~QORAutoBaseGeoTrackCreator() override;
  void AddDeclaration(QORAutoBaseGeoTrackDeclaration* iDeclaration) { _declarations.Append(QORVUXCheck(iDeclaration)); }
  void AddKnowledge(QORAutoBaseGeoTrackKnowledge* iKnowledge) { _knowledges.Append(QORVUXCheck(iKnowledge)); }
  bool CreateGeoTracks();  // false: a border was not found, or two share an edge

  QORPersistentBody* GetPersistentBody() const { return QORVUXCheck(_body); }
  QORAutoBaseThreadContext* GetThreadContext() const { return _context; }

  // Borders of the body, loop after loop.
  int GetNbBorderLoops();
  void GetBorderLoop(QORShell* iShell, QOREdge* iEdge, QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations);
  int GetBorderEdgeOrientation(QOREdge* iEdge);  // 0: it is none
  bool IsBorderEdge(QOREdge* iEdge);

 private:
  struct Loop {
    QORShell* shell;
    QORListPtrQOREdge edges;
    QORRawCollint orientations;
  };
  const std::vector<Loop>& GetLoops();
  void AddDefaultKnowledges();
  bool SettleSharedEdges();

  QORPersistentBody* _body;
  QORAutoBaseThreadContext* _context;
  QORListPtrQORAutoBaseGeoTrackDeclaration _declarations;
  QORListPtrQORAutoBaseGeoTrackKnowledge _knowledges;
  std::vector<std::unique_ptr<QORAutoBaseGeoTrackKnowledge>> _defaults;
  std::vector<Loop> _loops;
  bool _loopsKnown = false;
};
