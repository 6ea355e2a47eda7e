/*
 * Closes gaps and smooths slight creases of the offset result with a healing operator, working on
 * the edges of faces that come from variable areas. Healer sorts these edges into gaps, creases
 * and smooth ones, strikes out the creases that are to stay, and heals in at most two passes. A
 * first pass that misses its targets is thrown away, but the edges it missed and the faces beside
 * them are kept in members and steer the second. An accepted body replaces the caller's result,
 * and its journal is added to the caller's. The warnings at the end are measured on whatever body
 * the result then is.
 */
#include "Base/Trace.h"
#include "Operators/Heal.h"
#include "QORhvoAnomaly.h"
#include "QORhvoResultSteps.h"
#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

namespace {

constexpr double kNearlySmooth = 5;  // degrees
constexpr double kDegree = QORPI / 180;

using Edges = QORListPtrQOREdge;

class Healer {
 public:
  // The settings are forced into their ranges here, whatever set them. With a resolution of 0.001,
  // a gap target of 0.5 becomes 0.1 and an angle target of 0.2 becomes 0.5, while the deviation
  // has a lower bound only.
  Healer(QORhvoHybridVariableOffsetContext& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal)
      : _context(ioContext),
        _result(ioResult),
        _journal(ioJournal),
        _gapTarget(
            std::clamp(ioContext.g0HermetizationTarget, ioContext.GetResolution(), 100 * ioContext.GetResolution())),
        _angleTarget(std::clamp(ioContext.g1SmoothingTarget, 0.5, 5.)),
        _deviation(std::max(ioContext.GetResolution(), ioContext.deviationAllowed)) {}

  void Run() {
    FindEdges();
    // Smooth edges alone give no reason to heal; they are only passed along so that mending the
    // others does not spoil them.
    if (_creases.Size() || _gaps.Size()) {
      KeepWantedCreases();
      if (!RunPass(1)) RunPass(2);
    }
    TellWhatIsLeft();
  }

 private:
  // In radians, unlike the settings. Without smoothing the limit is 0.5 degree, about 0.0087.
  double GetSmoothAngle() const { return (_context.g1Smoothing ? _angleTarget : 0.5) * kDegree; }

  // What may move are the edges of variable areas.
  void FindEdges() {
    using Area = QORhvoSubBodyOffset;
    for (const Area* area : _context.GetSubBodies()) {
      if (area->IsToOffset() && area->_FatherSubBodyOffset) continue;
      const bool isConstant = area->_OffsetKind == Area::Constant || area->_OffsetKind == Area::SplitAlongContact;
      // The faces along edges that were sharp before the offset are remembered, so that
      // KeepWantedCreases can tell an inherited crease from one that the offset made.
      if (area->_OffsetKind == Area::SplitIntoChildren) {
        Edges sharp;
        QORhvoUtil::GetSharpEdges(area->_BodyToOffset, GetSmoothAngle(), sharp);
        for (QOREdge* edge : sharp) TopologicalBasic::GetBnddFaces(edge, area->_BodyToOffset, _splitSharpFaces);
      }
      QORListPtrQORCell faces;
      area->_BodyToOffset->GetCells(2, faces);
      for (QORCell* face : faces) {
        QORListPtrQORCell images;
        QORhvoUtilJournal::GetAfterCellsFromJournal(face, _journal, images);
        // A face that no step changed has no image and stands for itself. The test against _result
        // below then drops the images that are not part of the current body.
        images.AppendUnique(face);
        for (QORCell* image : images) {
          if (!image->CastToFace() || !image->IsIn(_result)) continue;
          if (isConstant) {
            _constantFaces.AppendUnique(image->CastToFace());
            continue;
          }
          QORListPtrQORCell edges;
          image->GetCells(1, edges);
          // Neighbouring faces share their edges, so _seen keeps an edge from being classified
          // twice.
          for (QORCell* edge : edges)
            if (!_seen.Locate(edge)) _seen.Append(edge), Classify(edge->CastToEdge());
        }
      }
    }
  }

