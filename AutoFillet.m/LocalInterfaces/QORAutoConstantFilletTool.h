#pragma once
// What makes a run of the engine a fillet: radii, faces and partings, and the objects of its own kind.
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "AutoBase/Dressmaker.h"
#include "AutoBase/SupportConnexion.h"
#include "AutoBase/Tool.h"

class QORAutoFilletParting;

class QORExport QORAutoConstantFilletTool : public QORAutoTool {
  QORVUXDeclareMetaClass(QORAutoConstantFilletTool);

 public:
  explicit QORAutoConstantFilletTool(QORTopOracle* iOracle);
  ~QORAutoConstantFilletTool() override;

  // What the engine asks for.
  QORAutoWorkBodyCreator* CreateWorkBodyCreator() override;
  /// Null for an operation whose supports are not linked.
  QORAutoBaseFrontiersExtractor* PrepareAtomicOperation(QORAutoBaseAtomicOperation* iOperation) override;
  QORAutoBuildableObjectsGenerator* CreateGenerator() override;
  QORAutoBasePolyLineExtractCouple* CreatePolyLineExtractCouple(QORAutoBasePolyPointCouple* iModel) override;
  void ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) override;
  QORAutoOpConstructionContext* CreateConstructionContext(QORAutoBaseThreadContext* iContext) override;
  QORAutoConstantFilletTool* GetAsAutoConstantFilletTool() override { return this; }
  /// Which supports of a shell meet, and with what radii; null when none do. The caller's.
  QORAutoBasePolyLineSupportConnexion* CreateSupportConnexion(QORAutoBaseAtomicOperation* iOperation,
                                                              QORPersistentBody* iBody);
  /// Warns of walls on both sides of these supports that are nearer to each other than two radii.
  void WarnOfWallsAcross(QORAutoBaseAtomicOperation* iOperation, const QORListPtrQORAutoBasePolyLineSupport& iSupports);

  // Radii. Those of single edges come after the others.
  void SetRadii(double iConvex, double iConcave, double iTolerance);
  void SetRadData(const QORListValQORAutoFilletRadiusData& iRadii);
  const QORListValQORAutoFilletRadiusData& GetRadData() const { return _edgeRadii; }
  /// The edges to round, each with the radius that it gets; without them, all sharp ones. Others stay as they are.
  void SetEdges(const QORListValQORAutoFilletRadiusData& iEdges);
  double GetRadiusOf(QOREdge* iEdge, int iConvexity) const;  // 0: it stays sharp
  double GetConvexRadius() const { return _convex; }
  double GetConcaveRadius() const { return _concave; }
  double GetTolerance() const { return _tolerance; }
  double GetMinRadius() const { return _least; }  // of all edges
  double GetMaxRadius() const { return _most; }
  double GetQuarterMinRadius() const;
  double GetHalfMaxRadius() const;

  // Which part of the body it is about. Faces that stay as they are: SetFaces.
  void SetOnlyFaces(const QORListPtrQORPersistentFace& iFaces) { _onlyFaces = iFaces; }
  void SetRemoveFaces(const QORListPtrQORPersistentFace& iFaces) { _removeFaces = iFaces; }
  void SetPartings(const std::vector<QORAutoFilletParting*>& iPartings) { _partings = iPartings; }
  const QORListPtrQORPersistentFace& GetOnlyFaces() const { return _onlyFaces; }
  const QORListPtrQORPersistentFace& GetRemoveFaces() const { return _removeFaces; }
  const std::vector<QORAutoFilletParting*>& GetPartings() const { return _partings; }
  bool IsRemovedFaceSupport(const QORAutoBasePolyLineSupport* iSupport) const;
  void AppendExtrapolatedKeepFace(QORPersistentFace* iFace) { _extrapolatedKeepFaces.Append(iFace); }

  // Options; each answers what holds now. Null only asks.
  bool UseBlendForLinearZones(const bool* iOn = nullptr);
  bool FitTrimRibbon(const bool* iOn = nullptr);
  bool UseEnhancedHardZonesManagement(const bool* iOn = nullptr);
  void SetMinRadiusForCheck(double iRadius) { _checksCurvature = true, _warningRadius = iRadius; }
  void SetFatalMinRadiusForCheck(double iRadius) { _refusesCurvature = true, _failureRadius = iRadius; }
  void SetSmoothFrontiers(bool iOn) { _smoothFrontiers = iOn; }
  QORHardZoneSubdivisionSpec* GetHardZoneSubdivisionSpec();  // with the size of this run

 private:
  bool HasEdgeRadii() const;  // whether the version of the run lets edges have radii of their own

  double _convex = 0, _concave = 0, _tolerance = 0, _least = 0, _most = 0;
  QORListValQORAutoFilletRadiusData _edgeRadii;
  std::optional<std::unordered_map<unsigned, double>> _edges;  // radii by tag
  bool _usesBlend = false, _fitsTrimRibbon = false, _enhancesHardZones = false, _smoothFrontiers = false;
  bool _checksCurvature = false, _refusesCurvature = false;
  double _warningRadius = 0, _failureRadius = 0;
  QORListPtrQORPersistentFace _removeFaces, _onlyFaces, _extrapolatedKeepFaces;
  QORListPtrQORAutoBasePolyLineSupport _removedFaceSupports;
  std::unique_ptr<QORHardZoneSubdivisionSpec> _subdivision;
  std::unique_ptr<QORAutoFilletRadiiSpecification> _radii;
  std::vector<QORAutoFilletParting*> _partings;
};
