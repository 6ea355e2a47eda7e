#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>

#include "Middle/Sides/Meeting.h"
#include "Walls/Sides.h"

namespace middles {

/// The surface midway between the sides of one wall or of several in line, and where on it they lie.
struct WallSheet {
  Foot surface;
  double thickness = 0;  // greatest of its walls
  std::vector<int> pairs;
  double low[2], high[2];  // in parameters; over a closed surface the turn begins where there is no wall
};

/// All walls of a solid whose middles are planes, cylinders, cones, spheres or tori, each surface once.
class WallSheets {
 public:
  explicit WallSheets(const walls::Sides& iSides);

  const std::vector<WallSheet>& GetAll() const { return _sheets; }
  /// Pairs of faces whose middle is free-form: they have no sheet.
  const std::vector<int>& GetOthers() const { return _others; }
  /// Those of them that have their middle elsewhere already.
  void SetTaken(const std::vector<int>& iPairs) { _taken.insert(iPairs.begin(), iPairs.end()); }
  double GetThickness() const { return _usual; }  // of half the walls
  /// Where the sheet of a bend touches the next one, for an edge of the solid along which they go on into each other:
  /// the sides of a bend need not begin above each other. Else null; empty where another edge stands for it.
  const TopoDS_Edge* FindContact(const TopoDS_Shape& iEdge) const { return _contacts.Seek(iEdge); }
  const walls::Pairing& GetPairing() const { return _pairing; }
  /// Faces of the solid that may cut this one.
  std::vector<int> FacesNear(const TopoDS_Face& iFace) const;

  /// What the solid is at a place of a sheet.
  enum Kind { Outside, Own, Foreign, Matter };
  Kind At(int iSheet, const gp_XYZ& iPlace, const gp_XYZ& iNormal, double* oThickness = nullptr) const;
  /// Whether a place lies in the matter, and not nearer to the skin than so.
  bool IsInside(const gp_XYZ& iPlace, double iDeep = 0) const;

 private:
  void Add(int iPair, const Handle(Geom_Surface) & iSurface, const std::vector<gp_XYZ>& iMiddles);
  void AddContacts(const walls::Pair& iPair, const Handle(Geom_Surface) & iSurface, int iBend);
  void Enlarge(int iSheet, int iPair, const std::vector<gp_XYZ>& iMiddles);
  void ReachBorders(WallSheet& ioSheet, const walls::Pair& iPair) const;
  void UniteRound(const std::vector<std::vector<gp_XYZ>>& iMiddles);
  void CentreFacets();
  int FindThrough(const std::vector<gp_XYZ>& iMiddles, double iPlay) const;
  bool IsMeeting(int iPair, const std::vector<gp_XYZ>& iMiddles) const;
  int FindSame(const WallSheet& iSheet, const std::vector<gp_XYZ>& iMiddles) const;

  const walls::Pairing& _pairing;
  std::vector<Bnd_Box> _boxes;  // of the faces of the solid
  std::vector<WallSheet> _sheets;
  std::vector<int> _ofPair, _others;
  std::set<int> _taken;
  NCollection_DataMap<TopoDS_Shape, TopoDS_Edge, TopTools_ShapeMapHasher> _contacts;  // by edge of the solid
  double _usual = 0;
};

}  // namespace middles
