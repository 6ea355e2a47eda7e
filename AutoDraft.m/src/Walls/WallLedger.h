#pragma once
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Topology/Objects.h"

class QORVUXOutput;

/// What was tried with each wall of a solid, in order: why one stayed upright.
///
/// With the variables QORVUXDebug=1 and QORAutoDraftLedger=1 every run of the automatic draft prints it, the largest
/// walls that stay first:
///
///   Drafted along the pull: 3 of 50 walls stay, 14.5 of 120.7 mm²; these come first
///   wall 57 at (12.5, 0, 4), 30.2 mm²: stays, as an inclined wall would no longer meet the round beside it
///     turning in its place: an inclined wall would no longer meet the round beside it (face 61 at (14, 1, 4),
///     DraftEdges.cpp:104)
///     turning in its place: as wall 58 at (12, 8, 4), which turns about the same line: an inclined wall would lose
///     one of its borders
///     hanging from its borders: no inclined surface closes the part here
///
/// In a run by zones each wall has lines more, on what it hangs from and how it meets the walls beside it. Before the
/// walls stand the ways in which the whole part was tried.
class WallLedger {
 public:
  enum Maker { Turning, Hanging };  // in its place; new faces that hang from the wall's borders
  struct Attempt {
    Maker maker;
    std::string why;              // it did not do; empty where the wall was inclined
    bool isOfTime = false;        // nobody found out whether it can be done
    QORFace* inTheWay = nullptr;  // where that is known
    std::string where = {};       // in the kernel's code
    QORFace* keptBy = nullptr;    // the wall that could not turn, where this one turns about the same line
    bool operator==(const Attempt&) const = default;
  };
  /// The way from where the solid stands to where the caller's part does, for the places that are printed.
  explicit WallLedger(const QORMathTransformation& iToPart = {}) : _toPart(iToPart) {}

  void Add(QORFace* iWall, const Attempt& iAttempt);
  /// Faces with which nothing may have been tried, such as round ones: those that stay are told, too.
  void AddFaces(const QORListPtrQORFace& iFaces);
  /// How one of its zones meets others, in a run by zones.
  void AddZone(QORFace* iWall, const std::string& iZone) { _zones[iWall].insert(iZone); }
  /// A whole way to draft the part, by how much wall it leaves upright: the one that leaves the least is taken.
  void AddWay(const std::string& iName, double iAreaLeft) { _ways.push_back({iName, iAreaLeft}); }

  /// The first attempt that failed for a reason of geometry; null when there was none.
  const Attempt* FindRefusal(QORFace* iWall) const;
  /// Whether the last attempt was given up for the time that it would take.
  bool IsGivenUp(QORFace* iWall) const;
  /// What of a wall stays, and why; nothing where it is inclined. The warning tells the same, but calls a wall undercut
  /// that other faces of the result close in.
  struct Rest {
    std::string why;
    double area = 0;
  };
  void Print(const char* iTitle, const std::function<Rest(QORFace*)>& iFindRest, QORVUXOutput& ioOut) const;

 private:
  std::string PlaceOf(QORFace* iFace) const;

  QORMathTransformation _toPart;
  std::map<QORFace*, std::vector<Attempt>, QORCellLess> _attempts;
  std::map<QORFace*, std::set<std::string>, QORCellLess> _zones;
  std::vector<std::pair<std::string, double>> _ways;
};
