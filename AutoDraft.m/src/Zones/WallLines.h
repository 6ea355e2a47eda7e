#pragma once
// The lines in which the walls of a shell end on what stays beside them: from some they hang, on others they stand.
//
// What is no wall forms grounds. The border of a ground is walked edge by edge, and its line has places along each edge
// that ends at a wall. Where the walls beside it meet sharply, or the line that they hang from has a kink, the corner
// is a place of its own.
#include <unordered_map>
#include <vector>

#include "AutoBase/Coupling.h"
#include "AutoBase/Frontiers.h"
#include "AutoBase/PolyPoint.h"
#include "QORAutoBaseScan.h"
#include "Zones/WallSupports.h"

/// A place beside a wall.
struct WallPlace {
  enum Kind {
    Reflect = 0,  // the wall leaves a ground that goes on smoothly above it
    Landing = 1,  // it ends there
    Neutral = 2,  // it hangs from a sharp edge
    Corner = 4    // between two walls
  } kind;
  QORMathPoint point;
  QORFace* wall = nullptr;  // null where the place belongs to a corner: no surface of that wall hangs from it
  QOREdge* edge = nullptr;  // on which it lies; null at a corner
  double parameter = 0;     // there
  int piece = 0;            // of a line that both hangs from its walls and carries some: each has pieces of its own
  bool IsNeutral() const { return kind == Neutral || kind == Reflect; }
  const QORAutoDraftPolyLineSupportEdge* GetStretch() const {
    return edge ? QORAutoDraftPolyLineSupportEdge::GetSupportEdgeOfEdge(edge, parameter) : nullptr;
  }
  /// The wall leans the other way, and so hangs from its lower border.
  bool IsFromBelow() const { return wall && QORAutoDraftPolyLineSupport::Of(wall).GetSide() < 0; }
};

class QORAutoDraftFrontierNode : public QORAutoBaseFrontierNode {
 public:
  QORAutoDraftFrontierNode(const WallPlace& iPlace, const QORMathVector& iUp)
      : QORAutoBaseFrontierNode(iPlace.point, iUp, nullptr), _place(iPlace) {}
  QORAutoBasePolyPointData* CreatePointData() const override;

 private:
  WallPlace _place;
};

class QORAutoDraftPolyPointData : public QORAutoBasePolyPointData {
 public:
  explicit QORAutoDraftPolyPointData(const WallPlace& iPlace) : _place(iPlace) {}
  QORAutoDraftPolyPointData* GetDraftData() override { return this; }
  static const WallPlace& PlaceOf(const QORAutoBasePolyPoint* iPoint) {
    return QORVUXCheck(QORVUXCheck(iPoint)->GetData().GetDraftData())->_place;
  }
  int GetScanType() override { return QORAutoBaseScan::ScanType(_place.kind == WallPlace::Landing ? 3 : 1); }
  int GetDraftVertexKind() const override { return _place.kind; }
  int GetFilletSegmentationIndex() const override { return _place.piece; }

 private:
  WallPlace _place;
};

class QORAutoDraftFrontiersExtractor : public QORAutoBaseFrontiersExtractor {
  QORVUXDeclareMetaClass(QORAutoDraftFrontiersExtractor);

 public:
  QORAutoDraftFrontiersExtractor(WallShell& ioShell, const WallSlope& iSlope)
      : QORAutoBaseFrontiersExtractor(ioShell.GetOracle()), _shell(ioShell), _slope(iSlope) {}
  void ExtractFrontiers(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& ioFrontiers) override;

 private:
  std::vector<QORAutoDraftPolyLineSupportEdge> CutAtAngleLimits(const QORAutoDraftPolyLineSupportEdge& iBorder) const;
  double ComputeWeightsForLimitingBorderPoint(const QORAutoDraftPolyLineSupportEdge& iBorder, double iOne,
                                              double iOther) const;
  QORAutoDraftPolyLineSupportEdge::Kind FindKind(const QORAutoDraftPolyLineSupportEdge& iStretch) const;
  void CreateDraftFrontierNode(const QORAutoDraftPolyLineSupportEdge& iStretch, std::vector<WallPlace>& ioPlaces) const;

  WallShell& _shell;
  const WallSlope& _slope;
};

/// Each place from which a wall hangs faces the nearest one on which that wall stands, and the other way round.
class QORAutoDraftCouplingEngine : public QORAutoBaseCouplingEngine {
  QORVUXDeclareMetaClass(QORAutoDraftCouplingEngine);

 public:
  enum CoupleType { FromNeutral = 6, FromReflect = 7, FromBelow = 9 };
  QORAutoDraftCouplingEngine(QORTopOracle* iOracle, const QORListPtrQORAutoBasePolyLineSegmentation& iLines,
                             const QORMathVector& iUp);
  void GetFacingPoints(QORAutoBasePolyPoint* iPoint, QORListPtrQORAutoBasePolyPoint& oPoints) override;
  QORAutoBasePolyPointCouple* CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) override;

 private:
  bool CheckPair(const WallPlace& iOwn, const WallPlace& iOther, double& oDistance) const;
  QORAutoBasePolyPoint* SelectCandidate(const WallPlace& iOwn, const std::vector<QORAutoBasePolyPoint*>& iPoints) const;

  QORMathDirection _up;
  std::unordered_map<const QORAutoBasePolyLineSupport*, std::vector<QORAutoBasePolyPoint*>>
      _points;  // by the supports of their walls
};
