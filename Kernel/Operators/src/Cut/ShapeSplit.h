#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Cut/CutEngine.h"

namespace cutting {

// Keys of faults that callers tell apart; their texts stand in CutMessages.cpp.
constexpr const char* kNotThrough = "TopOpInSplitNotThrough_ERR_6605";
constexpr const char* kIncompleteCut = "TopObInBoolIncompleteCut_ERR_4503";
constexpr const char* kImpossibleSplit = "TopObInBoolImpossibleSplit_ERR_4501";
constexpr const char* kUnclosedParts = "TopObInBoolDiscoFaces_ERR_4530";

/// What stays of a body that was cut. A piece is a connected part between cuts.
struct Choice {
  int side = 0;      // +1 where the normals of the cutter point (left of a wire), -1 the other side, 0 all
  QORShapes remove;  // cells of the body; pieces that hold one go
  QORShapes keep;    // when given, only pieces that hold one stay, also those that hold one to remove
  bool IsByCells() const { return !remove.empty() || !keep.empty(); }
};

/// Which pieces stay by the chosen cells, given the connected groups; empty when no piece holds a chosen cell. A cell
/// that was cut marks every piece with an image of it, one on the cut none.
std::vector<bool> ChosenByCells(const Engine& iEngine, int iBody, const std::vector<int>& iGroups,
                                const Choice& iChoice);

/// Part of a shell (or of the skin of a solid) on one side of a shell or of a wire lying on it. A cutter that stops
/// short is a fault; one that misses gives nothing.
QORShapeOutcome SplitShell(const TopoDS_Shape& iShell, const TopoDS_Shape& iCutter, const Choice& iChoice,
                           double iTolerance, const Message_ProgressRange& iProgress = Message_ProgressRange());

/// The same with a cutter that is grown tangentially when it stops short.
QORShapeOutcome SplitByProlonged(const TopoDS_Shape& iShell, const TopoDS_Shape& iCutter, const Choice& iChoice,
                                 double iTolerance, const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Two shells cut each other; what stays is joined along the common wire.
QORShapeOutcome TrimShells(const TopoDS_Shape& iFirst, const Choice& iChoice, const TopoDS_Shape& iSecond,
                           const Choice& iOther, const Message_ProgressRange& iProgress = Message_ProgressRange());

/// The same for shells that stop short: each is grown so far that it leaves the other.
QORShapeOutcome TrimProlonged(const TopoDS_Shape& iFirst, const Choice& iChoice, const TopoDS_Shape& iSecond,
                              const Choice& iOther, const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Part of a shell or wire inside a solid, its skin included, or outside.
QORShapeOutcome Relimit(const TopoDS_Shape& iBody, const TopoDS_Shape& iSolid, bool iInside,
                        const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Part of a solid on one side of a skin (0 = both), closed by the skin.
QORShapeOutcome SplitSolid(const TopoDS_Shape& iSolid, const TopoDS_Shape& iSkin, int iSide,
                           const Message_ProgressRange& iProgress = Message_ProgressRange());

/// By how much more than its tolerance a cut may miss, where it does not come out sound otherwise.
constexpr double kLoosest = 1e-2;

/// Faces and edges cut along the cutter; nothing goes, the pieces share the new edges.
QORShapeOutcome Imprint(const TopoDS_Shape& iBody, const TopoDS_Shape& iCutter, double iTolerance,
                        const Message_ProgressRange& iProgress = Message_ProgressRange(), double iLoosest = kLoosest);

/// The connected pieces into which wires cut a shell, each with its own history. Wires that stop inside a face leave a
/// slit in it.
std::vector<QORShapeOutcome> Pieces(const TopoDS_Shape& iShell, const TopoDS_Shape& iWires, double iTolerance,
                                    const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Runs of a wire between cuts by vertices, wires or shells, each a wire of its own in travel order. Behind a cut by a
/// vertex or wire comes the other side; the first piece is on side -1. Null with a fault when the cutter is off the
/// wire.
QORShapeOutcome SplitWire(const TopoDS_Shape& iWire, const TopoDS_Shape& iCutter, const Choice& iChoice,
                          double iTolerance, const Message_ProgressRange& iProgress = Message_ProgressRange());

/// A closed wire that starts and ends at a vertex on it, cut there when it lies inside an edge.
QORShapeOutcome StartedAt(const TopoDS_Shape& iWire, const TopoDS_Shape& iVertex, double iTolerance);

/// The cutter, grown tangentially so far that it leaves the body; nothing when it cannot grow.
QORShapeOutcome Prolonged(const TopoDS_Shape& iCutter, const TopoDS_Shape& iBody);

}  // namespace cutting
