#pragma once
// Points of polylines, and couples of points that face each other. Fillet and draft know more about their points than
// the engine: each point has data of their kind.
#include <atomic>
#include <memory>

#include "AutoBase/Objects.h"
#include "AutoBase/PointPlaces.h"

class QORAutoDraftPolyPointData;
class QORAutoFilletPolyPointData;

/// Something that a coupling hangs on a point while it runs.
class QORExport QORAutoBaseDynamicData {
 public:
  virtual ~QORAutoBaseDynamicData() = default;
  virtual class QORAutoBaseCouplingDynamicData* GetCouplingData() { return nullptr; }
};

class QORExport QORAutoBasePolyPointData {
 public:
  QORAutoBasePolyPointData() = default;
  virtual ~QORAutoBasePolyPointData();
  QORAutoBasePolyPointData(const QORAutoBasePolyPointData&) = delete;

  /// Takes the places of the node over.
  virtual void Init(QORAutoBaseFrontierNode* ioNode, QORAutoBasePolyLine* iPolyLine);
  virtual QORAutoFilletPolyPointData* GetFilletData() { return nullptr; }
  virtual QORAutoDraftPolyPointData* GetDraftData() { return nullptr; }
  virtual int GetScanType() = 0;
  virtual QORAutoBasePolyPoint* CreateMiddlePoint(QORAutoBasePolyPoint*, QORTopOracle*) { return nullptr; }

  // What the engine reads of points of fillets …
  virtual bool GetFilletVertexFlag() const { return false; }  // it lies apart: its stretch is smoothed by itself
  virtual int GetFilletSegmentationIndex() const { return 0; }
  // … and of drafts.
  virtual int GetDraftVertexKind() const { return 0; }

  const QORMathPoint& GetMathPoint() const { return _position; }
  const QORMathVector& GetDirection() const { return _direction; }
  QORAutoBaseUVWContextSet* GetContextSet() const { return _contexts.get(); }
  QORAutoBasePolyLine* GetPolyLine() const { return QORVUXCheck(_polyLine); }

 protected:
  void Set(const QORMathPoint& iPosition, const QORMathVector& iDirection, QORAutoBaseUVWContextSet* iContexts,
           QORAutoBasePolyLine* iPolyLine);  // for points that come from no node

 private:
  friend class QORAutoBasePolyPoint;
  QORMathPoint _position;
  QORMathVector _direction;
  std::unique_ptr<QORAutoBaseUVWContextSet> _contexts;
  int _index = 0;
  QORAutoBasePolyLine* _polyLine = nullptr;
  QORListPtrQORAutoBasePolyPointCouple _couples;
  std::unique_ptr<QORAutoBaseDynamicData> _attached;
};

/// A point that others hold on to; its data may go while it stays.
class QORExport QORAutoBasePolyPoint {
 public:
  QORAutoBasePolyPoint() : _number(++_last) {}
  ~QORAutoBasePolyPoint() = default;
  QORAutoBasePolyPoint(const QORAutoBasePolyPoint&) = delete;
  unsigned GetNumber() const { return _number; }  // never given twice in a process

  void CreateData(QORAutoBaseFrontierNode* ioNode, QORAutoBasePolyLine* iPolyLine);  // of the kind of the node
  void SetData(QORAutoBasePolyPointData* iData) { _data.reset(QORVUXCheck(iData)); }
  void DeleteData() { _data.reset(); }
  bool HasData() const { return bool(_data); }
  QORAutoBasePolyPointData& GetData() const { return *QORVUXCheck(_data.get()); }

  // Its place.
  const QORMathPoint& GetMathPoint() const { return GetData()._position; }
  const QORMathVector& GetDirection() const { return GetData()._direction; }
  QORAutoBaseUVWContextSet* GetContextSet() const { return GetData()._contexts.get(); }
  void GetTangent(QORMathVector& oTangent) const;  // unit, along the polyline

  // On its polyline.
  void SetIndex(int iIndex) { GetData()._index = iIndex; }
  int GetIndex() const;
  QORAutoBasePolyLine* GetPolyLine() const { return GetData().GetPolyLine(); }
  QORAutoBasePolyLineSupport* GetSupport() const;
  QORAutoBasePolyPoint* GetNeighbour(int iSide) const;  // null beyond an open end
  int GetScanType() const { return GetData().GetScanType(); }
  QORAutoBasePolyPoint* CreateMiddlePoint(QORAutoBasePolyPoint* iPrevious, QORTopOracle* iOracle) const {
    return GetData().CreateMiddlePoint(iPrevious, iOracle);
  }

