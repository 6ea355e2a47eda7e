#pragma once
#include <memory>

#include "QORWallThicknessFace.h"

class QORWallThicknessCollidablePolyhedron;
class QORWallThicknessFrontierSupportSet;
class QORWallThicknessVolume;

/// Makes what all measures in a volume need: its faces by smooth components, and its walls as triangles.
class QORWallThicknessRoomCreator : public QOROracleObject {
 public:
  QORWallThicknessRoomCreator(QORTopOracle* iOracle, double iSag) : QOROracleObject(iOracle), _sag(iSag) {}
  /// The first half of step 0 is the mesh, the second one its faces.
  long CreateRoom(QORAutoBaseProgressBar& ioProgress, const QORWallThicknessVolume& iVolume,
                  std::unique_ptr<QORWallThicknessFrontierSupportSet>& oSupports,
                  std::unique_ptr<QORWallThicknessCollidablePolyhedron>& oCollidable);

 private:
  double _sag;
};

/// A volume of the body that is analysed, and what is made of it once for all measures.
class QORExport QORWallThicknessVolume : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessVolume);

 public:
  /// Raises an error that shows the places when its shells are not closed. The caller deletes it.
  static QORWallThicknessVolume* New(QORTopOracle* iOracle, QORBody* iBody, QORCell* iVolume);
  /// Tells of free edges in these shells, and of edges where more than two faces meet; null when they are closed.
  static QORTopOpInError* CreateErrorWithInfo(const QORListPtrQORShell& iShells, QORBody* iBody);
  ~QORWallThicknessVolume() override;

  const QORListPtrQORShell& GetShells() const { return _shells; }
  const QORWallThicknessCells& GetCells() const { return _cells; }
  /// Made when first asked for, as step 0 of the progress; they stay the volume's. Fails when a face cannot be meshed.
  long GetSupportsAndCollidable(QORAutoBaseProgressBar& ioProgress, double iSag,
                                QORWallThicknessFrontierSupportSet*& oSupports,
                                QORWallThicknessCollidablePolyhedron*& oCollidable);

 private:
  explicit QORWallThicknessVolume(QORTopOracle* iOracle);

  QORListPtrQORShell _shells;
  QORWallThicknessCells _cells;
  std::unique_ptr<QORWallThicknessFrontierSupportSet> _supports;
  std::unique_ptr<QORWallThicknessCollidablePolyhedron> _collidable;
};
