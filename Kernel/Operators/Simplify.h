#pragma once
// Fewer and simpler cells.
#include "Persistence/PersistentCell.h"
#include "Topology/RecordFields.h"

/// Faces on one surface and edges on one curve merged, both compared within the resolution. The halves of closed faces
/// stay halves. Always a new body, equal when nothing merges.
class QORExport QORTopSimplify : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopSimplify);
  QORDeclareRecord();

 public:
  QORTopSimplify(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void SetCellsToSimplify(const QORListPtrQORCell& iCells) { _only = iCells; }  // only these faces or edges
  void SetCellsToProtect(const QORListPtrQORCell& iCells) { _protected = iCells; }
  /// With an edge to simplify go others between the same faces that lie on its curve but do not touch it.
  void SetRemoteEdgesMode(int iOn) { _withRemoteEdges = iOn != 0; }
  int RunOperator() override;

  // Accepted, without effect.
  void SetRatio(double) {}

 private:
  QORBody* _body;
  QORListPtrQORCell _only, _protected;
  bool _withRemoteEdges = false;
};

QORExport QORTopSimplify* QORCreateTopSimplify(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);

/// A wire with fewer and smoother edges within a deviation; its ends stay, gaps close. Lines and arcs stay exact.
class QORExport QORTopCleanCrvOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopCleanCrvOperator);

 public:
  QORTopCleanCrvOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }
  void SetMode(int, double iAngle = 0);  // kinks up to the angle are smoothed
  void SetTolerances(double iGap, double iDeviation, double);
  int RunOperator() override;

  // Accepted, without effect.
  void SetMinLength(double) {}
  void SetRatio(double) {}
  void SetSwitch(bool) {}
  void SetOption(int, int) {}

 private:
  QORBody* _wire;
  double _tolerance = 0, _gap = 0, _angle = 0;
};

QORExport QORTopCleanCrvOperator* QORCreateTopCleanCrvOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iWire);

/// Edges taken out of a skin: inner loops closed on their surface, traces between faces healed by merging these. What
/// cannot go stays.
class QORExport QORRemoveEdgePlusOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORRemoveEdgePlusOpe);

 public:
  QORRemoveEdgePlusOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void Append(const QORListPtrQOREdge& iEdges) { _edges.AppendUnique(iEdges); }
  void SetPartialRemoveEdgeAllowed(int iMode) { _partial = iMode; }  // 0 all or nothing
  void SetKeepBorderEdges(short iOn) { _keepBorder = iOn; }
  int RunOperator() override;
  void GetAllTrickyEdges(QORListPtrQOREdge& ioEdges) const { ioEdges.Append(_left); }  // not removed

  // Accepted, without effect.
  void SetPropagationMode(int) {}

 private:
  QORBody* _body;
  QORListPtrQOREdge _edges, _left;
  int _partial = 2;
  bool _keepBorder = false;
};

QORExport QORRemoveEdgePlusOpe* QORCreateRemoveEdgePlusOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           QORBody* iBody);

/// Faces of a solid removed, those round them extended to close the gap. May be the input when none can go.
class QORExport QORTopRemoveFace : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopRemoveFace);

 public:
  QORTopRemoveFace(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, const QORListPtrQORFace& iFaces);
  int RunOperator() override;
  void GetRemainingFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_left); }

 private:
  QORBody* _solid;
  QORListPtrQORFace _faces, _left;
};

/// The same on a body with names, which go on in the result.
class QORExport QORAutoBaseRemoveFace {
 public:
  QORAutoBaseRemoveFace(QORAutoBaseThreadContext* iContext, QORSoftwareConfiguration* iConfiguration,
                        QORPersistentBody* iBody, const QORListPtrQORPersistentFace& iFaces);
  void SetAllowedPersistentFacesToRemove(const QORListPtrQORPersistentFace& iFaces) { _allowed = iFaces; }
  int Run();  // 0 done
  QORPersistentBody* GetResultBody() const { return _result; }
  void GetRemainingFaces(QORListPtrQORPersistentFace& ioFaces) const { ioFaces.Append(_left); }

  // Accepted, without effect.
  void SetCollapseFamilyFaces(const QORListPtrQORPersistentFace&) {}  // neighbours are found by themselves
  void SetDraftSide(int, short) {}                                    // so is the side

 private:
  QORAutoBaseThreadContext* _context;
  QORSoftwareConfiguration* _configuration;
  QORPersistentBody *_body, *_result = nullptr;
  QORListPtrQORPersistentFace _faces, _allowed, _left;
};
