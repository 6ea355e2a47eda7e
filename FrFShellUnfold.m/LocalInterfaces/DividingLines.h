#pragma once
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "Maths/PointVector.h"
#include "Topology/Body.h"
#include "UnfoldMesh.h"

/// Faces that keep borders of a shell apart, since no edge leads across them, such as a ring; and lines along which
/// they can be divided, so that edges do.
class DividingLines {
 public:
  /// `iToJoin`: vertices on the borders that need a way to each other.
  DividingLines(const UnfoldMesh& iMesh, QORBody* iShell, const std::vector<QORVertex*>& iToJoin);

  QORListPtrQORCell GetFaces() const;  // all of them when none is in the way
  /// On these faces, all in one body: two across each from vertex to vertex, where it is narrowest, as a single slit
  /// would divide nothing. Null when there is none.
  QORBody* CreateLines(QORSoftwareConfiguration* iConfiguration) const;

 private:
  using Place = std::pair<QORMathPoint, QORMathVector>;  // with the normal of the face
  using Group = QORVertex*;                              // of vertices that edges join, by one of them
  struct Ring {
    QORFace* face;
    std::vector<Group> groups;  // that it keeps apart, and that need a way
    struct Point {
      Group group;
      Place place;
      bool isEnd;  // of edges: there a tear can go on
    };
    std::vector<Point> border;
  };
  struct Cut {
    QORFace* face;
    QORMathPoint from, to;
    QORMathVector normal;
    Group group;           // to which it leads
    bool isWhole = false;  // on to the other end of the face
  };
  const UnfoldMesh& _mesh;
  QORBody* _shell;
  std::map<QORVertex*, Group, QORCellLess> _groups;
  std::vector<Ring> _rings;

  Group GroupOf(QORVertex* iVertex);
  void FindRings();
  void LeaveOutDeadEnds(const std::vector<QORVertex*>& iToJoin);
  void ReadBorders();
  static std::optional<Cut> FindCut(const Ring& iRing, const std::set<Group, QORCellLess>& iJoined, const Cut* iOther);
  QORListPtrQORCell FindWay(const Cut& iCut, const QORListPtrQORCell& iSection) const;
  static void AppendCuts(const Ring& iRing, std::vector<Cut>& ioCuts);
  void AppendSection(const Cut& iCut, QORSoftwareConfiguration* iConfiguration, QORListPtrQORCell& ioEdges,
                     QORListPtrQORBody& ioBodies) const;
};
