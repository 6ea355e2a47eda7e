#include <algorithm>
#include <set>

#include "ComputedOperator.h"
#include "Cut/CutEngine.h"
#include "Geometry/Factory.h"
#include "Ground/ShapeGroups.h"
#include "Operators/Trim.h"
#include "Topology/ShapeMass.h"

QORVUXImplementMetaClass(QORTrimMulti, QORTopOperator);

using cutting::Engine;

// The trimmed bodies come first in the engine, then the cutters.
struct QORTrimMulti::Cut {
  struct Piece {
    QORShapes cells;
    double size = 0;
    int cuts = 0;  // bodies that bound it
  };
  std::unique_ptr<Engine> engine;
  std::vector<std::vector<Piece>> pieces;  // by body

  void Collect(int iBodies) {
    for (int body = 0; body < iBodies; body++) {
      std::vector<int> groups = engine->GetGroups(body);
      pieces.emplace_back();
      std::vector<std::set<int>> cutters;
      for (size_t i = 0; i < groups.size(); i++) {
        if (size_t(groups[i]) >= pieces[body].size()) {
          pieces[body].resize(groups[i] + 1);
          cutters.resize(groups[i] + 1);
        }
        const TopoDS_Shape& cell = engine->GetPieces(body)[i].shape;
        Piece& piece = pieces[body][groups[i]];
        piece.cells.push_back(cell);
        bool isFace = cell.ShapeType() == TopAbs_FACE;
        piece.size += isFace ? QORAreaProperties(cell).Mass() : cutting::LengthOf(cell);
        for (const TopoDS_Shape& joint : cutting::CellsOf(cell, isFace ? TopAbs_EDGE : TopAbs_VERTEX))
          if (const Engine::Place* place = engine->FindPlace(joint))
            for (auto& [other, carriers] : place->carriers)
              if (other != body) cutters[groups[i]].insert(other);
      }
      for (size_t i = 0; i < cutters.size(); i++) pieces[body][i].cuts = int(cutters[i].size());
    }
  }
};

QORTrimMulti::QORTrimMulti(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iCutters,
                           const QORListPtrQORBody& iTrimmed)
    : QORTopOperator(iFactory, iData), _cutters(iCutters), _trimmed(iTrimmed) {
  for (QORBody* body : _trimmed) AddInputBody(body, QORTopMainInput);
  for (QORBody* body : _cutters) AddInputBody(body, QORTopOtherInput);
}
QORTrimMulti::~QORTrimMulti() = default;

void QORTrimMulti::SetPiecesToKeep(const QORListPtrQORPieceToKeep& iPieces) {
  _kept.clear();
  for (QORPieceToKeep* piece : iPieces) _kept.push_back(*QORVUXCheck(piece));
}

QORBody* QORTrimMulti::Deliver(const std::vector<QORPieceToKeep>& iPieces, QORVUXJournalList* ioJournal) {
  QORShapes cells;
  std::set<int> bodies;
  for (const QORPieceToKeep& piece : iPieces) {
    const QORShapes& more = _cut->pieces[piece._body][piece._group].cells;
    cells.insert(cells.end(), more.begin(), more.end());
    bodies.insert(piece._body);
  }
  // Only the bodies that are there go on; the others would all be called deleted.
  QORTopOperator part(GetFactory(), GetSoftwareConfiguration(), QORBodyFreezeOff);
  for (int i = 1; i <= _trimmed.Size(); i++)
    part.AddInputBody(_trimmed[i], bodies.count(i - 1) ? QORTopMainInput : QORTopOtherInput);
  for (QORBody* cutter : _cutters) part.AddInputBody(cutter, QORTopOtherInput);
  QORShapeRun run(part, QORShapeRun::Bare);
  TopoDS_Shape shape = cutting::Assembled(cells);
  return run.Deliver({shape, _cut->engine->GetHistory(shape, bodies), {}}, ioJournal);
}

std::vector<QORPieceToKeep> QORTrimMulti::Presumable() const {
  std::vector<QORPieceToKeep> kept;
  for (size_t body = 0; body < _cut->pieces.size(); body++) {
    auto& pieces = _cut->pieces[body];
    auto largest = std::max_element(pieces.begin(), pieces.end(), [](auto& a, auto& b) { return a.size < b.size; });
    for (size_t i = 0; i < pieces.size(); i++)
      if (!_trims || &pieces[i] == &*largest || pieces[i].cuts > 1) kept.push_back({int(body), int(i)});
  }
  return kept;
}

int QORTrimMulti::RunOperator() {
  SetResult(nullptr);
  if (!_cut) {
    auto cut = std::make_unique<Cut>();
    QORShapeRun run(*this, QORShapeRun::Bare);
    run.Compute([&]() -> QORShapeOutcome {
      QORShapes shapes = run.GetShapes(_trimmed), cutters = run.GetShapes(_cutters);
      shapes.insert(shapes.end(), cutters.begin(), cutters.end());
      cut->engine.reset(new Engine(shapes));
      cut->engine->SetTolerance(GetFactory()->GetResolution());  // wires and vertices lie on the bodies as they can
      if (cut->engine->Run(run.GetProgress())) cut->Collect(_trimmed.Size());
      return {};
    });
    bool any = false;
    for (auto& pieces : cut->pieces) any |= pieces.size() > 1;
    if (!any) return 0;
    _cut = std::move(cut);
  }
  QORVUXJournalList* journal = GetJournal();
  SetResult(Deliver(_kept.empty() ? Presumable() : _kept, journal));
  return 0;
}

void QORTrimMulti::GetPieces(int iBody, QORListPtrQORBody& ioPieces, QORListPtrQORPieceToKeep& ioMarks,
                             QORListPtrQORVUXJournal& ioJournals) {
  if (!_cut || iBody < 1 || iBody > _trimmed.Size()) return;
  for (size_t i = 0; i < _cut->pieces[iBody - 1].size(); i++) {
    _marks.emplace_back(new QORPieceToKeep(iBody - 1, int(i)));
    auto* journal = new QORVUXJournalList(GetSoftwareConfiguration());
    ioPieces.Append(FreezeQORBody(Deliver({*_marks.back()}, journal)));
    ioMarks.Append(_marks.back().get());
    ioJournals.Append(journal);
  }
}

QORTrimMulti* QORCreateTrimMultiShellByWires(QORGeoFactory* iFactory, const QORTopData& iData,
                                             const QORListPtrQORBody& iCutters, const QORListPtrQORBody& iTrimmed) {
  return iFactory && iTrimmed.Size() ? new QORTrimMulti(iFactory, iData, iCutters, iTrimmed) : nullptr;
}
QORTrimMulti* QORCreateTrimMultiWiresByVertices(QORGeoFactory* iFactory, const QORTopData& iData,
                                                const QORListPtrQORBody& iCutters, const QORListPtrQORBody& iTrimmed) {
  return QORCreateTrimMultiShellByWires(iFactory, iData, iCutters, iTrimmed);
}
