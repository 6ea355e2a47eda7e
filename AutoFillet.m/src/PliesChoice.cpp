/*
 * Decides which ribbons of the net the next call of the fillet operator rounds. Rules are tried in
 * a fixed order and work on one shared list; the first that puts something there ends the search,
 * since later ones are skipped once the list is filled. Vertices that wait for a patch come before
 * the rules, and all remaining ribbons come after them. Ribbons with a set-aside edge are left out
 * of the open list from which the rules start.
 */
#include "PliesChoice.h"

#include <functional>
#include <string>
#include <unordered_set>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Operators/Fillet.h"
#include "Topology/Objects.h"

namespace {

class RibbonSelection {
 public:
  RibbonSelection(const PliesPlace& iPlace, const PliesSettings& iSettings, const PliesState& iState,
                  const QORFOPNet& iNet, QORFOPChoice& ioChoice)
      : selected(ioChoice.ribbons),
        _place(iPlace),
        _settings(iSettings),
        _state(iState),
        _net(iNet),
        _choice(ioChoice) {
    std::unordered_set<const QOREdge*> failing;
    for (const PliesFailure& failure : _state.failures)
      if (failure.isSetAside) failing.insert(failure.edge);
    for (QORFOPRibbon* ribbon : _net.ribbons) {
      const QORListPtrQOREdge& edges = ribbon->GetEdges();
      // One set-aside edge closes the whole ribbon. Failures that are not set aside do not count
      // here.
      if (std::none_of(edges.begin(), edges.end(), [&](QOREdge* edge) { return failing.count(edge); }))
        _open.Append(ribbon);
    }
  }

  void Run(bool iByRules) {
    if (!_state.patches.empty()) Try("Ribbons for Patches", [&] { SelectForPatches(); });
    // A preview ends here, so without a vertex to patch its choice stays empty.
    if (_settings.previewOnly) return;
    if (iByRules) ApplyRules();
    Try("All Remaining Ribbons", [&] { selected = _open; });
  }

 private:
  void ApplyRules() {
    // The labels are looked up by the value of the type, so their order has to follow the QORFOP
    // constants.
    static const std::string types[] = {"Closed", "Stopped", "Prereq", "SuitcaseCorner"};
    for (int type = QORFOPClosed; type <= QORFOPPrereq; type++)
      Try("Type " + types[type] + " on both sides", [&] { SelectBothEnds(type); });
    Try("Prereq of Prereq ", [&] { SelectPrereqOfPrereq(); });
    for (int type = QORFOPPrereq; type <= QORFOPSuitcaseCorner; type++)
      Try("6EdgeVertex & Type " + types[type], [&] { SelectAtSixRibbons(type); });
    Try("Stopped Chains of 4EdgeVertex", [&] { SelectChains(true); });
    for (int type = QORFOPStopped; type <= QORFOPSuitcaseCorner; type++)
      Try("Prereq & Type " + types[type], [&] { SelectPrereqAndType(type); });
    Try("Prereq on One Side Ribbons", [&] { SelectPrereqOnOneSide(); });
    Try("All Chains of 4EdgeVertex", [&] { SelectChains(false); });
    Try("Slope", [&] {
      for (QORFOPRibbon* ribbon : _open)
        if (_state.IsSlopeRibbon(*ribbon)) selected.Append(ribbon);
    });
    Try("Loop through 2 Suitcase Corners Ribbons or closed on delayed edge", [&] { SelectLoopOfTwo(); });
    Try("Suitcase Corner & Stopped Ribbons", [&] { SelectCornerAndStopped(); });
    selected.RemoveDuplicates();
  }

  void Try(const std::string& iLabel, const std::function<void()>& iRule) {
    if (selected.Size()) return;
    iRule();
    if (selected.Size()) _choice.rule = iLabel;
  }

