#pragma once
class QORhvoConstraintsComputerContext;

/// Bodies with names and colours for those who debug: what the constraints computer has found.
class QORhvoVisualDebug {
 public:
  explicit QORhvoVisualDebug(const QORhvoConstraintsComputerContext& iContext) : _context(iContext) {}
  void ShowBorderWires() const;  // of the inputs; variable ones are green, constant ones blue
  void ShowLinkBodies() const;   // contacts that the join has made, and those that wires and points have
  void ShowFinalWires() const;   // with their values at both ends

 private:
  const QORhvoConstraintsComputerContext& _context;
};
