/*
 * Wraps OCCT algorithms as operators. Except for Halves, a factory function puts its algorithm
 * into a lambda, which takes its shapes from the run and returns a shape, a history and a list of
 * faults; Operator keeps the lambda and calls it from Compute, so the algorithm has not yet run
 * when the factory returns. HalvesOperator drives a run itself and delivers two bodies. The
 * lambdas hold plain pointers to bodies and edges, which must therefore outlive the operator.
 * CountImagesAfter and StateOf need no operator: one chains histories, the other writes down a
 * body to compare it before and after.
 */
#include "Support/Topology/Runs.h"

#include <BRepAlgoAPI_Cut.hxx>
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepAlgoAPI_Splitter.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_Transform.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepOffset_MakeOffset.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_Circle.hxx>
#include <Standard_ErrorHandler.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <atomic>
#include <csignal>
#include <ctime>
#include <new>
#include <sstream>

#include "Geometry/OcctGeometry.h"
#include "Topology/ShapeOperator.h"

namespace Runs {

// Grows as long as the process lives and is not set back, so the time of one operator is the
// difference of two readings. Atomic, so that sums from several threads are not lost.
static std::atomic<double> algorithms{0};
double TimeInAlgorithms() { return algorithms; }

using Algorithm = std::function<QORShapeOutcome(QORShapeRun&)>;

class Operator : public QORShapeOperator {
 public:
  // Registers the main input alone; a factory with a second body adds that one itself, in the role
  // it has there.
  Operator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, Algorithm iAlgorithm,
           QORShapeRun::Inputs iInputs = QORShapeRun::Sheltered)
      : QORShapeOperator(iFactory, iData), _algorithm(std::move(iAlgorithm)) {
    AddInputBody(iSolid, QORTopMainInput);
    SetInputs(iInputs);
  }

 protected:
  QORShapeOutcome Compute(QORShapeRun& ioRun) override {
    // The clock counts CPU time of the whole process, so work in other threads counts as well. An
    // algorithm that throws leaves before the sum and adds nothing.
    const std::clock_t start = std::clock();
    QORShapeOutcome outcome = _algorithm(ioRun);
    algorithms += double(std::clock() - start) / CLOCKS_PER_SEC;
    return outcome;
  }

 private:
  Algorithm _algorithm;
};

// Runs a boolean of two bodies. The first is the argument and the second the tool, which matters
// for a cut: it takes the tools away from the arguments.
template <class Boolean>
static QORShapeOutcome Joined(QORShapeRun& ioRun, QORBody* iOne, QORBody* iOther) {
  auto boolean = std::make_shared<Boolean>();
  TopTools_ListOfShape one, other;
  one.Append(ioRun.GetShape(iOne));
  other.Append(ioRun.GetShape(iOther));
  boolean->SetArguments(one);
  boolean->SetTools(other);
  // Without this, OCCT may raise tolerances in the very shapes it was given.
  boolean->SetNonDestructive(true);
  boolean->Build(ioRun.GetProgress());
  return {boolean->Shape(), QORHistoryOf(boolean), {}};
}

QORTopOperator* Fuse(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iOne, QORBody* iOther) {
  auto* fuse = new Operator(
      iFactory, iData, iOne, [=](QORShapeRun& ioRun) { return Joined<BRepAlgoAPI_Fuse>(ioRun, iOne, iOther); },
      QORShapeRun::Bare);
  fuse->AddInputBody(iOther, QORTopMainInput);
  return fuse;
}

QORTopOperator* Cut(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iTool) {
  auto* cut = new Operator(
      iFactory, iData, iSolid, [=](QORShapeRun& ioRun) { return Joined<BRepAlgoAPI_Cut>(ioRun, iSolid, iTool); },
      QORShapeRun::Bare);
  cut->AddInputBody(iTool, QORTopOtherInput);
  return cut;
}

// Rounds the edges in one fillet, so that they succeed or fail together. An end radius of 0 means
// a constant radius; with 2 and 3 each edge goes from 2 at one end to 3 at the other.
static QORShapeOutcome Rounded(const TopoDS_Shape& iSolid, const QORShapes& iEdges, double iRadius,
                               double iEndRadius = 0) {
  auto fillet = std::make_shared<BRepFilletAPI_MakeFillet>(iSolid);
  for (auto& edge : iEdges) fillet->Add(iRadius, iEndRadius > 0 ? iEndRadius : iRadius, TopoDS::Edge(edge));
  fillet->Build();
  // An outcome without a shape: the fault names all edges that were asked for, not the one that
  // failed.
  if (!fillet->IsDone()) return {{}, {}, {{iEdges, "These edges cannot be rounded"}}};
  return {fillet->Shape(), QORHistoryOf(fillet, QORShapeHistory::Rounds, 4 * iRadius), {}};
}

