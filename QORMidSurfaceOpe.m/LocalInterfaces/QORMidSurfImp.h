#pragma once
#include <memory>
#include <optional>
#include <vector>

#include "QORMidDistMeshTools.h"
#include "QORMidSurf.h"

/// The mesh of the smaller skin, each vertex moved until it is as far from one skin as from the other.
class QORMidSurfImp : public QORMidSurf {
 public:
  QORMidSurfImp(const QORTopData* iData, QORGeoFactory* iFactory, QORBody* iSkinA, QORBody* iSkinB);
  int RunOperator() override;
  void SetAccuracy(double iLength) override {
    if (iLength > 0) _accuracy = iLength;
  }
  QORIPolyMesh* GetMedianMesh() const override { return _median; }
  double GetMaxDistance() const override { return _maxDistance; }
  int GetDistances(QORIPolyMesh* iMesh, double*& oDistances, int& oCount) override;

 private:
  enum Code {  // of the steps
    Done = 0,
    NotOneDomain = 1,
    NoShell = 3,
    NothingOpposite = 200,
    Missing = 666
  };
  struct Skin {
    QORBody* body;
    std::unique_ptr<QORMidDistMeshTools> tool;
    double area = 0;
    double least = 0, most = 0;  // distances to the other skin
    bool isReversed = false;     // faces away from it
  };

  int InitInput();
  int InitDistances();
  int TessellateBody(QORBody* iBody, double iSag, QORVar<QORIPolyMesh>& oMesh,
                     QORTessPolyMeshVertexAttributeLayer& ioOnFaces) const;
  int CheckOrientation(Skin& ioSkin, const Skin& iOther) const;
  int MoveMidway();
  int CheckMidMeshAccuracy(const QORIPolyMesh* iMesh, std::vector<double>& oDistances);
  int CheckReturnCode(int iCode) const;

  const QORTopData _data;
  Skin _skins[2];
  double _accuracy, _maxDistance;
  QORVar<QORIPolyMesh> _median;
  std::vector<double> _distances;  // of its vertices
};
