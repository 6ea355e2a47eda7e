#pragma once
#include "QORhvoSubBodyOffset.h"

class QORHybAssemble;

/// Constant areas that touch each other: they are offset together, each with its value. The first of them has the
/// result.
class QORhvoConnectedConstantSubBodies : public QORhvoAlgoElt {
 public:
  explicit QORhvoConnectedConstantSubBodies(QORhvoHybridVariableOffsetContext* iContext);
  ~QORhvoConnectedConstantSubBodies() override;
  void AddSubBody(QORhvoSubBodyOffset* iArea);
  /// Different values along edges that are smooth, or nearly so, or become so at one end.
  void CheckInput(QORListPtrQORVUXDiagnosis& ioDiagnoses);
  void Invalidate() { _Prepared = false; }  // faces are to be removed
  void RunOffsetForSubBody(const QORhvoSubBodyOffset* iArea);

  QORBody* GetResult(const QORhvoSubBodyOffset* iArea) const { return IsFirst(iArea) ? _Result : nullptr; }
  QORVUXJournalList* GetOffsetJournal(const QORhvoSubBodyOffset* iArea) const {
    return IsFirst(iArea) ? _OffsetJournal.get() : nullptr;
  }
  QORError* GetOffsetError() const { return _OffsetError.get(); }  // of all
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  QORhvoHybridVariableOffsetContext& Main() const { return *GetContext()->GetAsHybridVariableOffsetContext(); }
  bool IsFirst(const QORhvoSubBodyOffset* iArea) const { return _SubBodyOffsetList[1] == iArea; }
  void AssembleBodiesToOffset();
  void ComputeFacesToOffsetBySubBody();
  void CheckSmoothContacts(QORListPtrQORVUXDiagnosis& ioDiagnoses) const;
  void RunOffset();
  void MapTrickyFacesToSubBodies(const QORListPtrQORFace& iTricky);  // none: all are
  const double* GetValue(QORFace* iFace) const;                      // null when it belongs to no area
  bool HaveSameOffsetValue(QORFace* iOne, QORFace* iOther) const;

  ListPOfQORhvoSubBodyOffsets _SubBodyOffsetList;
  struct Valued {
    QORFace* face;  // of the assembled body
    const QORhvoSubBodyOffset* area;
  };
  std::vector<Valued> _faces;
  QORBody *_AssembleBodyToOffset = nullptr, *_Result = nullptr;
  std::unique_ptr<QORVUXJournalList> _OffsetJournal;
  std::unique_ptr<QORError> _OffsetError;
  bool _Prepared = false;
};
