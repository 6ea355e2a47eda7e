#pragma once
#include "QORhvoConstraintsComputerOpe.h"
#include "QORhvoSubBodyOffset.h"

/// Asks the constraints computer about the areas, wires and points of the run, and gives its answers to the areas and
/// zones.
class QORhvoConstraintsComputerIntermediary : public QORhvoAlgoElt {
 public:
  explicit QORhvoConstraintsComputerIntermediary(QORhvoHybridVariableOffsetContext* iContext, QORBody* iBaseSurface);
  ~QORhvoConstraintsComputerIntermediary() override;

  /// The wires and values that rule the variable areas: of all, or of those of a zone that has grown.
  void ComputeConstraints(const QORhvoSmoothZone* iZone = nullptr);
  void CheckConstantsUsed() const;  // after it: constant areas must touch variable ones
  void ComputeSmoothContacts();     // divides constant areas where only a part goes on smoothly in variable ones
  void ComputeSharpContacts();      // tells the zones how far they have to grow
  void ComputeAllContacts(const std::vector<QORhvoSubBodyOffset*>& iAreas);
  bool AreInContact(const QORhvoSubBodyOffset* iFirst, const QORhvoSubBodyOffset* iSecond, bool iSmoothOnly) const;

  QORBody* GetJoinedBody() const { return _JoinedBody; }
  const QORListPtrQORFace& GetConstantBorderFaces() const { return _ConstantBorderFaces; }

 private:
  QORhvoHybridVariableOffsetContext& Main() const { return *GetContext()->GetAsHybridVariableOffsetContext(); }
  void GatherSubBodies(const std::vector<QORhvoSubBodyOffset*>& iAreas, bool iGrown = false);
  void GatherInputs();  // all areas, wires and points
  void GatherEndValues(const QORhvoInputWire& iWire);
  void CreateComputer();
  void RunComputer();
  void DistributeWiresToSubBodies();
  void DistributeSubSetConstraints();
  const QORhvoConstraintsComputerImp& Answers() const { return QORhvoNeeded(_Computer.get())->GetAnswers(); }

  QORBody* _BaseSurface;
  QORhvoConstraintsInput _Input;
  std::vector<QORhvoSubBodyOffset*> _ConstantAreas, _VariableAreas;  // in the order of the input
  std::unique_ptr<QORhvoConstraintsComputerOpe> _Computer;
  std::vector<bool> _ConstantUsage;  // of the constant areas; empty when nobody asks
  QORBody* _JoinedBody = nullptr;
  QORListPtrQORFace _ConstantBorderFaces;
};
