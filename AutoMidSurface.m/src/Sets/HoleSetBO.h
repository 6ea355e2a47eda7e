#pragma once
#include "Maths/PointVector.h"
#include "Sets/JunctionSetBO.h"

class QORAutoMidSurfaceHoleSetBOAlgoElt;

/// Where the border of a hole passes from one wall to the next, and the edge along which these are joined up to there.
struct QORAutoMidSurfaceHoleConnection {
  QORVertex* vertex;
  QOREdge* edge;
};

/// How a hole in the joined middle is closed: the walls round it go on from its border to one point.
struct QORAutoMidSurfaceHoleResolution {
  QORListPtrQOREdge _Border;
  std::vector<QORAutoMidSurfaceHoleConnection> _Connections;
  QORMathPoint _Center;
};

/// Holes beside each other as something that is built once the junctions round them are. Where three walls meet, their
/// middles mostly do so as well. They stop before the corner where this is thicker than any wall, as at a foot or a
/// ball on a housing.
class QORExport QORAutoMidSurfaceHoleSetBO : public QORAutoMidSurfaceMZDependantBO {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceHoleSetBO);

 public:
  /// Belongs to its element, which belongs to the context.
  QORAutoMidSurfaceHoleSetBO(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                             QORAutoMidSurfaceHoleSet* iSet);
  const char* GetClassName() const override { return "QORAutoMidSurfaceHoleSetBO"; }
  void CreateConstructor() override;
  QORAutoMidSurfaceHoleSet* GetHoleSet() const { return _holeSet; }
  int GetNumber() const;

  void AddExpectedJunctionSet(QORAutoMidSurfaceJunctionSetBO* iSet) { _listOfExpectedJunctionSets.AppendUnique(iSet); }
  const QORListPtrQORAutoMidSurfaceJunctionSetBO& GetListOfExpectedJunctionSets() const {
    return _listOfExpectedJunctionSets;
  }

  /// What is left open, one for each hole.
  std::vector<QORAutoMidSurfaceHoleResolution> _Resolutions;
  int _NbConnectionsToFill = 0, _NbConnectionsFilled = 0;  // walls that stop before a corner, and that go on now

 private:
  QORAutoMidSurfaceHoleSet* const _holeSet;
  QORAutoMidSurfaceHoleSetBOAlgoElt* const _algoElt;
  QORListPtrQORAutoMidSurfaceJunctionSetBO _listOfExpectedJunctionSets;
};

/// A hole set as an element of the run, which counts in its success rate.
class QORExport QORAutoMidSurfaceHoleSetBOAlgoElt : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceHoleSetBOAlgoElt);

 public:
  QORAutoMidSurfaceHoleSetBOAlgoElt(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceHoleSetBO* iSetBO)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, HoleSetBOChain), _holeSetBO(iSetBO) {}
  static QORAutoMidSurfaceHoleSetBOAlgoElt* FindFromHoleSet(QORkyvAutoMidSurfaceContext* iContext,
                                                            const QORAutoMidSurfaceHoleSet* iSet);  // or null
  const QORkyvAutoMidSurfaceAlgoElt* GetPurpose() const override { return _holeSetBO->GetHoleSet(); }
  double ComputeAbsoluteWeight() override { return _holeSetBO->GetHoleSet()->ComputeAbsoluteWeight(); }
  double ComputeSuccessRate(QORPersistentBody* iResult) override;  // 1 whole, 0.5 in part
  bool IsBuilt() override { return _holeSetBO->GetStatus() == QORAutoBaseBuildableObject::Built; }
  void Dump(QORVUXOutput& ioOut) const override;

  const std::unique_ptr<QORAutoMidSurfaceHoleSetBO> _holeSetBO;
};

/// Finds what is open round the corners of a hole set in the middle that the run has joined, and where the walls there
/// would meet.
class QORExport QORAutoMidSurfaceHoleSetBOConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceHoleSetBOConstructor);

 public:
  using Resolution = QORAutoMidSurfaceHoleResolution;
  explicit QORAutoMidSurfaceHoleSetBOConstructor(QORAutoMidSurfaceHoleSetBO* iSetBO)
      : QORAutoBaseConstructor(iSetBO->GetOracle()), _holeSetBO(iSetBO) {}
  const char* GetClassName() const override { return "QORAutoMidSurfaceHoleSetBOConstructor"; }
  void DeclareExpectations() override;
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 private:
  long ComputeHoleResolution();
  /// Borders of the middle that run over three walls or more, all of them round the holes.
  void ComputeConnections(QORPersistentBody* iMiddle, std::vector<Resolution>& ioFound) const;
  /// S_FALSE: the walls part from each other beyond this border, or no matter is there. It is the border of the part.
  long ComputeHoleCenter(Resolution& ioHole) const;

  QORAutoMidSurfaceHoleSetBO* const _holeSetBO;
};
