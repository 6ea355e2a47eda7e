#pragma once
// The track along stretches of one polyline: the border of a zone on a skin. Its points are smoothed to a curve, which
// is laid onto the faces.
#include <vector>

#include "AutoBase/Track.h"

class QORExport QORAutoBasePolyLineExtractTrack : public QORAutoBaseTrack {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineExtractTrack);

 public:
  explicit QORAutoBasePolyLineExtractTrack(QORTopOracle* iOracle) : QORAutoBaseTrack(iOracle) {}
  QORAutoBasePolyLineExtractTrack* GetAsPolyLineExtractTrack() override { return this; }
  bool IsToSew(QORAutoBasePolyLineSupport*& oSupport) override { return oSupport = _support, true; }
  void Accept(QORAutoBaseHardZoneConstructor* iVisitor) override;
  void UpdateFromZone(QORAutoBaseZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                      QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  void UpdateFromZone(QORAutoBaseHardZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                      QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  void UpdateFromZone(QORAutoBaseLinearZone* iZone, QORAutoBaseTrack* iPrevious, QORAutoBaseTrack* iNext,
                      QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  int GetFillContinuity() override;

  void SetPolyLineExtract(QORAutoBasePolyLineExtract* iExtract);
  void SetPolyLineExtracts(const QORListPtrQORAutoBasePolyLineExtract& iExtracts);  // once; one polyline, end to end
  void SetSkin(QORPersistentSkin* iSkin) { _skins.assign(1, QORVUXCheck(iSkin)); }
  void SetSkins(const std::vector<QORPersistentSkin*>& iSkins) { _skins = iSkins; }
  QORPersistentSkin* GetSkin() const;
  QORAutoBasePolyLineSupport* GetPolyLineSupport() const { return _support; }
  QORAutoBasePolyLine* GetPolyLine() const { return _polyLine; }
  bool ContainsExtract(const QORAutoBasePolyLineExtract* iExtract) const { return _extracts.Locate(iExtract) > 0; }
  bool IsSingleExtractTracked() const;
  bool IsClosed() const;

  // Its ends.
  QORAutoBasePolyPoint* GetExtremity(int iSide, QORAutoBasePolyPoint** oBeyond = 0) const;
  long GetEndTangent(int iSide, QORMathVector& oTangent) const;          // unit, in the direction of travel
  QORAutoBasePolyLineExtract* GetNextExtractBeyondEnd(int iSide) const;  // or null
  bool GetEndFlag(int iSide) const;                                      // it does not wait for its neighbour there
  void SetEndFlag(int iSide);

  // Its points.
  void GetPolyPoints(QORListPtrQORAutoBasePolyPoint& oPoints) const;
  void GetPolyPointsBetween(QORAutoBaseThreadContext* iContext, QORListPtrQORAutoBasePolyPoint& oPoints,
                            const QORMathPoint* iStart, const QORMathPoint* iEnd) const;
  double GetMeanSquareStep() const;  // -1 when no two points have data
  void DeleteInnerPointData();

  void CreateBasicConstructor();

 private:
  QORListPtrQORAutoBasePolyLineExtract _extracts;
  QORAutoBasePolyLineSupport* _support = nullptr;
  QORAutoBasePolyLine* _polyLine = nullptr;
  std::vector<QORPersistentSkin*> _skins;
  bool _endFlags[2] = {};
};

/// Smooths the points of a track and projects the curve onto the faces of its support.
class QORExport QORAutoBasePolyLineTrackBasicConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineTrackBasicConstructor);

 public:
  explicit QORAutoBasePolyLineTrackBasicConstructor(QORTopOracle* iOracle) : QORAutoBaseConstructor(iOracle) {}
  void SetTrack(QORAutoBasePolyLineExtractTrack* iTrack) { SetBuildableObject(iTrack), _track = iTrack; }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) override;

  /// The curve before its projection, as a new wire; null when there are too few points.
  virtual QORBody* ComputeSmoothedWire(QORAutoBaseThreadContext* iContext, bool iNonLinearZone);

 protected:
  QORAutoBasePolyLineExtractTrack* GetTrack() const { return QORVUXCheck(_track); }
  QORAutoBaseGeoTrack* CreateGeoTrackByProjection(QORAutoBaseThreadContext* iContext, QORPersistentVertex* iStart,
                                                  QORPersistentVertex* iEnd, bool iNonLinearZone);
  bool IsCrossingSharpEdge(QORBody* iProjected, QORBody* iTarget) const;
  QORBody* SmoothPoints(QORAutoBaseThreadContext* iContext, const std::vector<QORMathPoint>& iPoints,
                        bool iNonLinearZone) const;

 private:
  QORAutoBasePolyLineExtractTrack* _track = nullptr;
};
