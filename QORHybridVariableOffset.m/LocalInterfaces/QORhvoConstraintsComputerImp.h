#pragma once
#include "QORhvoInitBody.h"

class QORVUXJournalList;

/// What the constraints computer is given.
struct QORhvoConstraintsInput {
  struct Area {
    QORBody* body = nullptr;
    short orientation = 0;  // against the base surface; 0 = not told
    double value = 0;       // of a constant one
  };
  struct Valued {
    QORBody* body = nullptr;
    double value = 0;
  };
  struct Zone {
    QORBody* area = nullptr;
    short number = 0;
  };
  QORBody* baseSurface = nullptr;
  std::vector<Area> constantShells, variableShells;
  std::vector<Valued> constantWires, variableWires, constantVertices;
  std::vector<Zone> smoothZones;
  bool noFreeBorder = false;  // free borders of variable areas are variable wires
};

/// Joins all areas, lays wires and points on them, and finds which offset holds along every border. Inputs that
/// contradict each other become one error.
class QORExport QORhvoConstraintsComputerImp {
 public:
  QORhvoConstraintsComputerImp(QORTopOperator* iOwner, const QORhvoConstraintsInput& iInput);
  ~QORhvoConstraintsComputerImp();
  QORhvoConstraintsComputerContext& GetContext() { return *_context; }
  void Run();

  // What it has found. Areas are those of the input, by their body or by their rank from 0.
  bool AreInContact(QORBody* iShell1, QORBody* iShell2, bool iSmoothOnly) const;  // after AllContactRun
  void GetSmoothContactFaces(QORBody* iShell, QORListPtrQORFace& oFaces) const;   // after FindSmoothContactRun
  void GetConstantBorderFaces(QORListPtrQORFace& oFaces) const;  // of the joined body, beside variable ones
  struct SubSetConstraint {
    QORBody* wire;
    double extrapolation;
    int convexity, otherZone;
  };
  std::vector<SubSetConstraint> GetSubSetConstraints(int iZone) const;  // after FindSharpContactRun
  std::vector<bool> GetConstantShellsUsage() const;                     // whether each touches a variable one
  const std::vector<QORhvoInitShellBodyWires::Wire>& GetConstantWiresOfVariableShell(int iVariableShell) const;
  const std::vector<QORhvoInitShellBodyWires::Wire>& GetVariableWiresOfVariableShell(int iVariableShell) const;
  struct VertexConstraint {
    QORBody* wire;
    QORMathLine line;  // through the vertex, across the wire
    double value;
  };
  std::vector<VertexConstraint> GetVertexConstraintsOfVariableShell(int iVariableShell) const;
  QORBody* GetJoinedBody() const { return _JoinedBody; }

 private:
  template <class Element>
  std::vector<Element*> All(QORhvoConstraintsComputerContext::Chain iChain) const {
    return _context->GetChainMaster(iChain)->GetElements<Element>();
  }
  QORhvoInitShellBody* FindShell(const QORBody* iBody) const;
  QORhvoInitShellBody* GetVariableInitShellBody(int iRank) const;
  void RunSteps();
  void CreateInitElements();
  void PrepareInitElements();
  void AssembleInitBodies();
  void OrientJoinedBody();
  void ReadFreeBordersAsVariable();
  void ComputeLinkEdges();
  void LayDownInitWires();
  void LayDownInitVertices();
  void ComputeFinalConstraints();
  void GroupSharpContacts();
  void CheckVertices();
  void VisualDebug() const;
  void ThrowErrorFromAnomalies();
  void AppendWarningsFromAnomalies();

  const QORhvoConstraintsInput& _input;
  std::unique_ptr<QORhvoConstraintsComputerContext> _context;
  QORBody* _JoinedBody = nullptr;
  std::unique_ptr<QORVUXJournalList> _AssembleJournal;
};
