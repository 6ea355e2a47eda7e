#include "Hang/HangAhead.h"

#include <Message_ProgressScope.hxx>
#include <algorithm>

#include "Base/Error.h"
#include "Base/ParallelFor.h"
#include "Base/Thread.h"
#include "Hang/HangSkirt.h"

namespace hanging {

bool Ahead::Try::operator==(const Try& iOther) const {
  return hangs == iOther.hangs &&
         std::ranges::equal(walls, iOther.walls,
                            [](const TopoDS_Shape& a, const TopoDS_Shape& b) { return a.IsEqual(b); });
}

const Ahead::Made* Ahead::Find(const Try& iTry) const {
  const auto found = std::ranges::find(_made, iTry, &Made::tried);
  return found == _made.end() ? nullptr : &*found;
}

QORShapeOutcome Ahead::Incline(const TopoDS_Shape& iSolid, const Try& iTry, Budget& ioBudget,
                               const Message_ProgressRange& iProgress, const FindNext& iFindNext) {
  constexpr size_t kMost = 8;
  static const size_t cores = std::min(kMost, size_t(QORVUXParallelComputing::GetNbPhysicalCores()));
  if (!_solid.IsSame(iSolid)) {  // where tries succeed those made ahead are lost
    _most = std::max<size_t>(1, _most / 2);
    _made.clear();
    _solid = iSolid;
  } else if (!Find(iTry)) {
    _most = std::min(2 * _most, kMost);
  }
  Message_ProgressScope scope(iProgress, "Inclining walls", 2);
  if (const size_t most = std::min(_most, cores); most > 1 && !Find(iTry)) {
    std::vector<Try> next = iFindNext(most);
    next.insert(next.begin(), iTry);
    LookAhead(next, most, ioBudget, scope.Next());
    if (scope.UserBreak()) return {};
  }
  if (const Made* const made = Find(iTry); made && made->outcome && ioBudget.Repeat(made->budget))
    return *made->outcome;
  return InclinedTogether(iSolid, iTry.walls, _pull, iTry.hangs, ioBudget, scope.Next());
}

void Ahead::LookAhead(std::vector<Try> ioNext, size_t iMost, const Budget& iBudget,
                      const Message_ProgressRange& iProgress) {
  QORParallelFor(1, ioNext.size(), [&](size_t i) { ioNext[i].walls = _prepare(ioNext[i]); });
  std::vector<Made> made;  // the one at hand may be among those that follow, too
  for (const Try& one : ioNext)
    if (!one.walls.empty() && !Find(one) && made.size() < iMost &&
        std::ranges::find(made, one, &Made::tried) == made.end())
      made.push_back({one, iBudget.Fresh(), {}});
  Message_ProgressScope scope(iProgress, "Inclining walls", double(made.size()));
  std::vector<Message_ProgressRange> ranges;  // a scope gives them on one thread only
  for (size_t i = 0; i < made.size(); i++) ranges.push_back(scope.Next());
  QORParallelFor(0, made.size(), [&](size_t i) {
    Made& one = made[i];
    QORError* const error = VUXTkCompatCtx::Run([&] {
      one.outcome = InclinedTogether(_solid, one.tried.walls, _pull, one.tried.hangs, one.budget, ranges[i]);
    });
    if (error) error->Flush();
  });
  if (scope.UserBreak()) return;  // what was broken off has not failed
  for (Made& one : made)
    if (one.outcome) _made.push_back(std::move(one));
}

}  // namespace hanging