QORTopOperator* Fillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                       const QORListPtrQOREdge& iEdges, double iRadius, double iEndRadius) {
  return new Operator(iFactory, iData, iSolid, [=](QORShapeRun& ioRun) {
    return Rounded(ioRun.GetShape(iSolid), ioRun.GetShapes(iEdges), iRadius, iEndRadius);
  });
}

QORTopOperator* FilletSome(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, double iRadius) {
  QORListPtrQORCell edges;
  iSolid->GetCells(1, edges);
  QORListPtrQOREdge sharp;
  // The edges are chosen here, when the operator is made, not when it runs. An edge qualifies if
  // it bounds two faces of the solid and GetSharpness returns 0 with kind 1; the lists count from
  // 1.
  for (QORCell* edge : edges) {
    if (sharp.Size() == 16) break;  // more of them take OCCT many seconds
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iSolid, faces);
    QORTopSharpness sharpness;
    if (faces.Size() == 2 &&
        !edge->CastToEdge()->GetSharpness(iData, faces[1]->CastToFace(), faces[2]->CastToFace(), sharpness) &&
        sharpness.kind == 1)
      sharp.Append(edge->CastToEdge());
  }
  return new Operator(iFactory, iData, iSolid, [=](QORShapeRun& ioRun) {
    // Tries all the edges, then the first half of them, and so on: 13, 6, 3, 1. A fillet that
    // throws, gives no shape or gives an invalid one leads to the next try; the size reaches 0
    // after 1, which ends the loop.
    for (QORShapes some = ioRun.GetShapes(sharp); !some.empty(); some.resize(some.size() / 2)) try {
        QORShapeOutcome outcome = Rounded(ioRun.GetShape(iSolid), some, iRadius);
        if (!outcome.shape.IsNull() && BRepCheck_Analyzer(outcome.shape).IsValid()) return outcome;
      } catch (const Standard_Failure&) {
      }
    // No edge could be rounded, or none was sharp: neither a shape nor a fault.
    return QORShapeOutcome();
  });
}

QORTopOperator* Offset(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, double iDistance) {
  return new Operator(iFactory, iData, iSolid, [=](QORShapeRun& ioRun) -> QORShapeOutcome {
    TopoDS_Shape solid = ioRun.GetShape(iSolid);
    // The constructor computes the offset at once. The intersection join extends neighbouring
    // faces until they meet, so corners stay sharp instead of being filled with round faces.
    auto offset = std::make_shared<BRepOffset_MakeOffset>(solid, iDistance, 1e-4, BRepOffset_Skin, true, false,
                                                          GeomAbs_Intersection);
    if (!offset->IsDone() || offset->Shape().IsNull()) return {{}, {}, {{{solid}, "This body cannot be offset"}}};
    // The distance may be negative, for an offset inwards, hence its absolute value.
    return {offset->Shape(), QORHistoryOf(offset, QORShapeHistory::Moves, 4 * std::abs(iDistance)), {}};
  });
}

