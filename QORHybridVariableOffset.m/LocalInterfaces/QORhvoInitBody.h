#pragma once
#include "Maths/LinePlaneFrame.h"
#include "QORhvoConstraint.h"

class QORhvoBorderWire;

/// An input of the constraints computer. With a value it is constant, without one variable.
class QORhvoInitBody : public QORhvoConstraint {
 public:
  QORBody* GetBody() const { return _InitBody; }
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 protected:
  QORhvoInitBody(QORhvoContext* iContext, int iChain, QORBody* iBody, const double* iValue)
      : QORhvoConstraint(iContext, iContext->GetChainMaster(iChain), iValue), _InitBody(QORhvoNeeded(iBody)) {}

 private:
  QORBody* _InitBody;
};

/// The final wires that rule an area, with their values at both ends.
struct QORhvoInitShellBodyWires {
  struct Wire {
    QORBody* body;
    double start, end;
  };
  std::vector<Wire> constant, variable;
};

/// An area. It knows its borders, its neighbours and, in the end, the wires that rule it.
class QORhvoInitShellBody : public QORhvoInitBody {
 public:
  QORhvoInitShellBody(QORhvoContext* iContext, QORBody* iBody, const double* iValue, short iOrientation);
  void CreateBorderWires();
  void CreateLinkEdgeSubSets();
  void CheckConstantConstraint(bool iTells);  // a shell without any wire is told

  void AddNeighbour(QORhvoInitBody* iBody, int iSharpness);  // of the contact; a QORhvoSharpness
  bool IsNeighbour(const QORhvoInitBody* iBody, bool iSmoothOnly) const;
  bool HasVariableNeighbour() const { return _NbVariableNeighbour > 0; }

  QORhvoInitShellBodyWires wires;
  const ListPOfQORhvoInitShelles& GetInitShells() const { return _InitShellList; }
  short GetOrientation() const { return _Orientation; }  // against the base surface; 0 = not told
  int smoothZoneNumber = 0;
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  short _Orientation;
  ListPOfQORhvoInitShelles _InitShellList;
  ListPOfQORhvoInitShellBodies _NeighbourInitBodyList;
  std::vector<bool> _SmoothContactMarks;  // of the neighbours: all contacts with it are smooth
  int _NbVariableNeighbour = 0;
};

/// One shell of an area.
class QORhvoInitShell : public QORhvoAlgoElt {
 public:
  QORhvoInitShell(QORhvoContext* iContext, QORShell* iShell, QORhvoInitShellBody* iBody);
  void CreateBorderWires();
  const ListPOfQORhvoBorderWires& GetBorderWires() const { return _BorderWireList; }
  QORShell* GetShell() const { return _InitShell; }
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  QORShell* _InitShell;
  QORhvoInitShellBody* _InitShellBody;
  ListPOfQORhvoBorderWires _BorderWireList;
};

/// A wire with a value, or one along which the value is to be found.
class QORhvoInitWireBody : public QORhvoInitBody {
 public:
  QORhvoInitWireBody(QORhvoContext* iContext, QORBody* iBody, const double* iValue)
      : QORhvoInitBody(iContext, QORhvoConstraintsComputerContext::ItWireB, iBody, iValue) {}
  ~QORhvoInitWireBody() override { GetContext()->RemoveObject(_LayDownBody); }
  void CreateBorderWire();
  void LayDown(QORBody* iJoinedBody);  // finds the contacts along which it lies

 private:
  bool FindEndLinkVertices(QOREdge* iEdge, QORBody* iJoinedBody, QORhvoLinkEdge* iLink, QORhvoLinkVertex* oEnds[2]);
  void LayDownEdge(QOREdge* iEdge, QOREdge* iSupport, QORhvoLinkEdge* iLink, QORBody* iJoinedBody);
  QORBody* _LayDownBody = nullptr;  // when it is not the input itself
};

/// Where a vertex split a final wire: the line through it, across the wire and tangent to the areas.
struct QORhvoInitVertexLine {
  QORhvoFinalWire* wire;
  QORMathLine line;
};

/// A point with a value.
class QORhvoInitVertexBody : public QORhvoInitBody {
 public:
  enum Usage { Unused, EndsWire, SplitsWire };

  QORhvoInitVertexBody(QORhvoContext* iContext, QORBody* iBody, double iValue)
      : QORhvoInitBody(iContext, QORhvoConstraintsComputerContext::ItVrtxB, iBody, &iValue) {}
  ~QORhvoInitVertexBody() override { GetContext()->RemoveObject(_LayDownBody); }
  void CreateBorderWire();
  QORVertex* GetVertex() const;
  void LayDown(QORBody* iJoinedBody);

  void ComputeTangentLine(QORhvoFinalWire* iWire, QORBody* const iPieces[2]);
  const std::vector<QORhvoInitVertexLine>& GetTangentLines() const { return _lines; }

  Usage usage = Unused;
  bool meetsOtherConstraint = false;   // found when it was laid down
  QORVertex* layDownVertex = nullptr;  // of the joined body

 private:
  void SnapToEnd(QOREdge* iEdge);
  void CompareWithEdge(QORhvoLinkEdge* iLink, QORVertex* iPlace);
  void MergeIntoVertex(QORhvoLinkVertex* iLink, QORVertex* iPlace);
  void CompareWithOthers();
  QORMathVector GetNormal(const QORhvoFinalWire* iWire) const;

  QORBody* _LayDownBody = nullptr;
  QORhvoBorderWire* _BorderWire = nullptr;
  std::vector<QORhvoInitVertexLine> _lines;
};