  // An edge can be both gap and crease, but a gap is not listed as smooth. With an angle target of
  // 0.5, a bend of 0.3 degrees is smooth, one of 3 is a crease to mend, and one of 20 is taken for
  // a real sharp edge and left alone.
  void Classify(QOREdge* iEdge) {
    const double gap = QORhvoUtil::GetGap(iEdge);
    const bool isOpen = _context.g0Hermetization && gap > _gapTarget;
    if (isOpen) _gaps.Append(iEdge);
    // Closing such a gap would move faces further than allowed, so RunPass passes over it. With a
    // target of 0.01 and a deviation of 0.05, a gap of 0.03 is healed and one of 0.08 is not.
    if (isOpen && _context.deviationMode && gap > _deviation) _tooFar.Append(iEdge);
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(iEdge, _result, faces);
    if (!_context.g1Smoothing || faces.Size() != 2) return;
    if (!QORIsSharp(iEdge, faces[1], faces[2], GetSmoothAngle(), QORTopTools::GetShell(_result, faces[1]))) {
      if (!isOpen) _smooth.Append(iEdge);
    } else if (IsNearlySmooth(iEdge)) {
      _creases.Append(iEdge);
    }
  }

  bool IsNearlySmooth(QOREdge* iEdge) const {
    double angle = 0;
    // An angle that cannot be measured counts as too large, so the edge is not smoothed.
    return QORhvoUtil::GetMaxFaceAngleAlongEdge(_context, iEdge, _result, angle) && angle <= kNearlySmooth * kDegree;
  }

  // Not those that the areas had already, nor in flat composite parts those along constant areas.
  void KeepWantedCreases() {
    auto comesFromSharp = [&](QORFace* face) {
      QORListPtrQORCell origins;
      QORhvoUtilJournal::GetBeforeCellsFromJournal(face, _journal, origins);
      return std::any_of(origins.begin(), origins.end(),
                         [&](QORCell* origin) { return _splitSharpFaces.Locate(origin) > 0; });
    };
    for (QOREdge* edge : _creases) {
      QORListPtrQORFace faces;
      TopologicalBasic::GetBnddFaces(edge, _result, faces);
      // Both faces exist, because Classify lists an edge as a crease only if exactly two faces
      // meet there.
      const bool isAtConstant = _constantFaces.Locate(faces[1]) || _constantFaces.Locate(faces[2]);
      if (isAtConstant ? _context.linearDeformationMode != 0 : comesFromSharp(faces[1]) && comesFromSharp(faces[2]))
        _excluded.Append(edge);
    }
  }

