#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Draft by moving the topology: every wall gets an inclined surface, and its neighbours meet it anew. Each face keeps
// its neighbours, as in offsets, whose model this one holds.
//
//   Model model(solid, terms);   DraftKinds.cpp      a table of all kinds of faces that take part: what finds each,
//                                                    which surface it gets, and where that ends; who adds a kind adds a
//                                                    line
//                                DraftRead.h         finds them, and which walls turn about one line
//   model.Incline()              DraftSurfaces.h     the surfaces of today's try
//                                DraftBorders.h      which of them cross in each border
//                                DraftPlacing.h      new places of the vertices, and new edges
//   model.Foresee()              DraftForesight.cpp  whether its faces would be sound
//   model.Build()                DraftShape.cpp      the shape; cells that nothing has changed stay as they are
//
// Each class builds on the one before it, and knows none after it: OldShape, Roles, Surfaces, Borders, Placing, Model.
//
// Walls that no try can turn are given up by Tries::Leave (DraftTries.h). The ledger of a run names the line that has
// refused.
#include "Draft/DraftPlacing.h"
#include "Offset/Result/OffsetArrange.h"

namespace drafts {

constexpr char kNoStep[] = "no step could be built beside an inclined wall";
constexpr char kOpenStep[] = "a step beside an inclined wall would not close";

/// The inclined shape, or what would be wrong with it.
class Model : public Placing {
 public:
  Model(const TopoDS_Shape& iSolid, const Terms& iTerms);

  /// Whether the shape would be sound, as far as the borders of its faces tell; else the same chains are blamed.
  bool Foresee();
  /// The shape; null when a face of it is not sound, with its chains blamed.
  offsets::Built Build();

 private:
  // Its cells (DraftShape.cpp).
  void FindKept();
  bool Grows(int iFace) const;
  void BuildOwnEdge(int iEdge);
  Mark StartFace(int iFace, bool iStays);
  void BuildOwnFace(int iFace);
  std::vector<gp_Pnt2d> AddPCurve(const offsets::Face& iFace, const Mark& iMark, offsets::Edge& ioEdge);
  void JoinPrints(const offsets::Face& iFace, const offsets::Loop& iLoop, std::vector<std::vector<gp_Pnt2d>>& ioPrints);
  bool JoinSteps();
  bool IsOutside(int iSide, int iOther) const;

  // Whether they are sound.
  std::vector<char> FindSound() const;
  double MostGapOf(int iEdge) const;
  bool IsTightEdge(int iEdge) const;
  bool IsTight(int iFace) const;
  void BlameUnsound(const std::vector<char>& iIsSound, const std::vector<std::vector<gp_Pnt>>& iCrossings);
  void AddSpots(int iFace, const std::vector<gp_Pnt>& iCrossings);

  // What is known of that before (DraftForesight.cpp).
  void MeasureBorder(int iEdge);
  std::vector<std::vector<gp_Pnt>> FindCrossings(const std::vector<char>& iBut) const;
  bool LooksSound();
  bool StepsClose();

  std::vector<char> _keepsVertex, _keepsEdge, _keepsFace, _grows;
};

}  // namespace drafts
