#pragma once
#include <memory>

#include "QORWallThicknessFace.h"

class QORWallThicknessCollidablePolyhedron;
class QORWallThicknessFrontierSupportSet;

/// A volume of the body that is analysed, and what is made of it once for all measures.
class QORExport QORWallThicknessVolume : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessVolume);

 public:
  /// Raises an error that shows the places when its shells are not closed. The caller deletes it.
  static QORWallThicknessVolume* New(QORTopOracle* iOracle, QORBody* iBody, QORCell* iVolume);
  /// Raises an error that tells of free edges in these shells, and of edges where more than two faces meet.
  static void CheckClosed(const QORListPtrQORShell& iShells, QORBody* iBody);
  ~QORWallThicknessVolume() override;

  const QORListPtrQORShell& GetShells() const { return _shells; }
  const QORWallThicknessCells& GetCells() const { return _cells; }
  /// Made when first asked for; they stay the volume's. Fails when a face cannot be meshed.
  long GetSupportsAndCollidable(double iSag, QORWallThicknessFrontierSupportSet*& oSupports,
                                QORWallThicknessCollidablePolyhedron*& oCollidable);

 private:
  explicit QORWallThicknessVolume(QORTopOracle* iOracle);

  QORListPtrQORShell _shells;
  QORWallThicknessCells _cells;
  std::unique_ptr<QORWallThicknessFrontierSupportSet> _supports;
  std::unique_ptr<QORWallThicknessCollidablePolyhedron> _collidable;
};