  // Vertices that ribbons connect are closed together: what fails there costs no others.
  void SelectForPatches() {
    QORListPtrQORFOPVertex& patches = _choice.patches;
    const auto isOpen = [&](const QORFOPVertex* vertex) {
      return std::ranges::any_of(_state.patches, [&](auto& patch) { return patch.now == vertex->GetVertex(); });
    };
    // One group for each choice: the first vertex found in the net starts it, and the loop goes on
    // only to trace vertices that are missing there. If a ribbon joins A and B, both are closed
    // together, while C, joined to neither, waits for a later choice.
    for (const auto& patch : _state.patches) {
      const auto found = std::ranges::find(_net.vertices, patch.now, &QORFOPVertex::GetVertex);
      if (found == _net.vertices.end())
        _place.trace << "No ribbon ends at a vertex for a patch\n";
      else if (!patches.Size())
        patches.Append(*found);
    }
    // Size() is read afresh each time, so vertices appended on the way are visited too. Ribbons
    // are taken here even when they have been set aside, because a patch needs all those at its
    // vertex.
    for (int i = 1; i <= patches.Size(); i++) {
      QORListPtrQORFOPRibbon there;
      patches[i]->GetRibbons(&there);
      for (QORFOPRibbon* ribbon : there) {
        selected.AppendUnique(ribbon);
        for (int end : {0, 1})
          if (isOpen(ribbon->GetVertex(end))) patches.AppendUnique(ribbon->GetVertex(end));
      }
    }
  }

  void SelectBothEnds(int iType) {
    for (QORFOPRibbon* ribbon : _open)
      if (ribbon->IsEndOfType(0, iType) && ribbon->IsEndOfType(1, iType)) selected.Append(ribbon);
    ResolveAdjacentRibbons();
  }

  // Of two selected ribbons that meet end to end, a convex and a concave one, one waits: the other's strip gives it an
  // end.
  void ResolveAdjacentRibbons() {
    QORListPtrQORFOPRibbon waiting;
    for (int i = 1; i <= selected.Size(); i++) {
      QORFOPRibbon* const ribbon = selected[i];
      for (int end : {0, 1}) {
        QORFOPRibbon* const other = ribbon->GetMeetingRibbon(end);
        // The search starts behind i, so a pair is judged from its earlier ribbon, and a removal
        // at this position does not shift the ribbon at i.
        const int position = other ? selected.Locate(other, i + 1) : 0;
        if (!position) continue;
        const int otherEnd = other->GetVertex(0) == ribbon->GetVertex(end) ? 0 : 1;
        const int side =
            QORFOPRibbon::FindConvexSide(_place.configuration, ribbon->GetBody(), ribbon->GetVertex(end)->GetVertex(),
                                         ribbon->GetEndEdge(end), other->GetEndEdge(otherEnd));
        if (side == 1) waiting.AppendUnique(other);
        if (side == 2) waiting.AppendUnique(ribbon);
        if (side == 2) break;
        if (side == 0) selected.RemovePosition(position);
      }
    }
    // Skipped when nothing would be left, so that the rule does not come out empty.
    if (selected.Size() > waiting.Size()) selected.Remove(waiting);
  }

  // A ribbon that others wait for, and that itself waits for another one: the last of such a row comes first.
  void SelectPrereqOfPrereq() {
    struct Waiting {
      QORFOPRibbon* ribbon;
      int end;  // where the others wait for it
      QORFOPVertex* Near() const { return ribbon->GetVertex(end); }
      QORFOPVertex* Far() const { return ribbon->GetVertex(1 - end); }
    };
    std::vector<Waiting> waiting;
    // A ribbon qualifies with such an end on exactly one side, so it enters the list once and Near
    // and Far are clear.
    for (QORFOPRibbon* ribbon : _open)
      for (int end : {0, 1})
        if (ribbon->IsPrereqEnd(end) && !ribbon->IsPrereqEnd(1 - end)) waiting.push_back({ribbon, end});
    std::unordered_set<const QORFOPRibbon*> done;
    for (const Waiting& start : waiting) {
      if (done.count(start.ribbon) || std::any_of(waiting.begin(), waiting.end(), [&](const Waiting& other) {
            return other.ribbon != start.ribbon && !done.count(other.ribbon) && other.Far() == start.Near();
          }))
        continue;
      std::vector<const Waiting*> row{&start};
      bool dropped = false;
      for (bool grows = true; grows && !dropped;) {
        grows = false;
        for (const Waiting& next : waiting) {
          // The next ribbon must begin where the row ends. One that leads back to the start of the
          // row, or is in it already, would close a ring, and a ring has no last ribbon.
          if (done.count(next.ribbon) || next.Near() != row.back()->Far() || next.Far() == start.Near() ||
              std::any_of(row.begin(), row.end(), [&](const Waiting* one) { return one->ribbon == next.ribbon; }))
            continue;
          if (next.ribbon->IsCrossingEnd(1 - next.end)) {
            dropped = true;
            break;
          }
          row.push_back(&next);
          grows = true;
          break;
        }
      }
      if (dropped || row.size() < 2) continue;
      // If a ends where b begins, and b ends where c begins, the row is a, b, c and only c is
      // selected. All three count as done, so no second row uses them.
      selected.Append(row.back()->ribbon);
      for (const Waiting* one : row) done.insert(one->ribbon);
    }
  }

