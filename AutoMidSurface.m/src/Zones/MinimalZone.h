#pragma once
#include <memory>
#include <vector>

#include "AutoMidSurface/Element.h"
#include "Persistence/BuildableObject.h"

class QORAutoMidSurfaceMinimalZoneAlgoElt;

/// The faces of a wall's middle, and how thick it is there. They are known by name: they may be cut or joined
/// afterwards.
struct QORAutoMidSurfaceAttrData {
  QORListPtrQORPersistentFace faces;
  double least = 0, most = 0, mean = 0, offset = 0;  // offset: the way from a side to the middle
};

/// The middle of one wall.
///
///   if (auto* element = QORAutoMidSurfaceMinimalZoneAlgoElt::FindFromPairArc(context, arc))
///     element->_pMinimalZone->GetAttributeData(faces, least, most, mean, offset);
class QORExport QORAutoMidSurfaceMinimalZone : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMinimalZone);

 public:
  enum BuildStatus { None, Complete, Partial };

  /// Belongs to its element, which belongs to the context.
  QORAutoMidSurfaceMinimalZone(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext);
  const char* GetClassName() const override { return "QORAutoMidSurfaceMinimalZone"; }
  void CreateConstructor();

  QORkyvAutoMidSurfaceContext* GetContext() const { return _pContext; }
  int GetMinimalZoneNumber() const;
  long SetPairArc(QORAutoMidSurfaceArc* iArc);  // 1: it does not lead across a wall
  QORAutoMidSurfaceArc* GetPairArc() const { return _pairArc; }
  void SetResultPBody(QORPersistentBody* iBody) { _pResultPBody = iBody; }
  /// The body that its faces lie in, which all zones of a run share. 1: it was not built.
  long GetResultBody(QORPersistentBody*& oBody) const;

  /// Thickness over the whole wall; the mean is by area.
  long GetAttributeData(QORListPtrQORPersistentFace& oFaces, double& oLeast, double& oMost, double& oMean,
                        double& oOffset) const;
  long SetAttrValues(const QORListPtrQORPersistentFace& iFaces, double iLeast, double iMost, double iMean,
                     double iOffset);                                             // once; then 1
  void GetFacesIn(QORPersistentBody* iMiddle, QORListPtrQORFace& ioFaces) const;  // what they are in a later middle
  void SetBuildStatus(BuildStatus iStatus) { _BuildStatus = iStatus; }
  BuildStatus GetBuildStatus() const { return _BuildStatus; }
  // Whether its wall stands on the hull of the part, or on a framework.
  bool GetHullMode() const { return _hullMode; }
  bool GetStructureMode() const { return _structureMode; }
  /// Share of the wall that has a middle.
  void SetPercReconnection(double iShare);

 private:
  QORkyvAutoMidSurfaceContext* const _pContext;
  QORAutoMidSurfaceMinimalZoneAlgoElt* const _pAlgoElt;
  QORAutoMidSurfaceArc* _pairArc = nullptr;
  QORPersistentBody* _pResultPBody = nullptr;
  QORAutoMidSurfaceAttrData _AttrData;
  BuildStatus _BuildStatus = None;
  bool _hullMode = false, _structureMode = false;
};

/// A zone as an element of the run, which counts in its success rate.
class QORExport QORAutoMidSurfaceMinimalZoneAlgoElt : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMinimalZoneAlgoElt);

 public:
  QORAutoMidSurfaceMinimalZoneAlgoElt(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceMinimalZone* iZone)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, MinimalZoneChain), _pMinimalZone(iZone) {}
  static QORAutoMidSurfaceMinimalZoneAlgoElt* FindFromPairArc(QORkyvAutoMidSurfaceContext* iContext,
                                                              const QORAutoMidSurfaceArc* iArc);

  const QORkyvAutoMidSurfaceAlgoElt* GetPurpose() const override;  // its arc
  double ComputeAbsoluteWeight() override;                         // that of its wall
  double ComputeSuccessRate(QORPersistentBody* iResult) override;
  bool IsBuilt() override { return _pMinimalZone->GetStatus() == QORAutoBaseBuildableObject::Built; }
  void Dump(QORVUXOutput& ioOut) const override;
  void SetReconnection(double iShare) { _PercReconnection = iShare, _IsReconnected = true; }

  const std::unique_ptr<QORAutoMidSurfaceMinimalZone> _pMinimalZone;

 private:
  bool _IsReconnected = false;  // it was looked at
  double _PercReconnection = 0;
};

/// Takes from the middle of the part what belongs to the wall of a zone.
class QORExport QORAutoMidSurfaceMinimalZoneConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMinimalZoneConstructor);

 public:
  explicit QORAutoMidSurfaceMinimalZoneConstructor(QORAutoMidSurfaceMinimalZone* iZone)
      : QORAutoBaseConstructor(iZone->GetOracle()), _pMinimalZone(iZone) {}
  const char* GetClassName() const override { return "QORAutoMidSurfaceMinimalZoneConstructor"; }
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 private:
  QORAutoMidSurfaceMinimalZone* const _pMinimalZone;
};
