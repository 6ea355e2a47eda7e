#pragma once
// One side of a zone. The object builder gives it its geometry before the zones that need it are built.
//
// Two zones that meet have a track each, a pair; the geometry and end points of a pair are those of its main track.
#include "AutoBase/GeoTrack.h"
#include "AutoBase/Objects.h"

class QORAutoBaseHardZoneConstructor;

class QORExport QORAutoBaseTrack : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoBaseTrack);

 public:
  explicit QORAutoBaseTrack(QORTopOracle* iOracle) : QORAutoBaseBuildableObject(iOracle) {}
  ~QORAutoBaseTrack() override;
  bool IsNeededForSewing() override { return true; }

  virtual QORAutoBaseGeoTrack* GetGeoTrack() { return QORVUXCheck(GetMainTrack())->_geoTrack; }  // or null
  virtual void SetGeoTrack(QORAutoBaseGeoTrack* iGeoTrack);        // one that has the same pieces is kept
  virtual void SetZone(int iOrientation, QORAutoBaseZone* iZone);  // once
  virtual int GetOrientationInZone(const QORAutoBaseZone* iZone) const;
  virtual QORAutoBaseTrack* GetMainTrack() { return this; }
  virtual bool HasTrackPieces();
  virtual QORAutoBaseLinkTrack* GetAsLinkTrack() { return nullptr; }
  virtual QORAutoBasePolyLineExtractTrack* GetAsPolyLineExtractTrack() { return nullptr; }
  virtual bool IsToSew(QORAutoBasePolyLineSupport*& /*oSupport*/) { return false; }
  virtual void Accept(QORAutoBaseHardZoneConstructor*) {}  // extract tracks present themselves
  virtual void CreateConstructor();
  virtual void GetFreeEndVertices(QORListPtrQORPersistentVertex& /*oVertices*/) {}
  // Told by its zone, with its neighbours there. The objects that it waits for at its ends are appended.
  virtual void UpdateFromZone(QORAutoBaseZone*, QORAutoBaseTrack* /*iPrevious*/, QORAutoBaseTrack* /*iNext*/,
                              QORListPtrQORAutoBaseBuildableObject&) {}
  virtual void UpdateFromZone(QORAutoBaseHardZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                              QORListPtrQORAutoBaseBuildableObject& ioObjects);
  virtual void UpdateFromZone(QORAutoBaseLinearZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                              QORListPtrQORAutoBaseBuildableObject& ioObjects);
  virtual int GetFillContinuity() { return 1; }  // how a fill meets the faces there: 0 by position, 1 smoothly

  QORAutoBaseZone* GetZone() const { return _zone; }
  int GetOrientation() const { return _orientation; }  // along the border of its zone
  QORAutoBaseGeoVertex* GetGeoVertex(int iSide);       // or null
  QORAutoBaseGeoVertex* GetStartVertex() { return GetGeoVertex(-1); }
  QORAutoBaseGeoVertex* GetEndVertex() { return GetGeoVertex(1); }
  void SetGeoVertices(QORAutoBaseGeoVertex* iStart, QORAutoBaseGeoVertex* iEnd);
  void CreateGeoVertices();  // shared by all tracks that meet there
  /// What prepares the point at an end, or null.
  class QORAutoBaseVertexBuilder* GetEndObject(int iSide) const;
  void SetEndObject(int iSide, class QORAutoBaseVertexBuilder* iObject);
  QORAutoBaseTrack* GetNeighbourTrack(int iSide, int* oRelativeOrientation = 0) const;
  int GetFirstPieceOrientation();
  QORPersistentBody* GetGeoTrackPersistentBody();  // or null

 private:
  int _orientation = 0;
  QORAutoBaseZone* _zone = nullptr;
  QORAutoBaseGeoTrack* _geoTrack = nullptr;
  QORAutoBaseGeoVertex* _vertices[2] = {};
  class QORAutoBaseVertexBuilder* _endObjects[2] = {};
};

/// For tracks that get their geometry when their zone is built.
class QORExport QORAutoBaseFromBuiltZoneTrackConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoBaseFromBuiltZoneTrackConstructor);

 public:
  explicit QORAutoBaseFromBuiltZoneTrackConstructor(QORTopOracle* iOracle) : QORAutoBaseConstructor(iOracle) {}
  void SetTrack(QORAutoBaseTrack* iTrack) { SetBuildableObject(iTrack), _track = iTrack; }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override;

 private:
  QORAutoBaseTrack* _track = nullptr;
};

/// Prepares the points at which tracks meet, and knows their names.
class QORExport QORAutoBaseVertexBuilder : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoBaseVertexBuilder);

 public:
  explicit QORAutoBaseVertexBuilder(QORTopOracle* iOracle) : QORAutoBaseBuildableObject(iOracle) {}
  void AddGeoVertex(QORAutoBaseGeoVertex* iVertex, QORPersistentVertex* iName) {
    _vertices.emplace_back(iVertex, iName);
  }
  QORPersistentVertex* GetPersistentVertex(const QORAutoBaseGeoVertex* iVertex) const;  // the first one, or null

 private:
  std::vector<std::pair<QORAutoBaseGeoVertex*, QORPersistentVertex*>> _vertices;
};