QORTopOperator* Split(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid) {
  return new Operator(iFactory, iData, iSolid, [=](QORShapeRun& ioRun) -> QORShapeOutcome {
    TopoDS_Shape solid = ioRun.GetShape(iSolid);
    Bnd_Box box;
    // False leaves a triangulation out of account, so the box comes from the geometry even if the
    // shape carries a mesh.
    BRepBndLib::Add(solid, box, false);
    gp_Pnt middle((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
    // The diagonal of the box. The face reaches this far from the middle to each side, so it cuts
    // right through: a box of 10 x 20 x 20 has the diagonal 30 and gets a face from -30 to 30.
    double size = std::sqrt(box.SquareExtent());
    TopTools_ListOfShape solids, planes;
    solids.Append(solid);
    planes.Append(BRepBuilderAPI_MakeFace(gp_Pln(middle, gp::DX()), -size, size, -size, size).Face());
    auto splitter = std::make_shared<BRepAlgoAPI_Splitter>();
    splitter->SetArguments(solids);
    splitter->SetTools(planes);
    splitter->SetNonDestructive(true);
    splitter->Build();
    return {splitter->Shape(), QORHistoryOf(splitter), {}};
  });
}

// Computes both halves in a single run, each with its own history and journal. Bodies and journals
// go to the results as parallel arrays, so an index must mean the same half in both.
class HalvesOperator : public QORTopMultiResult {
 public:
  HalvesOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid)
      : QORTopMultiResult(1, iFactory, iData), _solid(iSolid) {
    AddInputBody(iSolid, QORTopMainInput);
  }

  int RunOperator() override {
    QORShapeRun run(*this);
    QORBody* bodies[2];
    QORVUXJournalList* journals[2];
    for (int half : {0, 1}) {
      journals[half] = new QORVUXJournalList;
      bodies[half] = run.Deliver(run.Compute([&] { return Half(run.GetShape(_solid), half); }), journals[half]);
    }
    Results().AddResults(bodies, journals, 2);
    return 0;
  }

 private:
  // Cuts away the other half as a box. For a solid from x = 0 to 10, half 0 moves the low corner
  // to 5, removes 5 to 10 and keeps 0 to 5; half 1 moves the high corner and keeps 5 to 10.
  static QORShapeOutcome Half(const TopoDS_Shape& iSolid, int iWhich) {
    Bnd_Box box;
    BRepBndLib::Add(iSolid, box, false);
    gp_Pnt low = box.CornerMin(), high = box.CornerMax();
    (iWhich ? high : low).SetX((low.X() + high.X()) / 2);
    auto cut = std::make_shared<BRepAlgoAPI_Cut>(iSolid, BRepPrimAPI_MakeBox(low, high).Solid());
    return {cut->Shape(), QORHistoryOf(cut), {}};
  }
  QORBody* _solid;
};

QORTopMultiResult* Halves(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid) {
  return new HalvesOperator(iFactory, iData, iSolid);
}

QORTopOperator* Move(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, const QORMathVector& iBy) {
  return new Operator(iFactory, iData, iSolid, [=](QORShapeRun& ioRun) -> QORShapeOutcome {
    gp_Trsf move;
    move.SetTranslation(QORToOcct(iBy));
    // True copies the geometry. Without it a translation would just give the shape another
    // location, and its cells would still be the old ones underneath.
    auto moved = std::make_shared<BRepBuilderAPI_Transform>(ioRun.GetShape(iSolid), move, true);
    return {moved->Shape(), QORHistoryOf(moved, QORShapeHistory::Moves, iBy.Norm()), {}};
  });
}

/// All cells of a shape made anew, edges by a function that gives none where nothing is to change.
static QORShapeOutcome MadeAnew(const TopoDS_Shape& iShape,
                                const std::function<TopoDS_Shape(const TopoDS_Edge&)>& iEdge) {
  QORShapeTable table;
  TopTools_DataMapOfShapeShape made;
  const std::function<TopoDS_Shape(const TopoDS_Shape&)> anew = [&](const TopoDS_Shape& old) {
    // The map compares shapes without their orientation, so an edge shared by two faces is copied
    // once, and the copies of the faces share the copy. Each use gets back its own orientation.
    if (const TopoDS_Shape* known = made.Seek(old)) return known->Oriented(old.Orientation());
    // Works on the forward shape, because the builder turns over the parts that it adds to a
    // reversed one. The orientation is put back on return.
    const TopoDS_Shape plain = old.Oriented(TopAbs_FORWARD);
    TopoDS_Shape copy = old.ShapeType() == TopAbs_EDGE ? iEdge(TopoDS::Edge(plain)) : TopoDS_Shape();
    // An empty copy keeps the geometry but has no parts. The loop below adds them, also to an edge
    // that iEdge made, so iEdge must give its edge without vertices.
    if (copy.IsNull()) copy = plain.EmptyCopied();
    for (TopoDS_Iterator part(plain, false, false); part.More(); part.Next())
      BRep_Builder().Add(copy, anew(part.Value()));
    // A new shape does not take over the closed flag by itself.
    copy.Closed(old.Closed());
    made.Bind(old, copy);
    table.Modified(plain, copy);
    return copy.Oriented(old.Orientation());
  };
  const TopoDS_Shape shape = anew(iShape);
  return {shape, table.GetHistory(), {}};
}

QORTopOperator* MakeAnew(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, bool iTurned) {
  return new Operator(iFactory, iData, iWire, [=](QORShapeRun& ioRun) -> QORShapeOutcome {
    return MadeAnew(ioRun.GetShape(iWire), [&](const TopoDS_Edge& old) -> TopoDS_Shape {
      double first, last;
      const Handle(Geom_Curve) curve = BRep_Tool::Curve(old, first, last);
      // Other curves, and circles that are not to be turned, fall back to a plain copy in
      // MadeAnew.
      if (!iTurned || !curve->IsKind(STANDARD_TYPE(Geom_Circle))) return {};
      gp_Trsf turn;
      // Half a turn about x takes (x, y, z) to (x, -y, -z). Points on the axis stay, so the ends
      // of the arc must lie on it to keep meeting their vertices.
      turn.SetRotation(gp::OX(), M_PI);
      TopoDS_Edge turned;
      BRep_Builder().MakeEdge(turned, curve, turn, BRep_Tool::Tolerance(old));
      // MakeEdge takes the whole circle; the old range cuts the same arc out of it again.
      BRep_Builder().Range(turned, first, last);
      return turned;
    });
  });
}

QORTopOperator* Hook(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSheet, QOREdge* iEdge) {
  return new Operator(iFactory, iData, iSheet, [=](QORShapeRun& ioRun) -> QORShapeOutcome {
    const TopoDS_Edge hooked = TopoDS::Edge(ioRun.GetShape(iEdge).Oriented(TopAbs_FORWARD));
    const TopoDS_Vertex tip = TopExp::LastVertex(hooked);
    const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(hooked)), end = BRep_Tool::Pnt(tip);
    const QORShapeOutcome outcome = MadeAnew(ioRun.GetShape(iSheet), [&](const TopoDS_Edge& old) -> TopoDS_Shape {
      // IsSame disregards orientation, so the edge is found whichever way the sheet uses it.
      if (!old.IsSame(hooked)) return {};
      // For an edge along x, below is -y. The edge must not run along z, where the cross product
      // vanishes.
      const gp_Vec along = gp_Vec(start, end).Normalized(), below = along.Crossed(gp::DZ());
      // Offsets from the end of the edge, along it and below it. The first two lie on the line and
      // keep the edge straight until close to the end; the last is the end itself.
      const double hook[][2] = {{-5, 0},       {-1, 0},      {-.03, .003},   {-.002, .003}, {0, .003},
                                {-.002, .012}, {-.02, .012}, {-.012, -.006}, {0, 0}};
      // Nine offsets and the start make 10 poles, and with degree 2 there are 9 knots. The end
      // knots count three times, the seven others once: 13 = 10 + 2 + 1, as a B-spline needs. The
      // triple ends make the curve begin and end exactly in its outer poles.
      constexpr int kPoles = int(std::size(hook)) + 1, kDegree = 2, kKnots = kPoles - kDegree + 1;
      TColgp_Array1OfPnt poles(1, kPoles);
      TColStd_Array1OfReal knots(1, kKnots);
      TColStd_Array1OfInteger counts(1, kKnots);
      poles(1) = start;
      for (int i = 2; i <= kPoles; i++) poles(i) = end.Translated(along * hook[i - 2][0] + below * hook[i - 2][1]);
      for (int i = 1; i <= kKnots; i++) knots(i) = i, counts(i) = i == 1 || i == kKnots ? kDegree + 1 : 1;
      TopoDS_Edge made;
      BRep_Builder().MakeEdge(made, new Geom_BSplineCurve(poles, knots, counts, kDegree), 1e-7);
      return made;
    });
    // Raises the tolerance of the copied vertex, not of the input. The outcome shares this vertex,
    // so its shape changes as well, though it is const here.
    BRep_Builder().UpdateVertex(TopoDS::Vertex(outcome.history.modified(tip)[0]), 0.02);
    return outcome;
  });
}

