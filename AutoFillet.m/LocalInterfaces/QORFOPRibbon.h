#pragma once
// What the fillet on plies sees of a body: chains of sharp edges that are rounded as one piece, and the vertices where
// they meet.
//
//     ribbon ────────●──────── ribbon      a vertex with four ribbon ends; across it ribbon 1 goes on into ribbon 3
//                    │
#include <vector>

#include "Base/CellLists.h"
#include "Base/ObjectModel.h"
#include "Maths/PointVector.h"

class QORFOPRibbon;
class QORFOPVertex;
class QORSoftwareConfiguration;
class QORVUXOutput;

QORDeclareListPtr(QORFOPRibbon);
QORDeclareListPtr(QORFOPVertex);

/// How easily a ribbon can stop at an end; an end of one type is also of all later ones.
enum QORFOPEndType {
  QORFOPClosed = 0,         // it ends where it began
  QORFOPStopped = 1,        // at a free border, where its faces become tangent, or at a ribbon of the other convexity
  QORFOPPrereq = 2,         // the others there need this one rounded first
  QORFOPSuitcaseCorner = 3  // three ribbons of one convexity
};

/// A chain of sharp edges of one convexity from one vertex to another. End 0 is its start, end 1 its end.
class QORFOPRibbon : public QORVUXVirtual {
  QORVUXDeclarePool(QORFOPRibbon);

 public:
  /// Edges in chain order. Enters itself at both vertices, which may be one.
  QORFOPRibbon(QORBody* iBody, const QORListPtrQOREdge& iEdges, QORFOPVertex* iStart, QORFOPVertex* iEnd,
               short iConvexity);

  const QORListPtrQOREdge& GetEdges() const { return _edges; }
  short GetConvexity() const { return _convexity; }  // 1 convex, -1 concave
  QORBody* GetBody() const { return _body; }
  double GetLength() const { return _length; }
  QORFOPVertex* GetVertex(int iEnd) const { return _vertices[iEnd]; }
  QOREdge* GetEndEdge(int iEnd) const { return _edges[iEnd ? _edges.Size() : 1]; }
  bool SharesEdges(const QORListPtrQOREdge& iEdges) const;
  /// Balls of this radius stay on the faces beside it.
  bool NeedsNoKeepEdge(double iRadius, QORSoftwareConfiguration* iConfiguration) const;

  bool IsEndOfType(int iEnd, int iType) const;
  bool IsPrereqEnd(int iEnd) const;
  bool IsSuitcaseCornerEnd(int iEnd) const;
  bool IsSixRibbonEnd(int iEnd) const;
  bool IsCrossingEnd(int iEnd) const { return GetCrossingRibbon(iEnd); }
  /// The ribbon straight across a vertex with four ends, or null, and which of its ends lies there.
  QORFOPRibbon* GetCrossingRibbon(int iEnd, int* oEnd = 0) const;
  QORFOPRibbon* GetMeetingRibbon(int iEnd) const;  // the only other one there, of the other convexity; or null

  /// Order for reproducible runs: by length, number of edges, convexity, place.
  static int Compare(QORFOPRibbon* iFirst, QORFOPRibbon* iSecond);
  static void SetCommonCentre(const QORListPtrQORFOPRibbon& iRibbons);
  /// At a vertex where ribbons of both convexities meet end to end: 1 or 2 when the side face of that one has a convex
  /// corner there, so that this one is to be rounded first; 0 undecided.
  static int FindConvexSide(QORSoftwareConfiguration* iConfiguration, QORBody* iBody, QORVertex* iVertex,
                            QOREdge* iFirst, QOREdge* iSecond);

 private:
  QORListPtrQOREdge _edges;
  QORFOPVertex* _vertices[2];
  short _convexity;
  QORBody* _body;
  double _length = 0;
  QORMathPoint _centre, _commonCentre;
};
QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORFOPRibbon& iRibbon);

/// A vertex at which ribbons end. A ribbon that is closed there has two entries.
class QORFOPVertex : public QORVUXVirtual {
  QORVUXDeclarePool(QORFOPVertex);

 public:
  QORFOPVertex(QORBody* iBody, QORVertex* iVertex, bool iIsOnBorder)
      : _body(iBody), _vertex(iVertex), _isOnBorder(iIsOnBorder) {}
  QORVertex* GetVertex() const { return _vertex; }
  int GetRibbons(QORListPtrQORFOPRibbon* ioRibbons = 0) const;  // the number of entries
  void AddRibbonEnd(QORFOPRibbon* iRibbon, int iEnd);

  double GetFaceAngle(const QORFOPRibbon* iRibbon) const;  // between its faces here, 0 = smooth
  bool IsFreeEnd(const QORFOPRibbon* iRibbon) const;       // on a border, alone
  bool IsComplex() const;                                  // more ends than fillets alone can close
  bool IsSuitcaseCorner() const;
  /// The ribbon has one convexity, all others here have the other one: with it rounded they go on smoothly.
  bool IsPrereq(const QORFOPRibbon* iRibbon) const;
  QORFOPRibbon* GetOppositeRibbon(const QORFOPRibbon* iRibbon);  // of four, or null
  QORFOPRibbon* GetMeetingRibbon(const QORFOPRibbon* iRibbon) const;
  bool CheckSixRibbons(const QORFOPRibbon* iRibbon);  // both neighbours are of the other convexity and as long
  /// Two convex and two concave ribbons that do not run on smoothly, and a ball fits at each of them.
  bool CheckFourRibbons(double iRadius, QORSoftwareConfiguration* iConfiguration) const;

 private:
  struct Entry {
    QORFOPRibbon* ribbon;
    int end;
    double faceAngle;
    int position = 0;  // round the vertex, from 1; 0 not found
  };
  const Entry* Find(const QORFOPRibbon* iRibbon) const;  // its first one, or null
  int Count(short iConvexity) const;
  void SortRibbonsAround();
  QORFOPRibbon* At(int iPosition) const;  // going round; null when there is none

  QORBody* _body;
  QORVertex* _vertex;
  bool _isOnBorder, _isSorted = false;
  std::vector<Entry> _entries;
};
