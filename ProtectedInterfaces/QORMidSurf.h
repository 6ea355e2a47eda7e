#pragma once
#include "Base/MessageTable.h"
#include "Base/Operator.h"
#include "Meshes/PolyMesh.h"

class QORBody;

inline const QORMessageKey QORMidSurfImpossible("TopOpInAllTopo_ERR_7505",
                                                "These two skins have no common middle: each must be one shell, and "
                                                "some part of it must face the other.");

/// A mesh midway between the two skins of a wall, where no exact surface is asked for. Parts of a skin that have
/// nothing opposite are left out.
///
///   std::unique_ptr<QORMidSurf> middle(QORCreateMidSurf(&data, factory, top, bottom));
///   middle->Run();
///   use(middle->GetMedianMesh());
class QORExport QORMidSurf : public QORVUXOperator {
  QORVUXDeclareMetaClass(QORMidSurf);

 public:
  /// How near the mesh keeps to the true middle, about; preset, and kept for 0 and less: 0.1 mm.
  virtual void SetAccuracy(double iLength) = 0;
  /// The operator's; null before the run. It faces from the first skin to the second.
  virtual QORIPolyMesh* GetMedianMesh() const = 0;
  /// Largest difference between the distances of a vertex to both skins.
  virtual double GetMaxDistance() const = 0;
  /// The same for each vertex of a mesh, in their order. The array is the caller's and ends by delete[].
  virtual int GetDistances(QORIPolyMesh* iMesh, double*& oDistances, int& oCount) = 0;

 protected:
  explicit QORMidSurf(QORGeoFactory* iFactory, QORExtGeoOperator* iExtension = 0)
      : QORVUXOperator(iFactory, iExtension) {}
};

QORExport QORMidSurf* QORCreateMidSurf(const QORTopData* iData, QORGeoFactory* iFactory, QORBody* iSkinA,
                                       QORBody* iSkinB);