// Changes the first edge and its vertices in place: a shape is a handle, so whoever holds the same
// edge sees the new tolerances. The vertices get more than the edge, as OCCT wants them no tighter
// than their edges.
static void Touch(const TopoDS_Shape& iShape) {
  for (TopExp_Explorer edge(iShape, TopAbs_EDGE); edge.More(); edge.Next()) {
    BRep_Builder().UpdateEdge(TopoDS::Edge(edge.Current()), 0.01);
    for (TopExp_Explorer vertex(edge.Current(), TopAbs_VERTEX); vertex.More(); vertex.Next())
      BRep_Builder().UpdateVertex(TopoDS::Vertex(vertex.Current()), 0.02);
    break;
  }
}

QORTopOperator* Failing(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, Failure iHow) {
  // The count lives in the stored lambda, so it goes on over repeated calls by the same operator
  // and begins at 0 for a new one.
  return new Operator(iFactory, iData, iSolid, [=, attempts = 0](QORShapeRun& ioRun) mutable -> QORShapeOutcome {
    attempts++;
    // Taken for each kind of failure, even where it is not used, so the input must have a face.
    TopoDS_Shape solid = ioRun.GetShape(iSolid), face = TopExp_Explorer(solid, TopAbs_FACE).Current();
    switch (iHow) {
      case Nothing:
        return {};
      case NothingChanged:
        return {solid, {}, {}};
      case Refusal:
        return {{}, {}, {{{face}, "This face is too beautiful"}}};
      case PartialResult:
        return {solid, {}, {{{face}, "This face stays as it is"}}};
      case OcctException:
        throw Standard_Failure("Nothing works");
      case Crash: {
        // Volatile twice, so that the compiler can neither foresee the null nor drop the read.
        volatile int* volatile nowhere = nullptr;
        return {solid, {}, {{{}, std::to_string(*nowhere)}}};
      }
      case HiddenCrash:
        try {
          // Lets OCCT turn the signal into a Standard_Failure within this block, where its signal
          // handlers are set.
          OCC_CATCH_SIGNALS
          if (attempts == 1) std::raise(SIGSEGV);
          return {solid, {}, {}};
        } catch (const Standard_Failure&) {
          return {};
        }
      case NoMemory:
        throw std::bad_alloc();
      case BrokenResult: {
        // A sound solid first, so that the body is half made when the other one fails.
        TopoDS_Compound both;
        TopoDS_Face empty;
        BRep_Builder().MakeFace(empty);
        BRep_Builder().MakeCompound(both);
        BRep_Builder().Add(both, BRepBuilderAPI_Transform(solid, gp_Trsf(), true).Shape());
        gp_Trsf aside;
        aside.SetTranslation({20, 0, 0});
        BRep_Builder().Add(both, empty.Moved(aside));
        return {both, {}, {}};
      }
      case TouchesTheInput:
        Touch(solid);
        return {solid, {}, {}};
      case Interrupted:
        // The loop has no exit of its own: it ends when Poll throws.
        for (;;) ioRun.Poll();
    }
    return {};
  });
}