  void SelectAtSixRibbons(int iType) {
    for (QORFOPRibbon* ribbon : _open)
      for (int end : {0, 1})
        if (ribbon->IsSixRibbonEnd(1 - end) && ribbon->IsEndOfType(end, iType)) selected.AppendUnique(ribbon);
  }

  // Rows that run straight on across vertices with four ribbons are rounded as one.
  void SelectChains(bool iStopped) {
    // Shared by all calls below, so that two chains of one choice never touch at a vertex.
    std::unordered_set<const QORFOPVertex*> closed;
    // The inner loop starts at first because a row is also tried from its other end: Stopped to
    // Closed is the same as Closed to Stopped. Without iStopped the types are not looked at, and
    // the first round finds all there is.
    for (int first = QORFOPClosed; first <= QORFOPSuitcaseCorner && !selected.Size(); first++)
      for (int last = first; last <= QORFOPSuitcaseCorner && !selected.Size(); last++)
        while (ExtractFourRibbonVertexChain(iStopped, first, last, closed)) continue;
    DropWithoutKeepEdge();
  }

  bool ExtractFourRibbonVertexChain(bool iStopped, int iFirst, int iLast,
                                    std::unordered_set<const QORFOPVertex*>& ioClosed) {
    // This also holds vertices of rows that were turned down, so that the call does not start on
    // them again. They pass into ioClosed only along with a chain that is taken.
    std::unordered_set<const QORFOPVertex*> visited;
    const auto isFree = [&](const QORFOPVertex* vertex) { return !ioClosed.count(vertex) && !visited.count(vertex); };
    const auto ends = [&](const QORFOPRibbon* ribbon, int end, int type) {
      return iStopped ? ribbon->IsEndOfType(end, type) : !ribbon->IsCrossingEnd(end);
    };
    for (QORFOPRibbon* ribbon : _open) {
      if (selected.Locate(ribbon)) continue;
      for (int end : {0, 1}) {
        QORFOPVertex* const home = ribbon->GetVertex(1 - end);
        if (!isFree(home) || !isFree(ribbon->GetVertex(end)) || !ends(ribbon, 1 - end, iFirst)) continue;
        QORListPtrQORFOPRibbon chain;
        chain.Append(ribbon);
        std::unordered_set<const QORFOPVertex*> passed;
        QORFOPRibbon* at = ribbon;
        int out = end;  // the end at which the chain goes on
        bool round = false;
        // Each step enters the next ribbon at one end and leaves by the other. When the next one
        // is refused, at and out still name the last ribbon taken and its open end, which the type
        // test below needs.
        for (int in = 0; QORFOPRibbon* next = at->GetCrossingRibbon(out, &in); at = next, out = 1 - in) {
          QORFOPVertex* const far = next->GetVertex(1 - in);
          if (!_open.Locate(next) || selected.Locate(next) || chain.Locate(next)) break;
          if (far != home && (!isFree(far) || passed.count(far))) break;
          passed.insert(at->GetVertex(out));
          chain.Append(next);
          if (far != home) continue;
          round = true;
          break;
        }
        visited.insert(passed.begin(), passed.end());
        visited.insert(home);
        // A single ribbon is no chain. A ring has no last end, so iLast is not asked of it.
        if (chain.Size() < 2 || !(round || ends(at, out, iLast))) continue;
        visited.insert(at->GetVertex(out));
        selected.Append(chain);
        ioClosed.insert(visited.begin(), visited.end());
        return true;
      }
    }
    return false;
  }

