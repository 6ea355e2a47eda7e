#pragma once
// The variable offset: the place to begin reading.
//
// The caller names areas of a skin. Some move by one value each; in the others the value changes from place to place:
// wires, points and the areas beside them tell it at their borders. The result is one skin, or with SetThickSurfaceMode
// the solid between both.
//
// The steps of a run, in their order, with the files that do their work (Run in QORHybridVariableOffsetImp.cpp). First
// which value holds where:
//
//   QORhvoCheckInputAreas             Areas/QORhvoInputChecks.cpp    areas lie on the base surface, not on each other
//   CreateSubBodyOffsetChildren       Areas/QORhvoSubBodyOffset.cpp  areas in several pieces are divided; those with
//                                                                    holes, too, when asked for (QORhvoAreaSplitter)
//   DetectMediumCurves                Areas/QORhvoInput.cpp          wires that run inside a variable area
//   ComputeConstraints                see below                      the wires that rule each variable area
//   CreateSmoothZones                 Areas/QORhvoSmoothZone.cpp     areas that go on smoothly in each other: zones
//   CreateConnectedConstantSubBodies  Areas/QORhvoSmoothZone.cpp     constant areas that touch are offset together
//
// Then the move:
//
//   QORhvoJointOffset::Run            Areas/QORhvoJointOffset.cpp    all areas at once
//   OffsetOneByOne                    when no variable area lies beside others, or only constant ones are at fault:
//     PrepareOffset                   Areas/QORhvoSmoothZone.cpp     zones grow where they meet others at a sharp edge
//     RunOffset                       Areas/QORhvoSubBodyOffset.cpp  each area, or group of constant ones, for itself
//     RunJoin, RunSplit               Areas/QORhvoSmoothZone.cpp     areas join to zones, and these cut each other
//   FinishResult                      QORhvoMakeThickSurface.cpp, QORhvoHealResult.cpp, QORhvoCheckCracks.cpp
//
// Faces at which an offset fails are named by the error; with partial results they are taken out, and it is tried again
// (TakeFailedFaces).
//
// Which values rule a variable area is found by an operator of its own, the constraints computer in the room
// Constraints (RunSteps in QORhvoConstraintsComputerImp.cpp). It joins all areas. Each edge of their borders becomes a
// link there (QORhvoBorderWire.cpp), which hears what all inputs say that meet at it (QORhvoLinkCell.cpp); wires and
// points are laid down on the links (QORhvoLayDown.cpp). Links that say the same become one wire with a value at both
// ends (QORhvoLinkEdgeSubSet.cpp). Areas/QORhvoConstraintsComputerIntermediary.cpp asks it, and hands the wires to
// their areas.
//
// Where to change
//   what holds where inputs disagree     MergeConstraint in QORhvoConstraint.cpp, ComputeFinalConstraint in
//                                        QORhvoLinkCell.cpp
//   how values run on inside an area     Kernel/Operators/src/Offset/Variable/VarSkin.h
//   an option                            its field in QORhvoContext.h; its setter, and Describe for records, in
//                                        QORHybridVariableOffsetOpe.cpp
//   a problem that is told at a place    QORhvoAnomaly.h
//   what older version levels do         QORhvoPilot.cpp
//
// Rooms of src, from the bottom up; each uses only those before it:
//   Ground       what all elements of a run share, questions about cells, and the kernel's operators as used here
//   Constraints  the constraints computer
//   Areas        areas and zones, from the input to their offsets
// What begins and ends a run lies in src itself.
//
// What the terms mean stands in TERMS.md, under Variable offsets.
#include "QORhvoContext.h"
#include "Topology/Journal.h"

class QORRecordFields;
class QORhvoConstraintsComputerIntermediary;

/// The way of the whole run: which offset holds where, the offset of every area, and their join.
class QORHybridVariableOffsetImp {
 public:
  QORHybridVariableOffsetImp(QORTopOperator* iOwner, QORBody* iBaseSurface);
  ~QORHybridVariableOffsetImp();
  QORhvoHybridVariableOffsetContext& GetContext() { return _context; }

  void AppendSubBody(QORBody* iShell, short iOrientation, const QORListPtrQORFace& iFacesToRemove,
                     const double* iValue);
  void AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces);
  void AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd);
  void AppendWireBody(QORBody* iWire, const QORListValQORMathPoint& iPlaces, const QORRawColldouble& iValues);
  void AppendMediumWireBody(QORBody* iWire, double iValue);
  void SetLayDownTolerance(double iTolerance);
  void Describe(QORRecordFields& ioFields);

  void Run();
  QORBody* GetResult() const { return _result; }
  QORError* GetKeptError() const { return _keptError.get(); }
  void Dump(QORVUXOutput& ioOut) const;
  void DumpOutput(QORVUXOutput& ioOut) const;

 private:
  void ComputeConstraints();
  void DetectMediumCurves();
  void CheckMediumCurveIntersections();
  void ConnectedConstantSubBodiesCheckInput();
  void CreateSubBodyOffsetChildren();
  void OffsetOneByOne();
  void CreateSmoothZones(const QORhvoConstraintsComputerIntermediary& iOfAllAreas);
  void CreateOnlyOneSmoothZone(const QORhvoConstraintsComputerIntermediary& iOfAllAreas);
  void ComputeBoundaryBodies();
  QORBody* CreateBoundaryOfJoinedInputs(bool iOfConstant);
  void RunOnSubBodies();
  bool TakeFailedFaces();
  void RunJoin();
  void RunJoinWithAllSmoothZoneResults();
  void FinishResult();
  void AppendWarnings();

  QORhvoHybridVariableOffsetContext _context;
  std::unique_ptr<QORVUXJournalList> _journal;
  QORBody* _result = nullptr;
  QORBody* _boundaries[2] = {nullptr, nullptr};  // of all inputs, of the constant ones
  QORListPtrQORFace _removedFaces;               // on the way, because their offset failed
  QORListPtrQOREdge _edgesOfRemovedFaces;
  std::unique_ptr<QORTopOpInError> _keptError;
};
