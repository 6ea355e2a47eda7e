#pragma once
#include <vector>

#include "AutoMidSurface/Junction.h"
#include "QORMidSurfaceJunctionInput.h"
#include "Zones/MinimalZone.h"

class QORAutoMidSurfaceJunctionSetBOAlgoElt;

/// The border over which a wall goes on at a junction, and how far.
struct QORAutoMidSurfaceEdgesToExtrapolate {
  QORListPtrQOREdge _Edges;  // none: the wall runs through
  double _Distance = -1;
};

/// The corners at which the sides of a wall end at a junction, and how far from them its middle does at most.
struct QORAutoMidSurfaceConnectionThickness {
  QORListPtrQOREdge _Edges;
  double _Thickness = 0;
};

/// How the middles of walls lie at a junction.
class QORExport QORAutoMidSurfaceJunctionUtil {
 public:
  static long GetConnectionThickness(const QORAutoMidSurfaceMicroJunction* iJunction, const QORAutoMidSurfaceArc* iWall,
                                     QORAutoMidSurfaceConnectionThickness& oCorners);
  /// Border edges of a wall's middle, all of whose faces are given, that run along the corners at which its sides end.
  /// S_FALSE: none, the wall runs through.
  static long ComputeFreeBorderEdges(const QORAutoMidSurfaceMicroJunction* iJunction, const QORAutoMidSurfaceArc* iWall,
                                     const QORListPtrQORFace& iMiddle, QORBody* iBody, QORListPtrQOREdge& oEdges);
};

/// What is built of the middles of some walls: how these are joined, or go on round a hole.
class QORExport QORAutoMidSurfaceMZDependantBO : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceMZDependantBO);

 public:
  using Zones = QORListPtrQORAutoMidSurfaceMinimalZone;
  QORAutoMidSurfaceMZDependantBO(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext);
  virtual void CreateConstructor() = 0;
  QORkyvAutoMidSurfaceContext* GetContext() const { return _context; }
  /// The middles that it needs.
  void AddExpectedMinimalZone(QORAutoMidSurfaceMinimalZone* iZone) { _listOfExpectedMinimalZones.AppendUnique(iZone); }
  const Zones& GetListOfExpectedMinimalZones() const { return _listOfExpectedMinimalZones; }

 private:
  QORkyvAutoMidSurfaceContext* const _context;
  Zones _listOfExpectedMinimalZones;
};

/// A junction set as something that is built once the middles of its walls are there. What it gives is how these are to
/// be joined; all sets are joined at once, or corners that several of them share would stay open.
class QORExport QORAutoMidSurfaceJunctionSetBO : public QORAutoMidSurfaceMZDependantBO {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceJunctionSetBO);

 public:
  /// Belongs to its element, which belongs to the context.
  QORAutoMidSurfaceJunctionSetBO(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext,
                                 QORAutoMidSurfaceJunctionSet* iSet);
  QORAutoMidSurfaceJunctionSet* GetJunctionSet() const { return _junctionSet; }
  int GetNumber() const;

  void AddJunctionInput(const QORMidSurfaceJunctionInput& iInput) { _inputs.push_back(iInput); }
  const std::vector<QORMidSurfaceJunctionInput>& GetJunctionInputs() const { return _inputs; }

 private:
  QORAutoMidSurfaceJunctionSet* const _junctionSet;
  QORAutoMidSurfaceJunctionSetBOAlgoElt* const _algoElt;
  std::vector<QORMidSurfaceJunctionInput> _inputs;
};

/// A set as an element of the run, which counts in its success rate.
class QORExport QORAutoMidSurfaceJunctionSetBOAlgoElt : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceJunctionSetBOAlgoElt);

 public:
  QORAutoMidSurfaceJunctionSetBOAlgoElt(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceJunctionSetBO* iSetBO)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, JunctionSetBOChain), _junctionSetBO(iSetBO) {}
  static QORAutoMidSurfaceJunctionSetBOAlgoElt* FindFromJunctionSet(QORkyvAutoMidSurfaceContext* iContext,
                                                                    const QORAutoMidSurfaceJunctionSet* iSet);
  const QORkyvAutoMidSurfaceAlgoElt* GetPurpose() const override { return _junctionSetBO->GetJunctionSet(); }
  double ComputeAbsoluteWeight() override { return _junctionSetBO->GetJunctionSet()->ComputeAbsoluteWeight(); }
  double ComputeSuccessRate(QORPersistentBody* iResult) override;  // 1 whole, 0.5 in part
  bool IsBuilt() override { return _junctionSetBO->GetJunctionSet()->IsBuilt(); }
  void Dump(QORVUXOutput& ioOut) const override;

  const std::unique_ptr<QORAutoMidSurfaceJunctionSetBO> _junctionSetBO;
};