  // Rows whose balls stay on their faces can wait, unless that leaves nothing.
  void DropWithoutKeepEdge() {
    std::unordered_set<const QORFOPRibbon*> waiting;
    // Waiting spreads over shared vertices: if a can wait, b touches a and c touches b, then all
    // three wait.
    const auto add = [&](const QORFOPRibbon* start) {
      std::vector<const QORFOPRibbon*> row{start};
      while (!row.empty()) {
        const QORFOPRibbon* const ribbon = row.back();
        row.pop_back();
        if (!waiting.insert(ribbon).second) continue;
        for (QORFOPRibbon* other : selected)
          for (int end : {0, 1})
            if (other->GetVertex(0) == ribbon->GetVertex(end) || other->GetVertex(1) == ribbon->GetVertex(end))
              row.push_back(other);
      }
    };
    for (QORFOPRibbon* ribbon : selected) {
      const double radius = (ribbon->GetConvexity() == 1 ? _settings.convex : _settings.concave).largest;
      if (ribbon->NeedsNoKeepEdge(radius, _place.configuration)) add(ribbon);
    }
    if (int(waiting.size()) == selected.Size()) return;
    for (const QORFOPRibbon* ribbon : waiting) selected.RemoveValue(ribbon);
  }

  void SelectPrereqAndType(int iType) {
    // Runs in step with the selection: far[i - 1] belongs to selected[i], as the lists count from
    // 1. The break below keeps it so by taking each ribbon at one end only.
    std::vector<QORFOPVertex*> far;  // where each selected ribbon ends otherwise
    for (QORFOPRibbon* ribbon : _open)
      for (int end : {0, 1})
        if (ribbon->IsEndOfType(end, QORFOPPrereq) && !ribbon->IsEndOfType(end, QORFOPStopped) &&
            ribbon->IsEndOfType(1 - end, iType)) {
          selected.Append(ribbon);
          far.push_back(ribbon->GetVertex(1 - end));
          break;
        }
    if (iType == QORFOPSuitcaseCorner &&
        QORTopCheckRibVersion(QORVUXVersionLevel_AutoFilletOnPlies_Deadlock, _place.configuration) &&
        BreakDeadlock(far))
      return;
    // One at each corner: the next one finds it changed.
    for (int i = selected.Size(); i > 1; i--)
      if (std::find(far.begin(), far.begin() + i - 1, far[i - 1]) != far.begin() + i - 1) selected.RemovePosition(i);
  }

  // Four ribbons in a ring, each of which waits for the next one: two that face each other start.
  bool BreakDeadlock(const std::vector<QORFOPVertex*>& iFar) {
    // Null when no ribbon at the vertex fits, and also when two do, so a ring is followed only
    // where the way is unambiguous.
    const auto only = [&](QORFOPVertex* vertex, bool isSelected) -> QORFOPRibbon* {
      QORListPtrQORFOPRibbon there;
      vertex->GetRibbons(&there);
      QORFOPRibbon* found = nullptr;
      for (QORFOPRibbon* ribbon : there)
        if ((selected.Locate(ribbon) > 0) == isSelected) {
          if (found) return nullptr;
          found = ribbon;
        }
      return found;
    };
    const auto across = [](const QORFOPRibbon* ribbon, const QORFOPVertex* vertex) {
      return ribbon->GetVertex(ribbon->GetVertex(0) == vertex);
    };
    // Say start runs from P to Q, its far vertex. The unselected second leads from Q to R, the
    // selected third from R to S, which must be a far vertex too, and the unselected fourth from S
    // back to P. Then start and third alone stay selected.
    for (int i = 1; i < selected.Size(); i++) {
      QORFOPRibbon* const start = selected[i];
      QORFOPRibbon* const second = only(iFar[i - 1], false);
      QORFOPVertex* const afterSecond = second ? across(second, iFar[i - 1]) : nullptr;
      QORFOPRibbon* const third = afterSecond ? only(afterSecond, true) : nullptr;
      QORFOPVertex* const afterThird = third ? across(third, afterSecond) : nullptr;
      if (!afterThird || third == start || std::find(iFar.begin(), iFar.end(), afterThird) == iFar.end()) continue;
      QORFOPRibbon* const fourth = only(afterThird, false);
      if (!fourth || across(fourth, afterThird) != across(start, iFar[i - 1])) continue;
      selected.RemoveAll();
      selected.Append(start);
      selected.Append(third);
      return true;
    }
    return false;
  }