  // False: it left what it should have mended, and is to run again without moving the faces there.
  bool RunPass(int iPass) {
    const bool smooths = _context.g1Smoothing, closes = _context.g0Hermetization;
    auto journal = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
    const std::unique_ptr<QORHealing> healing(
        QORCreateHealing(_context.GetFactory(), _context.GetData(journal.get()), _result));
    QORBody* healed = nullptr;
    Edges nearlySmoothGaps;
    bool isDone = true;
    const auto error = QORTry([&] {
      healing->SetG0Targets(100 * _context.GetResolution(), _gapTarget);
      if (smooths) healing->SetG1Targets(kNearlySmooth, _angleTarget);
      for (QOREdge* edge : _creases)
        if (!_excluded.Locate(edge)) healing->Add(edge, 1);
      healing->Add(_smooth, 1);
      for (QOREdge* edge : _gaps) {
        // A gap that is also a crease was either added above or excluded there on purpose, so it
        // must not come in again by this way.
        if (!closes || _tooFar.Locate(edge) || (smooths && _creases.Locate(edge))) continue;
        // A gap with only a slight bend is to be closed and smoothed in one go. It is noted,
        // because its errors are checked after the run.
        const bool isSmooth = smooths && IsNearlySmooth(edge);
        if (isSmooth) nearlySmoothGaps.Append(edge);
        healing->Add(edge, isSmooth);
      }
      healing->SetDeviationMode(1, _context.deviationMode ? _deviation : 10 * _context.GetResolution());
      if (_context.deviationMode) healing->SetFacesToKeep(_constantFaces);
      healing->SetFrozenFaces(_frozen);
      healing->Run();
      healed = healing->GetResult();
      QORhvoTrace() << "G1MaxError = " << healing->GetG1MaxError() << "\nG0MaxError = " << healing->GetG0MaxError()
                    << "\n";
      if (smooths) {
        // From here on the list means the creases that missed their target, which the second pass
        // leaves out.
        _excluded = GetEdgesOutOfTarget(_creases, *healing);
        Edges unsmoothed = GetEdgesOutOfTarget(_smooth, *healing);
        // The faces on either side of a missed edge are collected for the second pass, which hands
        // them over as frozen.
        for (const Edges* edges : {&_excluded, &unsmoothed})
          for (QOREdge* edge : *edges) TopologicalBasic::GetBnddFaces(edge, _result, _frozen);
        QORhvoTrace() << _excluded.Size() << "  remaining sharp edges after Healing for " << _creases.Size()
                      << " initial sharp edges\n";
        isDone &= !_excluded.Size() && !unsmoothed.Size();
      }
      if (closes) {
        Edges open;
        healing->GetOpenEdges(open);
        QORhvoTrace() << open.Size() << "  remaining open edges after Healing for " << _gaps.Size()
                      << " initial edges with gap\n";
        _tooFar = GetEdgesOutOfTarget(nearlySmoothGaps, *healing);
        isDone &= !_tooFar.Size();
      }
    });
    // A failed healing also ends the passes, and the result and its journal stay as they were.
    if (error) return true;
    if (!isDone && iPass == 1) {
      QORhvoTrace() << "No healing performed iPass = " << iPass - 1 << "\n";
      // The healing may give back the body it was given, which must survive because it is still
      // the result.
      if (healed != _result) _context.RemoveObject(healed);
      return false;
    }
    if (healed && healed != _result) {
      _context.AddBodyToClean(std::exchange(_result, healed));
      QORhvoUtil::PutNameAndColor(healed, "ResultBodyAfterHealing");
      _journal->InsertJournal(journal.release());
    }
    return true;
  }

  // Checks only what the modes ask for. With a resolution of 0.001 and a deviation of 0.05, a gap
  // error of 0.0505 is accepted and one of 0.052 is not.
  Edges GetEdgesOutOfTarget(const Edges& iEdges, const QORHealing& iHealing) const {
    Edges out;
    for (QOREdge* edge : iEdges)
      if ((_context.g1Smoothing && iHealing.GetG1Error(edge) > kNearlySmooth) ||
          (_context.deviationMode && iHealing.GetG0Error(edge) > _context.GetResolution() + _deviation))
        out.AppendUnique(edge);
    return out;
  }

  void TellWhatIsLeft() {
    if (!_context.IsWarningModeOn()) return;
    Edges open, sharp;
    // Searches the whole result again instead of using the lists, which name edges of the body
    // before healing and leave out edges that were not classified.
    if (_context.g0Hermetization) QORhvoUtil::GetEdgesWithGap(_result, _gapTarget, open);
    if (open.Size()) new QORhvoAnomalyWarningEdgeGap(&_context, open);
    if (_context.g1Smoothing) QORhvoUtil::GetSharpEdges(_result, GetSmoothAngle(), sharp);
    if (sharp.Size()) new QORhvoAnomalyWarningSharpEdge(&_context, sharp);
  }

  QORhvoHybridVariableOffsetContext& _context;
  // A reference to the caller's pointer, so that an accepted body reaches the caller directly.
  QORBody*& _result;
  QORVUXJournalList* _journal;
  const double _gapTarget, _angleTarget, _deviation;
  QORListPtrQORCell _seen;
  QORListPtrQORFace _constantFaces, _splitSharpFaces, _frozen;
  Edges _gaps, _tooFar, _creases, _smooth, _excluded;
};

}  // namespace

void QORhvoHealResult(QORhvoHybridVariableOffsetContext& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal) {
  if (!ioContext.g1Smoothing && !ioContext.g0Hermetization) return;
  const QORhvoTimer timer(ioContext, 2, "QORHybridVariableOffsetImp::RunHealing");
  Healer(ioContext, ioResult, ioJournal).Run();
}
