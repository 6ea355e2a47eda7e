#pragma once
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Maths/LinePlaneFrame.h"
#include "Meshes/SkinMesh.h"
#include "Topology/Body.h"

namespace walls {
class StoodPart;
}

/// Two faces of a solid that look at each other through its matter.
struct QORWallPair {
  enum Kind {
    Even,     // one thickness all over
    Tapered,  // alike about one plane, as drafted walls are
    Uneven
  };
  QORFace* faces[2] = {};
  double seen[2] = {};                   // share of each face that has the other opposite
  double least = 0, most = 0, mean = 0;  // thickness, from surface to surface
  double area = 0;                       // of the middle between them
  Kind kind = Uneven;
  QORMathPlane middle;  // of a tapered pair
  /// False: rims that face each other, feet of ribs, strokes between letters, lumps.
  bool isWall = false;
};

/// One side of a sheet: faces that go on into each other as walls, not over a rim.
struct QORWallSide {
  std::vector<QORFace*> faces;
  std::vector<int> pairs;  // positions in QORWalls::GetPairs, from 0
};

/// The walls of a solid: which faces face each other, how far apart they are, and which side carries the middle.
///
///   const auto walls = QORWalls::Of(solid);
///   for (const QORWallPair& pair : walls->GetPairs()) if (pair.isWall) use(pair);
class QORExport QORWalls {
 public:
  /// Read once for each solid and kept as long as somebody holds it.
  static std::shared_ptr<const QORWalls> Of(QORBody* iSolid);
  /// The same from a copy that stands the same however the solid lies, in whatever order its file lists its faces and
  /// in all units. All answers speak of the solid itself.
  static std::shared_ptr<const QORWalls> OfStoodUp(QORBody* iSolid);

  const std::vector<QORWallPair>& GetPairs() const { return _pairs; }
  /// Share of the volume that lies between walls.
  double GetExplained() const { return _explained; }
  /// Whether they are the flanges and legs of a block, and not what the solid is made of.
  bool HasFewWalls() const;
  /// The sides that carry the middles: never both sides of a pair, faces that are wall all over first.
  const std::vector<QORWallSide>& GetSides() const { return _sides; }

  /// Of a face of the solid, by its triangles: as good as they are, and known already.
  double GetArea(QORFace* iFace) const;

  /// The triangles by which the solid was read, for questions on what is near.
  const QORSkinMesh& GetSkin() const { return *_skin; }

  /// For the kernel's own operators: all that was read, where it was, with faces by their ranks.
  const walls::StoodPart& GetStoodPart() const { return *_part; }

 private:
  QORWalls(QORBody* iSolid, bool iIsStood);
  static std::shared_ptr<const QORWalls> Find(QORBody* iSolid, bool iIsStood);

  QORWatched<QORBody> _solid;
  std::shared_ptr<const walls::StoodPart> _part;
  std::shared_ptr<const QORSkinMesh> _skin;
  std::vector<QORWallPair> _pairs;
  std::vector<QORWallSide> _sides;
  double _explained = 0;
};
