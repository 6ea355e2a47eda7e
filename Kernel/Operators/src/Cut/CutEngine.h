#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "Maths/Tolerance.h"
#include "Topology/ShapeHistory.h"

class BOPAlgo_PaveFiller;

namespace cutting {

/// Cuts bodies by each other and tells all about the pieces. Everything that splits, trims, imprints or merges stands
/// on it. Inputs are never touched; bodies count from 0, in the order given.
class Engine {
 public:
  enum Volumes {
    SkinsOnly,  // a solid is cut as its faces
    Divided     // solids are divided too, by faces of others that close inside them
  };
  /// A face, a free edge or a free vertex of a body after all cuts.
  struct Piece {
    TopoDS_Shape shape;   // oriented as its origin stands in the body; the very cell when nothing cut it
    TopoDS_Shape origin;  // cell of the body
  };
  /// A vertex, edge or face after all cuts, with the lowest cells of each body that carry it. Where it has carriers in
  /// several bodies, they meet.
  struct Place {
    TopoDS_Shape shape;
    std::map<int, QORShapes> carriers;
  };
  /// Where a piece lies against a cutter: on the side to which the oriented normals of a shell point, inside a solid,
  /// left of a wire; or behind, outside, right of it; or on it; or on both sides, where the cutter stops short.
  enum Side { Behind = -1, On = 0, Ahead = 1, Both = 2 };

  explicit Engine(QORShapes iBodies, Volumes iVolumes = SkinsOnly, double iResolution = QORResolution);
  ~Engine();
  /// For cutters that only lie near a body, like wires on a shell: the first trial has this tolerance already.
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }
  /// No second trial with a larger tolerance: beside narrow spline faces, that takes OCCT minutes.
  void TryOnce() { _once = true; }
  /// Nor any other trial: nothing comes out where section curves were lost.
  void TryQuickly() { _once = _quick = true; }
  /// Section curves that were lost are looked for only when asked, which takes as long as a third of a cut: mostly what
  /// comes out shows that all are there.
  void LookForLostLater() { _looksLater = true; }
  /// What finds the sections, where that is not OCCT's own filler.
  using MakeFiller = std::function<std::unique_ptr<BOPAlgo_PaveFiller>()>;
  void CutWith(const MakeFiller& iMakeFiller) { _makeFiller = iMakeFiller; }
  /// Lost section curves are found down to the resolution, not only those longer than 0.02.
  void FindShortSections() { _withShort = true; }
  /// Only these faces come near to another body. Boxes tell that else: they meet nearly all over where one body lies on
  /// the other like a layer.
  void LookOnlyAt(const QORShapes& iFaces) { _near = iFaces; }
  /// Section edges that end inside a face stay in it, with the face on both sides: none, those where the border of
  /// another face ends, or all.
  enum Slits { NoSlits, AtBorders, AllSlits };
  void KeepSlits(Slits iWhich = AllSlits) { _slits = iWhich; }
  /// For those who only ask where bodies meet: faces are cut only when some lie on each other.
  void LeaveFacesWhole() { _whole = true; }

  /// Exactly first; once more with the resolution as tolerance when section curves stop inside faces or slivers appear.
  /// False when nothing came out, with the reason in the faults.
  bool Run(const Message_ProgressRange& iProgress = Message_ProgressRange());
  const std::vector<QORShapeFault>& GetFaults() const { return _faults; }
  /// Goes over to the trial with more flaws, for those who could not use the better one. False when there is none.
  bool TakeWorse();
  /// Goes over to a trial with section curves that this one has lost. False when that gives back none.
  bool AddLost();

  const std::vector<Piece>& GetPieces(int iBody) const;
  QORShapes GetSolids(int iBody) const;  // divided
  const std::vector<Place>& GetPlaces() const;
  /// Null for edges and vertices of cells that are far from all other bodies.
  const Place* FindPlace(const TopoDS_Shape& iShape) const;
  /// The edges and vertices where two bodies meet.
  std::vector<const Place*> GetContacts(int iBody, int iOther) const;
  /// Ends of section curves inside faces of both bodies, where no curve should end.
  QORShapes GetOpenEnds(int iBody, int iOther) const;

  /// Number of the connected group of each piece of a body, from 0. Only the given cutters separate; none = all.
  std::vector<int> GetGroups(int iBody, const std::vector<int>& iCutters = {}) const;
  std::vector<Side> GetSides(int iBody, int iCutter) const;
  /// Of a face that lies in a face of the cutter: 1 when their normals agree, -1 when they are opposite. Else 0.
  int CompareNormals(const TopoDS_Shape& iPiece, int iCutter) const;
  /// Edges along which the cutter meets the body with one group of pieces on both sides: it stops short somewhere.
  QORShapes GetUnseparated(int iBody, int iCutter) const;

  /// What became of a cell: its pieces, or itself.
  QORShapes GetImages(const TopoDS_Shape& iCell) const;
  /// History of a result made of pieces. Cells of the bodies named go on in their pieces; every other new cell is made
  /// from the cells that carry it.
  QORShapeHistory GetHistory(const TopoDS_Shape& iResult, const std::set<int>& iBodies) const;

 private:
  struct Trial;
  /// Section curves that the intersection would lose come with it.
  std::shared_ptr<Trial> Try(double iTolerance, const QORShapes& iSections, const Message_ProgressRange& iProgress);
  std::shared_ptr<Trial> TryWithLost(double iTolerance, const Message_ProgressRange& iProgress);
  /// Null when that gives back none of them. Tells how many are missing in the end.
  std::shared_ptr<Trial> TryLostOf(const Trial& iTrial, double iTolerance, size_t& oMissing,
                                   const Message_ProgressRange& iProgress);
  bool IntersectNear(Trial& ioTrial, double iTolerance, const QORShapes& iSections,
                     const Message_ProgressRange& iProgress) const;
  bool Meets(const TopoDS_Shape& iShape, int iBody, const std::vector<int>& iCutters) const;

  QORShapes _bodies;
  Volumes _volumes;
  double _resolution, _tolerance = 0;
  MakeFiller _makeFiller;
  std::optional<QORShapes> _near;
  Slits _slits = NoSlits;
  bool _whole = false, _once = false, _quick = false, _withShort = false, _looksLater = false;
  std::shared_ptr<const Trial> _trial, _worse;
  std::vector<QORShapeFault> _faults;
};

}  // namespace cutting
