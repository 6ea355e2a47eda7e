#pragma once
#include <memory>
#include <vector>

#include "AutoBase/Frontiers.h"
#include "Lines/SkinLines.h"

class QORAutoConstantFilletTool;
struct SkinBall;

/// A vertex of the mesh of a skin.
class QORAutoFilletPolyhedronVertexAttribute : public QORAutoBasePolyhedronVertexAttribute {
 public:
  using QORAutoBasePolyhedronVertexAttribute::QORAutoBasePolyhedronVertexAttribute;
  QORAutoFilletPolyhedronVertexAttribute* GetAsAutoFilletAttribute() override { return this; }
  const SkinBall* ends = nullptr;  // the ball whose fillet ends there
};

/// The lines on the skins of a shell in which its fillets will end.
///
/// The ball of each edge draws its line exactly. Where fillets run into each other on a skin these lines cross, and no
/// longer tell what is left of it. A run by zones then puts balls on the mesh of the skin: where one enters a face
/// beyond an edge to round, a fillet takes the skin away, and the border of the rest is followed between triangles.
class QORAutoFilletFrontiersExtractor : public QORAutoBaseFrontiersExtractor {
  QORVUXDeclareMetaClass(QORAutoFilletFrontiersExtractor);

 public:
  QORAutoFilletFrontiersExtractor(QORAutoBaseAtomicOperation* iShell, const QORAutoConstantFilletTool& iTool);
  ~QORAutoFilletFrontiersExtractor() override;
  /// In the order of the supports.
  void ExtractFrontiers(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& ioFrontiers) override;

  // What the passes over the mesh of a skin ask.
  int CreateStructuringElements(int iVertex, QORAutoBasePolyhedronVertexAttribute& iAttribute,
                                QORListPtrQORAutoBaseStructuringElement& ioElements, bool iCollectAll) override;
  bool MustSplitEdge(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                     const QORAutoBasePolyhedronVertexAttribute& iSecond, int iTriangle, int iNeighbour) override;
  /// A place between two fillets that neither takes away.
  bool ComputeEdgeSplit(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                        const QORAutoBasePolyhedronVertexAttribute& iSecond, int iTriangle, int iNeighbour,
                        QORAutoBaseCollidable& iCollidable, QORAutoBaseUVWContextSet*& oContexts) override;
  int CreateFrontierVertex(QORAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iOnBorder,
                           bool iWeighted) override;
  QORAutoBasePolyLineSupport* CreateFrontierData(const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                                 const QORAutoBasePolyhedronVertexAttribute& iSecond,
                                                 QORAutoBasePolyhedronVertexAttribute& iBetween) override;
  QORAutoBaseFrontierNode* CreateFrontierNode(QORAutoBasePolyLineSupport* iSupport,
                                              const QORAutoBasePolyhedronVertexAttribute& iFirst,
                                              const QORAutoBasePolyhedronVertexAttribute& iSecond,
                                              QORAutoBasePolyhedronVertexAttribute& ioBetween) override;

 private:
  class Probe;  // what balls are put on a skin, and what they may enter
  /// The share of the colliding vertex in the place where its fillet ends.
  double ComputeMovableUnmovableWeights(const QORAutoBasePolyhedronVertexAttribute& iMovable,
                                        const QORAutoBasePolyhedronVertexAttribute& iUnmovable,
                                        const SkinBall*& oBall) const;
  void ProbeCrowdedSkins(const SkinLines& iSkins, std::vector<SkinLine>& ioLines);
  std::vector<SkinLine> ProbeSkin(QORAutoBasePolyLineSupport& ioSkin, const SkinLines& iLines);

  QORAutoBaseAtomicOperation* _shell;
  const QORAutoConstantFilletTool& _tool;
  std::unique_ptr<Probe> _probe;
};
