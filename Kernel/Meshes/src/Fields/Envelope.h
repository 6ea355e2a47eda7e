#pragma once
#include "Fields/NarrowGrid.h"

class QORSkinField;
class QORVUXProgressBar;

/// All places at one distance from a mesh.
class QOREnvelope {
 public:
  enum Part {
    OneSide,  // an open mesh gives an open skin that ends square above the old border
    Whole,    // a closed skin right round the mesh
    Thick     // round all between the mesh and that skin
  };
  /// The distance is positive towards the normals of the triangles. Details smaller than a cell are lost.
  QOREnvelope(const QORIPolyMesh& iMesh, double iDistance, double iCell, Part iPart = OneSide);
  int GetDepth() const;                     // the space round the mesh is 2 ^ depth cells wide
  double GetCell() const { return _cell; }  // finer than the one given where the distance asks for it
  /// The triangles are appended. They face as those of the mesh, those of closed skins to the outside.
  QORNarrowGrid::Result Run(QORIPolyMesh& ioSkin, QORVUXProgressBar* iProgress) const;
  /// How far the triangles of such a skin are off at most, between their corners too.
  double MeasureDeviation(const QORIPolyMesh& iSkin) const;
  using Measure = std::function<double(const QORMathPoint&, const QORMathPoint&, const QORMathPoint&)>;
  Measure MakeMeasure() const;  // the same for one triangle; it may outlive this
  /// Where each triangle of a closed skin belongs, by number.
  enum Side { OnMesh, OnOffset, Beside };
  std::vector<Side> FindSides(const QORIPolyMesh& iSkin) const;

 private:
  const QORIPolyMesh& _mesh;
  double _distance, _cell;
  Part _part;
  bool _tellsSides;

  QORNarrowGrid MakeGrid() const;
  void SettleBorder(const QORSkinField& iField, QORIPolyMesh& ioSkin) const;
  Side SideAt(const QORSkinField& iField, const QORMathPoint& iPoint) const;
  void Sharpen(const QORSkinField& iField, QORNarrowGrid& ioGrid) const;
  QORNarrowGrid::Result RunThick(QORIPolyMesh& ioSkin, const QORNarrowGrid::Progress& iGoesOn) const;
};
