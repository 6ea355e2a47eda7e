#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The frame of every kernel operator that works with OCCT. An operator declares what it is given and fills in Compute,
// where it sees shapes only. The frame shelters the inputs, turns failures and crashes into errors, makes the result
// body and completes the journal. A whole operator:
//
//   class QORHollowOperator : public QORShapeOperator {
//    public:
//     QORHollowOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, double iThickness)
//         : QORShapeOperator(iFactory, iData), _solid(iSolid), _thickness(iThickness) {
//       AddInputBody(iSolid, QORTopMainInput);
//     }
//     void OpenFace(QORFace* iFace) {
//       _open.push_back(iFace);
//       AddInputObject(iFace, QORTopOtherInput);
//     }
//
//    protected:
//     QORShapeOutcome Compute(QORShapeRun& ioRun) override {
//       auto hollow = std::make_shared<BRepOffsetAPI_MakeThickSolid>();
//       TopTools_ListOfShape open;
//       for (QORFace* face : _open) open.Append(ioRun.GetShape(face));
//       hollow->MakeThickSolidByJoin(ioRun.GetShape(_solid), open, _thickness, 1e-4, BRepOffset_Skin, false, false,
//                                    GeomAbs_Intersection, false, ioRun.GetProgress());
//       if (!hollow->IsDone()) return {{}, {}, {{ioRun.GetShapes(_open), "These faces cannot be opened"}}};
//       return {hollow->Shape(), QORHistoryOf(hollow, QORShapeHistory::Moves, 4 * _thickness), {}};
//     }
//
//    private:
//     QORBody* _solid;
//     std::vector<QORFace*> _open;
//     double _thickness;
//   };
#include <Geom2d_Curve.hxx>
#include <Geom_Surface.hxx>
#include <Message_ProgressRange.hxx>
#include <TopoDS_Edge.hxx>
#include <functional>
#include <memory>

#include "Topology/OcctBridge.h"
#include "Topology/Operator.h"
#include "Topology/ShapeHistory.h"

/// One run of an algorithm on the declared inputs of an operator. Operators with one result use it through
/// QORShapeOperator; those with several hand each outcome to Deliver themselves.
class QORExport QORShapeRun {
 public:
  enum Inputs {
    Sheltered,  // the algorithm works on copies; cells that it left alone come back as the original ones
    Bare        // for algorithms known never to touch their input: the copies are spared
  };

  explicit QORShapeRun(QORTopOperator& iOperator, Inputs iInputs = Sheltered);
  ~QORShapeRun();

  /// Shape of an input body, or of one of its domains or cells, as the algorithm may use it.
  TopoDS_Shape GetShape(QORGeometry* iCellDomainOrBody);
  template <class List>
  QORShapes GetShapes(const List& iObjects) {
    QORShapes shapes;
    for (auto* object : iObjects) shapes.push_back(GetShape(object));
    return shapes;
  }
  /// The same shape as it is, for parts of an algorithm that only read it.
  static TopoDS_Shape GetOwnShape(QORGeometry* iCellDomainOrBody);
  /// The input cell whose shape this is, or null.
  QORCell* GetCell(const TopoDS_Shape& iShape) const;

  /// For the algorithms of OCCT that take one; they end early when the caller interrupts.
  Message_ProgressRange GetProgress();
  /// Ends the run by the interruption error when the caller has asked for it. Call it at least once for each face.
  void Poll();

  /// Runs the algorithm so that failures, crashes and exhausted memory inside OCCT become QORErrors. It is called again
  /// after a crash or a failed allocation, so it asks for its shapes itself.
  QORShapeOutcome Compute(const std::function<QORShapeOutcome()>& iAlgorithm);

  /// The result as a body, its journal complete, its faults as located warnings of the operator. Without a shape: null
  /// when there are no faults either, else the faults are raised as QORTopOpInError. After an error the factory is as
  /// it was.
  QORBody* Deliver(const QORShapeOutcome& iOutcome, QORVUXJournalList* ioJournal);

 private:
  QORBody* MakeBody(const QORShapeOutcome& iOutcome, QORVUXJournalList* ioJournal);

  struct Work;
  std::unique_ptr<Work> _work;
};

/// Lays an edge on the surface of a new face by a curve with the same parameters. The edge may belong to a cell: this
/// is the one edit that others may see, and readers on other threads meet its curves with the new one or without it.
QORExport void QORAddPCurve(const TopoDS_Edge& iEdge, const Handle(Geom2d_Curve) & iCurve,
                            const Handle(Geom_Surface) & iSurface);

/// An operator with one result body: fill in Compute.
class QORExport QORShapeOperator : public QORTopOperator {
 public:
  QORShapeOperator(QORGeoFactory* iFactory, const QORTopData& iData, int iFreeze = QORBodyFreezeOn,
                   QORExtTopOperator* iExtension = 0);
  int RunOperator() override;

 protected:
  virtual QORShapeOutcome Compute(QORShapeRun& ioRun) = 0;
  /// For what belongs on the result beyond its shape: attributes, numbers on journal items.
  virtual void Complete(QORBody* iResult, QORVUXJournalList* ioJournal);
  void SetInputs(QORShapeRun::Inputs iInputs) { _inputs = iInputs; }

 private:
  QORShapeRun::Inputs _inputs = QORShapeRun::Sheltered;
};
