#pragma once
// The lines in which the fillets of a shell will end on its smooth skins.
//
// The border of a skin is walked edge by edge. Each edge to round gives a row of contacts of its ball; rows of
// neighbours are cut where they cross. Where they do not, another edge comes in between, and the line goes round its
// fillet.
#include <array>
#include <functional>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "AutoBase/Objects.h"
#include "AutoBase/ShellHalves.h"
#include "Lines/FilletContact.h"

class QORAutoConstantFilletTool;
struct LaidBall;

struct SkinLine {
  QORAutoBasePolyLineSupport* support;
  bool isClosed;
  std::vector<FilletContact> contacts;
};

class SkinLines {
 public:
  SkinLines(QORAutoBaseAtomicOperation& iShell, const QORAutoConstantFilletTool& iTool);
  /// Line by line: all of them together need more memory than anything else of a preview. For blends both sides of an
  /// edge end across from each other, a little before a corner.
  void Draw(bool iForBlends, const std::function<void(SkinLine&&)>& iVisit);

  // On one skin, whatever the lines are.
  using Row = std::vector<FilletContact>;
  std::vector<const Row*> GetRows(const QORAutoBasePolyLineSupport* iSkin) const;  // a contact for each place of a ball
  /// Of the contacts in some rows the nearest to a point.
  static FilletContact FindNearest(const std::vector<const Row*>& iRows, const QORMathPoint& iPoint);

 private:
  struct Half : QORShellHalf {
    bool isBorder = false;  // of a skin
    Row row = {};
    Row drawn = {}, joint = {};      // what its neighbours leave of it, and what lies between it and the next one
    std::array<bool, 2> turns = {};  // at its start and end
  };
  struct Place {  // between two contacts of a row
    size_t before;
    double share;
  };

  void FindBorders(QORAutoBaseAtomicOperation& iShell);
  void RollBalls(QORBallRoller& ioRoller, const QORAutoConstantFilletTool& iTool);
  void Roll(Half& ioHalf, double iRadius, QORBallRoller& ioRoller);  // for its twin, too
  const Half& FindEnd(int iHalf, int Half::*iWay) const;  // the next border or the previous one, or a free edge
  int FindNeighbour(int iHalf, int Half::*iWay) const;    // the next or the previous one along the border; or -1
  SkinLine DrawLine(const std::vector<int>& iHalves, bool iIsClosed) const;
  void Join(int iBefore, int iAfter);
  void AddPointsInOpenCorners(int iHalf, Row& ioRow) const;
  void SetBack(Half& ioHalf);
  bool CutAtCrossing(Row& ioBefore, Row& ioAfter) const;
  void GoRound(const Half& iThird, Row& ioBefore, Row& ioAfter, Row& oBetween) const;
  const Half* FindThird(int iBefore, int iAfter) const;
  static Place FindNearest(const Row& iRow, const QORMathPoint& iPoint, double& oDistance);
  static void CutAt(Row& ioBefore, const Place& iLast, Row& ioAfter, const Place& iFirst);
  void FindRoom(double iResolution, double iRadius);  // the largest
  void ShareGrooves(QORBallRoller& ioRoller, double iResolution);
  /// Where a ridge and a notch are nearer to each other than their fillets need, a run mostly lays that of the notch
  /// first, and the ball of the ridge rolls over it.
  void RollOverSteps();
  std::set<std::pair<int, int>> FindSteps() const;  // notch and ridge
  std::set<const QORVertex*> FindNets() const;      // corners whose edges are laid at once
  enum class First { Notch, Ridge, Both };
  First FindFirst(int iNotch, int iRidge) const;  // which of them keeps its place
  /// Where neither ball finds a place on the wall, the first strip covers it. Mostly that is the notch's. But it is the
  /// ridge's where the notch runs all round a post or lacks room on its ground, too; and where one of them runs on past
  /// the other, if the ground ends at ridges, or the ridge among notches.
  bool RidgeCoversWall(int iNotch, int iRidge) const;
  bool IsRing(int iHalf) const;  // of ridges alone, or notches
  bool IsBetweenRidges(int iHalf) const;
  bool HasCornersOfRidges(int iRidge) const {
    return IsBetweenRidges(iRidge) && IsBetweenRidges(_halves[size_t(iRidge)].twin);
  }
  void RollOver(int iFirst, int iSecond, bool iMayStaySharp);  // the second one, where no ball lies against the first
  /// Where low walls have got their fillets before, other balls touch these.
  void LieOnLaid(const std::vector<LaidBall>& iLaid);
  /// A notch that comes after the ridges across both its walls lies on their fillets. Answers which do.
  std::set<int> RollBetween(const std::set<std::pair<int, int>>& iSteps);

  std::vector<Half> _halves;
  std::unordered_map<const QORFace*, QORAutoBasePolyLineSupport*> _supports;
};
