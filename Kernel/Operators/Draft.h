#pragma once
#include <string>
#include <vector>

#include "Maths/PointVector.h"
#include "Topology/RecordFields.h"

/// A solid whose walls are inclined by an angle to the way it leaves its mold. Each wall turns about a level line: at
/// its top, so that matter is added below, or at its foot, so that it is removed above. Rounds and chamfers beside it
/// go with it.
///
///   QORWallDraft draft(factory, data, solid, QORMathDirection(0, 0, 1), 3, QORWallDraft::Add);
///   draft.KeepFace(foot);
///   draft.Run();
///
/// A wall is a face that is nowhere inclined enough and overhangs nowhere by more than the angle. What could not be
/// inclined is told by warnings.
class QORExport QORWallDraft : public QORTopOperator {
  QORVUXDeclareMetaClass(QORWallDraft);
  QORDeclareRecord();

 public:
  enum Mode { Add = 1, Remove = -1 };

  QORWallDraft(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, const QORMathDirection& iPulling,
               double iDegrees, Mode iMode = Add);
  void KeepFace(QORFace* iFace);  // a wall that stays as it is
  void KeepFaces(const QORListPtrQORFace& iFaces);
  int RunOperator() override;
  /// A wall that had to stay, and why.
  struct Left {
    QORFace* wall;
    std::string why;
  };
  const std::vector<Left>& GetLeft() const { return _left; }  // after the run

 private:
  QORBody* _solid;
  QORMathDirection _pulling;
  double _angle;
  int _mode;
  QORListPtrQORFace _kept;
  std::vector<Left> _left;
};

/// Between which slopes a face lies: cosines of the angles of its outward normals to a direction, 1 where it faces that
/// way, 0 where it stands upright.
struct QORFaceSlopes {
  double least, most;
};
/// Of some faces of a solid, in their order.
QORExport std::vector<QORFaceSlopes> QORMeasureSlopes(QORBody* iSolid, const QORListPtrQORFace& iFaces,
                                                      const QORMathDirection& iDirection);