// Chains the histories of parting face 1 into 2 and 3 and of joining these into 1 again. Each
// round reaches face 1 by two ways: if equal images were not merged, there would be 2 after one
// round and 1024 after ten, instead of 1. Values below 1 act like 1.
size_t CountImagesAfter(int iTimes) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(BRepPrimAPI_MakeBox(1, 1, 1).Shape(), TopAbs_FACE, faces);
  QORShapeTable parted, joined;
  for (const int piece : {2, 3}) parted.Modified(faces(1), faces(piece)), joined.Modified(faces(piece), faces(1));
  QORShapeHistory history = parted.GetHistory();
  for (int i = 1; i < iTimes; i++) history = QORChained(QORChained(history, joined.GetHistory()), parted.GetHistory());
  return QORChained(history, joined.GetHistory()).modified(faces(1)).size();
}

std::string StateOf(QORBody* iBody) {
  std::ostringstream state;
  // 17 digits tell any two different doubles apart, so the slightest change of a tolerance shows
  // in the text.
  state.precision(17);
  QORListPtrQORCell cells;
  iBody->GetCells(-1, cells);
  for (QORCell* cell : cells) {
    // Solids have no tolerance of their own.
    if (cell->GetDimension() == 3) continue;
    TopoDS_Shape shape = QOROcctBridge::ToOcct(cell);
    state << cell->GetPersistentTag() << " " << BRep_Tool::MaxTolerance(shape, shape.ShapeType());
    // Writes the addresses of the curves, so a curve replaced by an equal one shows too. States
    // can therefore be compared only within one process.
    if (shape.ShapeType() == TopAbs_EDGE)
      for (auto& curve : Handle(BRep_TEdge)::DownCast(shape.TShape())->Curves())
        if (curve->IsCurveOnSurface() || curve->IsCurve3D())
          state << " " << (curve->IsCurveOnSurface() ? (void*)curve->PCurve().get() : curve->Curve3D().get());
    state << "\n";
  }
  return state.str();
}

}  // namespace Runs
