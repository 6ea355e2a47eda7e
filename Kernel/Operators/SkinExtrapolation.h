#pragma once
#include <vector>

#include "Topology/Operator.h"

class QORPersistentBody;
class QORPersistentCellInfra;
namespace skins {
struct SkinExtension;
}

/// A shell grown over its border edges, tangent, each face on its own surface; neighbours are joined at the corners. An
/// old border edge and its vertices are replaced, in the journal, by the new outer edge and its corners. Notches and
/// holes narrower than twice the length fill up; a warning names the holes.
///
///   QORSkinExtrapol* extrapol = QORCreateSkinExtrapol(factory, data, skin);
///   extrapol->Append(edges, 5.);
///   extrapol->Run();
class QORExport QORSkinExtrapol : public QORTopOperator {
  QORVUXDeclareMetaClass(QORSkinExtrapol);

 public:
  QORSkinExtrapol(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin);

  // One group each, grown as one strip; with a length of 0 or less nothing grows there.
  void Append(const QORListPtrQOREdge& iEdges, double iLength);
  void Append(QOREdge* iEdge, double iLength);
  void SetDefaultExtrapolationValue(double iLength) { _default = iLength; }  // all free borders

  void SetPropagationMode(short iOn) { _propagates = iOn; }  // 1 (preset): edges that go on tangentially follow
  void SetToleranceForPropagation(double iAngle) { _smoothAngle = iAngle; }
  /// 0: the sides of a strip prolong the neighbouring border edges; 1: they leave square to the grown edge; 2: as 1,
  /// and the strips of neighbouring groups are joined.
  void SetExtremitiesMode(int iMode) { _extremities = iMode; }
  void SetPartialExtrapolationAllowed(short iOn) { _partial = iOn; }                  // 1: edges that fail are left out
  void GetTrickyEdges(QORListPtrQOREdge& ioEdges) const { ioEdges.Append(_tricky); }  // those that failed
  int RunOperator() override;

  // Accepted, without effect.
  void SetApproximateExtrapolationLevel(int) {}

 protected:
  struct Group {
    std::vector<QOREdge*> edges;
    double length;
    std::vector<QORBody*> limits;
    bool all;  // every free border
  };
  virtual void Refine(skins::SkinExtension&) const {}

  QORBody* _skin;
  std::vector<Group> _groups;
  double _default = 0, _smoothAngle = QORSmoothAngle;
  bool _propagates = true, _partial = false;
  int _extremities = 0;
  QORListPtrQOREdge _tricky;
};
QORExport QORSkinExtrapol* QORCreateSkinExtrapol(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin);

/// The same, curvature continuous.
class QORExport QORSkinExtrapolThickPlus : public QORSkinExtrapol {
  QORVUXDeclareMetaClass(QORSkinExtrapolThickPlus);

 public:
  explicit QORSkinExtrapolThickPlus(QORBody* iSkin, const QORTopData& iData = QORTopData());
  void GetReverseMatterOutputFaces(QORListPtrQORFace&) const {}  // none: what would fold is left out instead
};

/// The same for skins that are to reach other bodies.
class QORExport QORFuzzyExtrapolOpe : public QORSkinExtrapol {
  QORVUXDeclareMetaClass(QORFuzzyExtrapolOpe);

 public:
  using QORSkinExtrapol::Append;
  using QORSkinExtrapol::QORSkinExtrapol;
  /// Once for each limit: the edges grow until they meet the first of them.
  void Append(const QORListPtrQOREdge& iEdges, QORBody* iLimit, QORShell* = 0);
  void AppendDefault(QORBody* iLimit);  // all borders
  /// 0: the skin passes the limit; 1: the strip ends on it; 2: the skin too, where it crosses it already; 3: as 2, and
  /// limits that are too short are prolonged.
  void SetTargetBodiesTrimmingMode(int iMode) { _trim = iMode; }
  void SetSideToKeepAfterTrim(int iSide) { _keepLarger = iSide == 1; }  // 0 that of the old border, 1 the larger part
  void SetKeepOnlyExtrapolatedArea(short iOn) { _stripOnly = iOn; }     // the strip alone
  /// Inner loops that are closed: 1 those that the strip touches, 2 those of grown faces, 3 all.
  void SetRemoveHoles(int iMode) { _holes = iMode; }

  // Accepted, without effect.
  void SetContinuityMode(short) {}
  void SetBoundaryPropagation(short) {}
  void SetSpecificCallerMode(short) {}

 protected:
  void Refine(skins::SkinExtension& ioExtension) const override;

 private:
  int _trim = 0, _holes = 0;
  bool _keepLarger = false, _stripOnly = false;
};
QORExport QORFuzzyExtrapolOpe* QORCreateFuzzyExtrapolOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iSkin);
/// On a named body; to be run by its infrastructure, which names the result.
QORExport QORFuzzyExtrapolOpe* QORCreateFuzzyExtrapolOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORPersistentBody* iSkin, QORPersistentCellInfra* iInfra);

/// Where a skin would land on other bodies, were it prolonged.
class QORExport QOREvalSkinExtrapolDistance {
 public:
  QOREvalSkinExtrapolDistance(QORSoftwareConfiguration*, QORGeoFactory* iFactory, const int* = 0)
      : _factory(iFactory) {}
  /// The least distance over this edge, and the faces of the target that are reached.
  long EvalSkinExtrapolDistance(QORBody* iSkin, QOREdge* iEdge, QORBody* iTarget, bool& oHit, double& oDistance,
                                QORListPtrQORFace& ioReached);
  /// Where the whole line meets a body: one vertex domain each, null when nowhere. The caller removes the body.
  long IntersectLine(const QORMathPoint& iPoint, const QORMathDirection& iDirection, QORBody* iBody,
                     QORBody*& oVertices);

 private:
  QORGeoFactory* _factory;
};
