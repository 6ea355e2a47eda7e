#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <gp_Dir.hxx>

#include "Draft/Read/DraftProbe.h"
#include "Draft/Read/DraftSlopes.h"
#include "Offset/Model/OffsetModel.h"

namespace drafts {

constexpr double kLevel = 1e-4;  // heights of one line differ by less
constexpr double kPlumb = 1e-7;  // of the cosine between the pulling direction and what runs along it

/// A solid, with questions about how its faces lay before any of them moved. It knows of no draft but the pulling
/// direction: heights are measured along it, and a level line or plane is square to it.
class OldShape {
 public:
  OldShape(const TopoDS_Shape& iGiven, const offsets::Model& iRead, const gp_Vec& iUp, double iSize);

  offsets::Model solid;  // as it is to be
  TopoDS_Shape given;    // as it was

  double GetSize() const { return _size; }  // across
  double HeightOf(const gp_Pnt& iPoint) const { return gp_Vec(iPoint.XYZ()) * _up; }

 protected:
  /// Again after each change of the topology.
  void FindStars();

  int End(int iEdge, bool iLast) const { return solid.End(iEdge, iLast); }
  int Start(const offsets::Use& iUse) const { return solid.Start(iUse); }
  int Root(int iVertex) const { return solid.Root(iVertex); }
  int Across(int iEdge, int iFace) const { return solid.Across(iEdge, iFace); }
  std::set<int> GetNeighbours(const std::set<int>& iFaces) const { return solid.GetNeighbours(iFaces); }
  int RimOf(int iFace, int iOther) const;

  gp_Vec Level(const gp_Vec& iWay) const { return iWay - _up * (iWay * _up); }
  gp_Vec Outward(int iFace, const gp_Pnt& iPoint) const { return _old[iFace]->NormalNear(iPoint); }
  gp_Vec Across(int iEdge, int iFace, double iPlace) const;
  gp_Pnt MiddleOf(int iEdge) const;
  gp_Pnt MiddleOf(const TopoDS_Face& iFace) const;
  Slopes SlopesIn(int iFace, bool iIsFromBelow) const;
  double RadiusOf(int iFace) const;
  bool IsLevelPlane(int iFace) const;
  bool IsUprightRing(int iFace) const;
  bool LieOnOneSurface(int iFace, int iOther) const;

  struct Star {  // round a vertex
    std::vector<int> faces, edges;
  };
  /// Of all tries: places in the middle of old faces.
  using Middles = NCollection_DataMap<TopoDS_Shape, gp_Pnt, TopTools_ShapeMapHasher>;

  gp_Vec _up;
  double _size;
  std::vector<Sheet> _old;                  // the surfaces as they were; those of now are in the faces
  std::map<int, Sheet> _splines;            // of rounds that were recognised: they keep these unless they move
  std::vector<Star> _stars;                 // of each vertex
  std::vector<std::array<bool, 2>> _along;  // whether an edge runs along the border of each of its faces
  std::shared_ptr<Middles> _middles = std::make_shared<Middles>();
};

}  // namespace drafts
