#pragma once
// What makes a run of the engine a fillet: edges with their radii, and the objects of its own kind.
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "AutoBase/Dressmaker.h"
#include "AutoBase/SupportConnexion.h"
#include "AutoBase/Tool.h"

/// A ball that has its way already, over a low wall: others touch it.
struct LaidBall {
  std::vector<QORMathPoint> centres = {};
  double radius = 0;
  int convexity = 0;
};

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
  void SetRadii(double iConvex, double iConcave);
  /// The edges to round, each with the radius that it gets. What is kept, removed or beyond a parting is not among
  /// them: the operator has left it out.
  void SetRadData(const QORListValQORAutoFilletRadiusData& iRadii);
  double GetRadiusOf(QOREdge* iEdge) const;  // 0: it stays sharp
  double GetConvexRadius() const { return _convex; }
  double GetConcaveRadius() const { return _concave; }
  double GetMinRadius() const { return _least; }  // of all edges
  double GetMaxRadius() const { return _most; }
  double GetQuarterMinRadius() const;
  double GetHalfMaxRadius() const;

  void SetFatalMinRadiusForCheck(double iRadius) { _fatal = iRadius; }  // blends that bend tighter are not built

  // Faces.
  /// Those whose edges are to be rounded; none: all.
  void SetOnlyFaces(const QORListPtrQORFace& iFaces) { _onlyFaces = {iFaces.begin(), iFaces.end()}; }
  bool IsMeant(const QORFace* iFace) const { return _onlyFaces.empty() || _onlyFaces.count(iFace) > 0; }
  /// Those that go: skins on both sides of one will meet.
  void SetRemoveFaces(const QORListPtrQORFace& iFaces) { _removeFaces = iFaces; }
  bool IsRemovedFaceSupport(const QORAutoBasePolyLineSupport* iSupport) const {
    return _removedSupports.Locate(iSupport) > 0;
  }

  // Options; each answers what holds now. Null only asks.
  bool UseBlendForLinearZones(const bool* iOn = nullptr);
  bool FitTrimRibbon(const bool* iOn = nullptr);
  bool UseEnhancedHardZonesManagement(const bool* iOn = nullptr);
  bool UsesBlends() const { return _blends; }
  /// Skins are grouped that meet at a vertex.
  void SetSmoothFrontiers(bool iOn) { _smoothFrontiers = iOn; }
  /// Skins on which fillets run into each other are meshed, to find what is left of them. Else lines cross there.
  void SetProbesSkins() { _probesSkins = true; }
  bool ProbesSkins() const { return _probesSkins; }
  /// Only the lines are wanted: a few points on each will do, and the rest of it is drawn between them.
  void SetDrawsOnly() { _drawsOnly = true; }
  bool DrawsOnly() const { return _drawsOnly; }
  void SetLaid(const std::vector<LaidBall>& iBalls) { _laid = iBalls; }
  const std::vector<LaidBall>& GetLaid() const { return _laid; }
  QORHardZoneSubdivisionSpec* GetHardZoneSubdivisionSpec();  // with the size of this run

 private:
  bool HasEdgeRadii() const;  // whether the version of the run lets edges have radii of their own

  double _convex = 0, _concave = 0, _least = 0, _most = 0, _fatal = 0;
  QORListValQORAutoFilletRadiusData _edgeRadii;
  std::unordered_map<unsigned, double> _radiusOf;  // by the edge's tag
  bool _blends = false, _fitsTrimRibbon = false, _enhancesHardZones = false, _probesSkins = false;
  bool _drawsOnly = false;
  std::vector<LaidBall> _laid;
  bool _smoothFrontiers = false;
  std::unordered_set<const QORFace*> _onlyFaces;
  QORListPtrQORFace _removeFaces;
  QORListPtrQORAutoBasePolyLineSupport _removedSupports;
  std::unique_ptr<QORHardZoneSubdivisionSpec> _subdivision;
  std::unique_ptr<QORAutoFilletRadiiSpecification> _radii;
};
