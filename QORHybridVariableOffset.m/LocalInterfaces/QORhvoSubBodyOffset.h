#pragma once
#include <memory>

#include "Operators/VarOffset.h"
#include "QORhvoContext.h"
#include "Topology/Journal.h"

class QORThickPlus;
class QORhvoConnectedConstantSubBodies;

/// A wire of an area along which the offset changes, or has one value.
struct QORhvoWireLines {
  QORBody* body;
  double start, end;
  QORListValQORMathLine lines;  // where they cross the wire it has these values
  QORRawColldouble values;
};

/// An area on its way from the input to its offset. It may be divided: then its children stand for it.
class QORhvoSubBodyOffset : public QORhvoAlgoElt {
 public:
  enum Kind {
    Variable = 1,
    Constant = 2,
    SplitIntoChildren = 3,
    SplitAlongContact = 4  // the part that goes on smoothly in a variable area, and the rest
  };

  /// The orientation is 1 when the area looks like the base surface, -1 when it looks the other way. Without a value it
  /// is variable.
  QORhvoSubBodyOffset(QORhvoHybridVariableOffsetContext* iContext, QORBody* iBody, short iOrientation,
                      const double* iValue);
  ~QORhvoSubBodyOffset() override;

  // Inputs.
  void AppendFacesToRemove(const QORListPtrQORFace& iFaces);  // with children: each to the one that holds it
  void AddConstantWires(const std::vector<QORhvoWireLines>& iWires);
  void AddVariableWires(const std::vector<QORhvoWireLines>& iWires);

  // Questions.
  bool IsToOffset() const { return _OffsetKind <= Constant; }
  QORBody* GetResult() const;
  QORVUXJournalList* GetOffsetJournal() const;
  void TransferChildJournal(QORVUXJournalList* ioJournal) const {
    if (_ChildJournal) _ChildJournal->Duplicate(ioJournal);
  }
  void GetTrickyFaces(QORListPtrQORFace& oFaces, bool iAddUp = false) const;  // on which the last offset failed, or all
  QORError* GetOffsetError() const;                                           // or null; stays this element's
  void GetFacesToOffset(QORListPtrQORFace& oFaces) const;                     // as they were prepared
  bool IsCleanedBodyEmpty() const;                                            // all faces were removed
  void CountInitialFaces();
  void UpdateProgress();

  // Steps.
  void CheckMediumCurves(QORListPtrQORVUXDiagnosis& ioDiagnoses);
  void CreateChildren(QORBody* iJoinBoundary, QORBody* iConstantBoundary);
  void SplitAlongSmoothContact(const QORListPtrQORFace& iFaces);
  void ExtrapolateBody(QORBody* iZoneBody, QORVUXJournalList* iZoneJournal);
  void PrepareBeforeOffset();
  void ForgetPreparation();
  void SetUpVariableOffset(QORTopVarOffsetBridge& ioOffset) const;  // with its wires
  void WarnOfHighVariation() const;                                 // where values change faster than the area is long
  void RunOffset();
  /// Faces of the bodies that were worked on become faces of the area.
  void UpdateTrickyFaces(const QORListPtrQORFace& iFaces);
  void SetAllFacesTricky();
  void KeepError(QORError* iError, const QORListPtrQORFace& iFaces);  // taken over; no faces: all
  bool KeepCrossing(const QORListPtrQORFace& iFaces);                 // of all areas; false: none is here
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

  struct {
    short orientation;
    bool isConstant;
    QORListPtrQORFace facesToRemove;
  } _Given;  // by the caller, for records; a run changes what follows
  Kind _OffsetKind;
  double _ConstantOffsetValueVsSubBody;
  short _OriVsBase;
  bool _ComesFromInputData = false, _SplitIntoResults = false, _SmoothContactWithVariableSubBody = false;
  bool _Prepared = false;
  QORhvoSmoothZone* _SmoothZone = nullptr;
  QORhvoSubBodyOffset* _FatherSubBodyOffset = nullptr;
  ListPOfQORhvoSubBodyOffsets _ChildrenList;
  QORhvoConnectedConstantSubBodies* _ConnectedConstantSubBodies = nullptr;  // which offsets it with others
  QORBody* const _BodyToOffset;
  QORBody* _ExtrapolatedBodyToOffset = nullptr;          // where its zone had to grow
  QORBody* _CleanedBodyToOffset = nullptr;               // without the faces to remove
  QORBody* _CleanedRightOrientedBodyToOffset = nullptr;  // and turned like the base surface
  QORListPtrQORFace _FacesToRemove;

 private:
  QORhvoHybridVariableOffsetContext& Main() const { return *GetContext()->GetAsHybridVariableOffsetContext(); }
  void DispatchFacesToRemoveToChildren(const QORListPtrQORFace& iFaces);
  void AddLineOnSameVariableWire(const QORhvoWireLines& iWire, const QORMathLine& iLine, double iValue);
  static void AddLineOnVariableWire(QORhvoWireLines& ioWire, const QORMathLine& iLine, double iValue);
  bool RunsAlong(QORBody* iWire, QORBody* iOther) const;
  void CheckMediumCurvesTogether(QORListPtrQORVUXDiagnosis& ioDiagnoses) const;
  void CheckMediumCurvesWithConstantWires(QORListPtrQORVUXDiagnosis& ioDiagnoses) const;
  void CheckMediumCurvesWithVariableWires(QORListPtrQORVUXDiagnosis& ioDiagnoses);
  void AddWireError(const QORhvoWireLines& iFirst, const QORhvoWireLines& iSecond, const char* iKey,
                    QORListPtrQORVUXDiagnosis& ioDiagnoses) const;
  void GetTrickyFacesFromChildren(QORListPtrQORFace& oFaces, bool iAddUp) const;
  QORError* GetOffsetErrorFromChildren() const;
  void OrientCleanedBody();
  QORhvoSubBodyOffset* AddChild(QORBody* iBody);
  void SplitIntoResults(QORBody* iJoinBoundary, QORBody* iConstantBoundary);
  void RunConstantOffset();
  void RunVariableOffset();
  void CheckVariableResult(QORListPtrQORFace& oTwisted);

  QORBody* _Result = nullptr;
  std::unique_ptr<QORVUXJournalList> _ChildJournal, _OffsetJournal;
  std::unique_ptr<QORError> _OffsetError;
  QORListPtrQORFace _TrickyFaces, _AddUpTrickyFaces;
  std::vector<QORhvoWireLines> _ConstantWires, _VariableWires, _MediumCurves;
  bool _OffsetDone = false;
  int _facesCounted = 0;
};