  void SelectPrereqOnOneSide() {
    std::vector<QORFOPVertex*> far;
    for (QORFOPRibbon* ribbon : _open)
      for (int end : {0, 1})
        if (ribbon->IsPrereqEnd(end)) {
          selected.Append(ribbon);
          far.push_back(ribbon->GetVertex(1 - end));
          break;
        }
    // What has the same convexity at the other end comes along, and so on.
    for (int i = 1; i <= selected.Size(); i++) {
      // The list of vertices grows only when AppendUnique has taken the ribbon, or the indices
      // would drift apart. Ribbons added on the way are visited by the same loop.
      QORFOPVertex* const vertex = far[i - 1];
      QORListPtrQORFOPRibbon there;
      vertex->GetRibbons(&there);
      for (QORFOPRibbon* ribbon : there)
        if (ribbon->GetConvexity() == selected[i]->GetConvexity() && selected.AppendUnique(ribbon))
          far.push_back(ribbon->GetVertex(ribbon->GetVertex(0) == vertex));
    }
  }

  void SelectLoopOfTwo() {
    for (QORFOPRibbon* ribbon : _open) {
      if (!ribbon->IsSuitcaseCornerEnd(0) || !ribbon->IsSuitcaseCornerEnd(1)) continue;
      for (QORFOPRibbon* other : _open) {
        const bool along = other->GetVertex(0) == ribbon->GetVertex(0) && other->GetVertex(1) == ribbon->GetVertex(1);
        const bool back = other->GetVertex(0) == ribbon->GetVertex(1) && other->GetVertex(1) == ribbon->GetVertex(0);
        // The return ends the search with one ribbon selected, so the two that form the loop are
        // not rounded in one go.
        if (other != ribbon && (along || back)) return selected.Append(ribbon);
      }
    }
  }

  void SelectCornerAndStopped() {
    // One ribbon for each corner. The insertion is the last test, so a corner is taken only by a
    // ribbon whose other end is stopped.
    std::unordered_set<const QORFOPVertex*> taken;
    for (QORFOPRibbon* ribbon : _open)
      for (int end : {0, 1})
        if (ribbon->IsSuitcaseCornerEnd(end) && ribbon->IsEndOfType(1 - end, QORFOPStopped) &&
            taken.insert(ribbon->GetVertex(end)).second)
          selected.AppendUnique(ribbon);
  }

  QORListPtrQORFOPRibbon& selected;
  const PliesPlace& _place;
  const PliesSettings& _settings;
  const PliesState& _state;
  const QORFOPNet& _net;
  QORFOPChoice& _choice;
  QORListPtrQORFOPRibbon _open;  // those that have not failed
};

}  // namespace

QORFOPChoice SelectRibbonsToFillet(const PliesPlace& iPlace, const PliesSettings& iSettings, const PliesState& iState,
                                   const QORFOPNet& iNet, PliesPass iPass) {
  QORFOPChoice choice;
  // False only where the settings prefer the nominal radius and the pass is not by rules.
  // SetRibbonsInFillet then no longer goes down to the smallest radius of the range.
  choice.adapts = !iSettings.prefersNominal || iPass == PliesPass::ByRules;
  RibbonSelection(iPlace, iSettings, iState, iNet, choice).Run(iPass == PliesPass::ByRules);
  return choice;
}
