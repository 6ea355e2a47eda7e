#pragma once
// What faces are to each other in a part.
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Base/MessageTable.h"
#include "Topology/Operator.h"

class QORBody;
class QOREdge;
class QORFace;
class QORGeoFactory;
class QORMathPoint;
class QORSoftwareConfiguration;
class QORSurParam;

class QORExport QORAutoFilletMacroEdgeUtilities {
 public:
  QORAutoFilletMacroEdgeUtilities(QORSoftwareConfiguration*, QORGeoFactory*, QORBody* iBody) : _body(iBody) {}
  /// The sharp edge of this convexity (±1) between two faces that may have a few others between them; of several the
  /// nearest to the point. Null when there is none.
  QOREdge* FindEdge(QORFace* iFirst, const QORSurParam&, QORFace* iSecond, const QORSurParam&,
                    const QORMathPoint& iPoint, int iConvexity) const;

 private:
  QORBody* _body;
};

inline const QORMessageKey QORRibsBossesNoSolid("TopOpInRibsBossesNoSolid",
                                                "Ribs and bosses are looked for on solids; there is none here.");

/// What stands on the walls of solids: ribs, between two walls side by side, and bosses, round about an axis. Each is
/// given by its faces, without the rounds at its foot. There is no result body.
///
///   std::unique_ptr<QORRibsBossesAnalyserOper> analyser = QORRibsBossesAnalyserOper::Create(factory, data);
///   analyser->AddInputBody(part, QORTopMainInput);
///   analyser->Run();
///   analyser->GetRibs(ribs);
class QORExport QORRibsBossesAnalyserOper : public QORTopOperator {
  QORVUXDeclareMetaClass(QORRibsBossesAnalyserOper);

 public:
  static std::unique_ptr<QORRibsBossesAnalyserOper> Create(QORGeoFactory* iFactory, const QORTopData& iData);
  void SetLinTolerance(double iLength) { _length = iLength; }  // of axes that fall together; preset the resolution
  double GetLinTolerance() const { return _length; }
  void SetAngTolerance(double iAngle) {
    _angle = iAngle;
  }  // between the walls of a rib, as drafts are; preset 10 degrees
  double GetAngTolerance() const { return _angle; }
  void GetBosses(std::vector<QORListPtrQORFace>& ioBosses) const;
  void GetRibs(std::vector<QORListPtrQORFace>& ioRibs) const;
  unsigned char GivesBodyAsResult() const override { return 0; }
  int RunOperator() override;

 private:
  using QORTopOperator::QORTopOperator;
  double _length = QORResolution, _angle = QORPI / 18;
  std::vector<QORListPtrQORFace> _bosses, _ribs;
};
