#pragma once
// Wall thickness: the place to begin reading.
//
// The surface of each solid is meshed, and at each vertex of the mesh the wall is measured: by the largest sphere that
// fits into the matter there, or by a ray along the normal. The result is that mesh with its thicknesses.
//
// The steps of a run, in their order (RunOperator in QORTopWallThickness3DImpl.cpp):
//
//   NewGlobalAnalysisDomain  QORWallThicknessAnalysis.cpp    the solids of the body; those with gaps are refused
//                                                            (QORWallThicknessVolume.cpp)
//   AnalyseVolume            QORWallThicknessAnalysis.cpp    for each of them:
//     CreateRoom             QORWallThicknessVolume.cpp      once for all measures: its components
//                                                            (QORWallThicknessFrontierSupportSet.cpp), and all its
//                                                            faces as triangles, for spheres and rays to meet
//                                                            (QORWallThicknessCollidablePolyhedron.cpp)
//     CreatePolyhedron       QORWallThicknessPolyhedron.cpp  the mesh of a component, at whose vertices is measured
//     MeasurePolyhedra       QORWallThicknessSphereMethod.cpp, QORWallThicknessRayMethod.cpp
//     BuildResultFaces       QORWallThicknessAnalysis.cpp    what the caller gets
//
// Where to change
//   how a single place is measured       QORWallThicknessMeasure.cpp
//   how fine the meshes are              QORWallThicknessComputeDefaultSag, …MaxLength in QORWallThicknessAnalysis.cpp
//   what is no wall but a corner         IsInCorner in QORWallThicknessFrontierSupportSet.cpp
//   a further method                     derive QORWallThicknessMethod, and make it in RunOperator
//
// What the terms mean stands in TERMS.md, under Wall thickness.
#include <memory>

#include "Base/Configuration.h"
#include "Persistence/PersistentBody.h"
#include "QORTopWallThickness.h"
#include "QORWallThicknessAnalysis.h"

/// What all implementations have: the result, until the caller takes it.
class QORTopWallThicknessImpl : public QORExtTopOperator {
 public:
  using QORExtTopOperator::QORExtTopOperator;
  QORWallThicknessPolyhedralBody* DetachResultingPolyhedralBody() { return _polyhedralBody.release(); }

 protected:
  std::unique_ptr<QORWallThicknessPolyhedralBody> _polyhedralBody;
};

/// What the runs of one operator share: a second one with the same settings starts measuring at once.
class QORWallThicknessRunContext {
 public:
  QORTopOracle* GetOracle() const { return _oracle.get(); }  // null before the first run
  QORTopOracle* GetOrCreateOracle(QORGeoFactory* iFactory, const QORTopData& iData);
  QORWallThicknessGlobalAnalysisDomain* GetOrCreateGlobalDomain(QORBody* iBody, double iSag, double iMaxLength);
  void Forget() { _domain.reset(); }

 private:
  QORVar<QORSoftwareConfiguration> _configuration;
  std::unique_ptr<QORPersistentCellFactory> _names;
  std::unique_ptr<QORAutoBaseThreadContext> _thread;
  std::unique_ptr<QORTopOracle> _oracle;
  QORBody* _body = nullptr;  // that of the domain
  std::unique_ptr<QORWallThicknessGlobalAnalysisDomain> _domain;
};

class QORTopWallThickness3DImpl : public QORTopWallThicknessImpl {
  QORVUXDeclarePool(QORTopWallThickness3DImpl);

 public:
  using MethodType = QORTopWallThickness3D::MethodType;

  QORTopWallThickness3DImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
      : QORTopWallThicknessImpl(iFactory, iData), _body(iBody) {}
  void SetMethod(MethodType iMethod) { _method = iMethod; }
  MethodType GetMethod() const { return MethodType(_method); }
  void SetTessellationSettings(double iSag, double iMaxLength);

  int RunOperator() override;
  int Is_PolyInputs_Allowed() override { return 1; }
  void RequireDefinitionOfInputAndOutputObjects() override;

  // Recording.
  void Describe(QORRecordFields& ioFields);
  void WriteOutputExt(QORVUXStream& ioStream) override;
  unsigned char ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void DumpExt(QORVUXOutput& ioOut) override;
  void DumpOutputExt(QORVUXOutput& ioOut) override;
  void CheckInputExt(QORVUXOutput& ioOut) override;
  using QORTopWallThicknessImpl::DumpOutputExt;

 private:
  const QORBody_var _body;
  int _method = QORTopWallThickness3D::SphereMethod;
  bool _automaticSag = true, _automaticMaxLength = true;
  double _sag = 0, _maxLength = 0;
  QORWallThicknessRunContext _context;
  bool _isRunning = false;  // also after a run that failed
};