  // Its couples, not its own.
  void AddCouple(QORAutoBasePolyPointCouple* iCouple);
  void RemoveCouple(QORAutoBasePolyPointCouple* iCouple);
  int GetNumberOfCouples() const { return GetData()._couples.Size(); }
  bool HasCoupleOfType(int iType) const;
  void GetCouples(int iType, QORListPtrQORAutoBasePolyPointCouple& oOfType,
                  QORListPtrQORAutoBasePolyPointCouple& oOthers) const;
  const QORListPtrQORAutoBasePolyPointCouple& GetAllCouples() const { return GetData()._couples; }
  void GetFacingSegmentations(QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations) const;  // uncut ones

  void SetAttachedObject(QORAutoBaseDynamicData* iObject);  // taken over
  QORAutoBaseCouplingDynamicData* GetId() const;            // what a coupling knows of it, or null

  // By kind.
  bool IsDraftPoint() const { return GetData().GetDraftData() != nullptr; }
  bool GetFilletVertexFlag() const { return GetData().GetFilletVertexFlag(); }
  int GetFilletSegmentationIndex() const { return GetData().GetFilletSegmentationIndex(); }
  int GetDraftVertexKind() const { return GetData().GetDraftVertexKind(); }

 private:
  static std::atomic<unsigned> _last;
  const unsigned _number;
  std::unique_ptr<QORAutoBasePolyPointData> _data;
};

/// How good something is: the least grade is the best.
class QORExport QORAutoBaseGrade : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORAutoBaseGrade);

 public:
  void Set(void* iObject, double iGrade) { _object = iObject, _grade = iGrade; }
  void* GetObject() const { return _object; }
  double GetGrade() const { return _grade; }

 private:
  void* _object = nullptr;
  double _grade = 0;
};

/// Two points that face each other, each in the stretch in which it was coupled. Sides are 1 and 2.
class QORExport QORAutoBasePolyPointCouple : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyPointCouple);

 public:
  QORAutoBasePolyPointCouple(QORTopOracle* iOracle, int iType) : QOROracleObject(iOracle), _type(iType) {}
  ~QORAutoBasePolyPointCouple() override;  // leaves both points

  /// The points learn of it by AddCouple. Points of a fillet on one support raise an internal error, before sharp edges
  /// within smooth skins were allowed.
  void SetPolyPoint(int iSide, QORAutoBasePolyPoint* iPoint, QORAutoBasePolyLineSegmentation* iSegmentation);
  QORAutoBasePolyPoint* GetPolyPoint(int iSide) const { return QORVUXCheck(Side(iSide).point); }
  void GetPolyPoints(QORAutoBasePolyPoint*& oFirst, QORAutoBasePolyPoint*& oSecond) const {
    oFirst = GetPolyPoint(1), oSecond = GetPolyPoint(2);
  }
  QORAutoBasePolyPoint* GetOtherPolyPoint(const QORAutoBasePolyPoint* iPoint) const;
  int GetSide(const QORAutoBasePolyPoint* iPoint) const;  // 0 when it is none of them
  QORAutoBasePolyLineSegmentation* GetSegmentationOnSide(int iSide) const { return QORVUXCheck(Side(iSide).stretch); }
  QORAutoBasePolyLineSegmentation* GetSegmentation(int iSide) const;  // the one that it was cut from

  int GetType() const { return _type; }
  bool IsOfType(int iType) const { return _type == iType; }
  int GetOrientation() const { return _orientation == 1 || _orientation == -1 ? _orientation : 0; }
  void SetOrientation(int iOrientation) { _orientation = iOrientation; }
  double GetFirstRadius() const { return _firstRadius; }
  void SetFirstRadius(double iRadius) { _firstRadius = iRadius; }
  double GetSecondRadius() const { return _secondRadius; }
  void SetSecondRadius(double iRadius) { _secondRadius = iRadius; }
  void SetData(QORVUXVirtual* iData) { _data.reset(iData); }  // taken over
  QORVUXVirtual* GetData() const { return _data.get(); }

  bool HasSharpTurn() const;  // of one of the polylines, there

 private:
  struct End {
    QORAutoBasePolyPoint* point = nullptr;
    QORAutoBasePolyLineSegmentation* stretch = nullptr;
  };
  const End& Side(int iSide) const;

  int _type;
  End _ends[2];
  std::unique_ptr<QORVUXVirtual> _data;
  int _orientation = 0;
  double _firstRadius = 0, _secondRadius = 0;
};