/// Finds out how the walls of a set are to be joined. Each goes on over its border at a junction until it meets the
/// others there; one that runs through is what they come to. Kinds of junctions differ in what they override.
class QORExport QORAutoMidSurfaceJunctionSetBOConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceJunctionSetBOConstructor);

 public:
  using Junction = QORAutoMidSurfaceMicroJunction;
  using Arcs = QORListPtrQORAutoMidSurfaceArc;
  explicit QORAutoMidSurfaceJunctionSetBOConstructor(QORAutoMidSurfaceJunctionSetBO* iSetBO)
      : QORAutoBaseConstructor(iSetBO->GetOracle()), _junctionSetBO(iSetBO) {}
  void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                QORPersistentCellsJournal* ioJournal) override;

 protected:
  /// Tells the set how one of its junctions is to be joined. S_FALSE: there are no two middles to join.
  virtual long ComputeConnection(Junction* iJunction) { return Connect(iJunction, iJunction->GetListOfArcs(1)); }
  virtual int GetCheckpoint() const = 0;  // at which it may be interrupted
  /// The main walls make the junction; the others only come to them.
  long Connect(const Junction* iJunction, const Arcs& iMains, QORMSJSConnectionType iType = QORMSJSExtrapol);
  /// Corners that a hull or framework has taken in.
  long ConnectCorners(const QORListPtrQORAutoMidSurfaceMicroJunction& iCorners);

  QORAutoMidSurfaceJunctionSetBO* const _junctionSetBO;

 private:
  QORAutoMidSurfaceEdgesToExtrapolate ComputeDataForExtrapolation(const Junction* iJunction,
                                                                  const QORAutoMidSurfaceArc* iWall,
                                                                  const QORListPtrQORFace& iMiddle) const;
};

#define QORJunctionSetClasses(SetBO, Constructor, Base, Checkpoint, Content)     \
  class QORExport Constructor : public Base {                                    \
    QORVUXDeclareMetaClass(Constructor);                                         \
                                                                                 \
   public:                                                                       \
    using Base::Base;                                                            \
    const char* GetClassName() const override { return #Constructor; }           \
                                                                                 \
   protected:                                                                    \
    int GetCheckpoint() const override { return Checkpoint; }                    \
    Content                                                                      \
  };                                                                             \
  class QORExport SetBO : public QORAutoMidSurfaceJunctionSetBO {                \
    QORVUXDeclareMetaClass(SetBO);                                               \
                                                                                 \
   public:                                                                       \
    using QORAutoMidSurfaceJunctionSetBO::QORAutoMidSurfaceJunctionSetBO;        \
    const char* GetClassName() const override { return #SetBO; }                 \
    void CreateConstructor() override { SetConstructor(new Constructor(this)); } \
  }

/// Two walls, or three and more, go on to each other.
QORJunctionSetClasses(QORAutoMidSurfaceLJunctionSetBO, QORAutoMidSurfaceLJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441803, );
QORJunctionSetClasses(QORAutoMidSurfaceNBranchJunctionSetBO, QORAutoMidSurfaceNBranchJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441807, );
/// Walls stand on one that runs through.
QORJunctionSetClasses(QORAutoMidSurfaceTJunctionSetBO, QORAutoMidSurfaceTJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441804,
                      long ComputeConnection(Junction* iJunction) override;);
QORJunctionSetClasses(QORAutoMidSurfaceRibJunctionSetBO, QORAutoMidSurfaceRibJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441804,
                      long ComputeConnection(Junction* iJunction) override;);
QORJunctionSetClasses(QORAutoMidSurfaceNBranchBottomJunctionSetBO,
                      QORAutoMidSurfaceNBranchBottomJunctionSetBOConstructor, QORAutoMidSurfaceJunctionSetBOConstructor,
                      44441805, long ComputeConnection(Junction* iJunction) override;);
/// Between two walls lie faces of none, as at a step: a surface leads from one to the other.
QORJunctionSetClasses(QORAutoMidSurfaceFreeFormJunctionSetBO, QORAutoMidSurfaceFreeFormJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441806,
                      long ComputeConnection(Junction* iJunction) override;);
/// The corners of a hull, or of a framework.
QORJunctionSetClasses(QORAutoMidSurfaceHullJunctionSetBO, QORAutoMidSurfaceHullJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441804,
                      long ComputeConnection(Junction* iJunction) override;);
QORJunctionSetClasses(QORAutoMidSurfaceStructureJunctionSetBO, QORAutoMidSurfaceStructureJunctionSetBOConstructor,
                      QORAutoMidSurfaceJunctionSetBOConstructor, 44441804,
                      long ComputeConnection(Junction* iJunction) override;);
/// Those of the level "NPattern" 0, which knows no junctions of five walls.
QORJunctionSetClasses(QORAutoMidSurfaceYJunctionSetBO, QORAutoMidSurfaceYJunctionSetBOConstructor,
                      QORAutoMidSurfaceNBranchJunctionSetBOConstructor, 44441808, );
QORJunctionSetClasses(QORAutoMidSurfaceXJunctionSetBO, QORAutoMidSurfaceXJunctionSetBOConstructor,
                      QORAutoMidSurfaceNBranchJunctionSetBOConstructor, 44441807, );
QORJunctionSetClasses(QORAutoMidSurfaceKJunctionSetBO, QORAutoMidSurfaceKJunctionSetBOConstructor,
                      QORAutoMidSurfaceNBranchBottomJunctionSetBOConstructor, 44441805, );
#undef QORJunctionSetClasses
