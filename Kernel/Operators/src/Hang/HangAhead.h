#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>
#include <optional>
#include <vector>

#include "Hang/HangPairs.h"
#include "Hang/HangWalls.h"

namespace hanging {

/// Most tries to incline walls fail and leave the solid as it was, so it is known what comes next: all cores try that
/// at the same time. What comes of a try counts when its turn has come, as if it had been made then.
class Ahead {
 public:
  struct Try {
    QORShapes walls;
    bool hangs;
    bool operator==(const Try& iOther) const;
  };
  /// Up to so many tries that follow while all fail, the next one first.
  using FindNext = std::function<std::vector<Try>(size_t iMost)>;
  /// The walls as they stand when the turn of a try has come. Called on any core.
  using Prepare = std::function<QORShapes(const Try& iTry)>;

  Ahead(const Pull& iPull, Prepare iPrepare) : _pull(iPull), _prepare(std::move(iPrepare)) {}

  /// As InclinedTogether.
  QORShapeOutcome Incline(const TopoDS_Shape& iSolid, const Try& iTry, Budget& ioBudget,
                          const Message_ProgressRange& iProgress, const FindNext& iFindNext);

 private:
  struct Made {
    Try tried;
    Budget budget;
    std::optional<QORShapeOutcome> outcome;  // none where it has failed in another way: that has to come up in its turn
  };
  const Made* Find(const Try& iTry) const;
  void LookAhead(std::vector<Try> ioNext, size_t iMost, const Budget& iBudget, const Message_ProgressRange& iProgress);

  const Pull& _pull;
  const Prepare _prepare;
  TopoDS_Shape _solid;  // on which these were tried
  std::vector<Made> _made;
  size_t _most = 1;  // at once: more where the last ones have failed
};

}  // namespace hanging
