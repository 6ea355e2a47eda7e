#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The steps of JoinMeeting, each in a file of its own. They pass on one list of parts: first the skins, then what grows
// beside them.
#include <memory>

#include "Cut/CutEngine.h"
#include "Meet/MeetingSkins.h"

namespace skins::meeting {

using cutting::Engine;

/// A body that takes part in the cut.
struct Part {
  enum Kind { Skin, Strip, Bridge, LedOn } kind;
  TopoDS_Shape shape;
  QORShapeHistory history = {};      // from the skins, for what was made here
  QORShapes from = {};               // border edges from which it was made
  std::vector<double> lengths = {};  // of a strip: by which each of them grew
  size_t bridge = 0;                 // of a bridge: its number
  size_t home = 0;                   // of a strip: the skin or bridge from which it grows
};

/// Border edges that hang together, each with the length by which it grows: their strips share the corners.
struct Reach {
  QORShapes edges = {};
  std::vector<double> lengths = {};
  void Add(const TopoDS_Shape& iEdge, double iLength) {
    edges.push_back(iEdge);
    lengths.push_back(iLength);
  }
};

// MeetingStrips.cpp.

/// What grows beyond some edges, cut off at the skin of the solid.
Part StripOver(const TopoDS_Shape& iSkin, const Reach& iReach, const TopoDS_Shape& iSolid,
               const Message_ProgressRange& iProgress);
/// All edges at once; where that fails, edge by edge.
void ExtrapolateConnectionSkins(const SkinMeeting& iMeeting, std::vector<Part>& ioParts, QORShapes& ioLeft,
                                const Message_ProgressRange& iProgress);

// MeetingBridges.cpp.

void AddBridges(const SkinMeeting& iMeeting, std::vector<Part>& ioParts, QORShapes& ioLeft);
/// Surfaces from borders that are led to where others meet. False when there are none.
bool AddLedBridges(const Engine& iEngine, const SkinMeeting& iMeeting, std::vector<Part>& ioParts, QORShapes& ioLeft);
/// A bridge between skins that grow beside it grows with them: else a slit would stay between it and what they reach.
/// Of those from the given part on.
void AddStripsOfBridges(const SkinMeeting& iMeeting, size_t iFirst, std::vector<Part>& ioParts,
                        const Message_ProgressRange& iProgress);

// MeetingLines.cpp.

/// Edges in which at least so many of these borders meet, which grow towards each other, or faces that they all cover.
QORShapes FindMeetings(const Engine& iEngine, const std::vector<Part>& iParts, const SkinMeeting::Bridge& iBorders,
                       TopAbs_ShapeEnum iKind, size_t iLeast = 2);
/// The stretch of a line that lies before a border, which may reach beyond its ends. Null where the border passes it
/// by.
TopoDS_Shape StretchBefore(const TopoDS_Shape& iLine, const TopoDS_Shape& iBorder);

// MeetingGaps.cpp.

/// Where skins grow towards each other in one surface, what grew ends in the middle of their gap, or at the border of
/// the one that stays: a wide one would go on beside a narrow one. These lines cut all of it.
void AddLinesInGaps(const Engine& iEngine, std::vector<Part>& ioParts);

// MeetingCut.cpp.

/// Null where they cannot be cut by each other.
std::unique_ptr<Engine> IntersectSkins(const std::vector<Part>& iParts, const SkinMeeting& iMeeting,
                                       const Message_ProgressRange& iProgress);
bool ResetCrossingBlends(const Engine& iEngine, const std::vector<Part>& iParts, SkinMeeting& ioMeeting);
void AddCutsLedOn(const Engine& iEngine, std::vector<Part>& ioParts);

// MeetingChoice.cpp.

bool GrowOnlyWhatReaches(const Engine& iEngine, const SkinMeeting& iMeeting, std::vector<Part>& ioParts,
                         const Message_ProgressRange& iProgress);
/// The pieces that stay.
QORShapes ChoosePieces(const Engine& iEngine, const SkinMeeting& iMeeting, const std::vector<Part>& iParts);

// MeetingHistory.cpp.

/// What has become of the skins in the result, and which of their borders have reached others.
void TellHistory(const Engine& iEngine, const SkinMeeting& iMeeting, const std::vector<Part>& iParts,
                 const QORShapes& iFaces, JoinedSkins& ioJoined);
/// A strip may have left a slit in a face and gone again.
void CloseVainSlits(QORShapes& ioFaces, JoinedSkins& ioJoined);
/// Faces and edges that go on in each other become one.
void Simplify(JoinedSkins& ioJoined);

// Questions that several of them ask (MeetingParts.cpp).

bool IsAmong(const TopoDS_Shape& iShape, const QORShapes& iList);
QORShapes ImagesBy(const QORShapeHistory& iHistory, const TopoDS_Shape& iCell);
bool Contains(const TopoDS_Shape& iShape, const TopoDS_Shape& iCell);
bool MeetAtEnds(const TopoDS_Shape& iEdge, const TopoDS_Shape& iOther);
bool TouchEachOther(const QORShapes& iEdges, const QORShapes& iOthers);
/// The skin or bridge that a body is, or from which it grows.
size_t HomeOf(const std::vector<Part>& iParts, size_t iBody);
bool IsOfBridge(const std::vector<Part>& iParts, const Part& iStrip);
/// The strips of a bridge and of a skin beside it.
bool GrowTogether(const std::vector<Part>& iParts, const Part& iStrip, const Part& iOther);
/// The border edge that an edge on its strip runs along: the nearest to its middle, for at corners all are as near.
TopoDS_Shape NearestOf(const QORShapes& iEdges, const TopoDS_Shape& iEdge);

}  // namespace skins::meeting
