#pragma once
// How bodies lie to each other, and what they have in common.
#include "Maths/LinePlaneFrame.h"
#include "Topology/Operator.h"

/// Pairs the cells of two bodies that should lie at the same place.
class QORExport QORBodiesMapping {
 public:
  QORBodiesMapping(QORBody* iReference, QORBody* iBody) : _reference(iReference), _body(iBody) {}
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }  // preset: the resolution
  void SetMaxAngle(double iDegrees) { _angle = iDegrees; }           // between normals of faces that match
  int Run();                                                         // 0 done
  int GetStatus(int = 1) const { return _status; }                   // 1: the bodies do not match
  bool HasUnmappedCells() const { return _unmapped; }
  /// The pairs, with their largest distance.
  void GetMapped(QORListPtrQORGeometry& ioReference, QORListPtrQORGeometry& ioBody,
                 QORRawColldouble& ioDeviations) const;

  // Accepted, without effect.
  void SetContext(void*) {}

 private:
  struct Pair {
    QORCell *reference, *cell;
    double deviation;
  };
  QORBody *_reference, *_body;
  double _tolerance = 0, _angle = 50;
  int _status = 1;
  bool _unmapped = false;
  std::vector<Pair> _pairs;
};

/// The caller deletes it; null when a body is missing.
QORExport QORBodiesMapping* CreateBodiesMapping(QORBody* iReference, QORBody* iBody, int = 0);

/// Which motions and changes a comparison accepts.
struct QORTrdOptions {
  bool onlyIsometry = false;  // the same body in another place: no share of modified faces counts
};
extern QORExport const QORTrdOptions QORTrdOptionsOnlyIsometry, QORTrdOptionsDefault;

/// What a comparison has found. Groups are parallel: entry i of one list stands for entry i of the other. Each entry is
/// a new QORListPtrQORCell, the caller deletes it.
class QORExport QORTrdReport {
 public:
  virtual ~QORTrdReport() = default;
  double GetSimilarity() const { return _similarity; }  // 0 to 1
  void GetTransformation(QORMathTransformation& oMotion) const { oMotion = _motion; }
  void GetSameGroups(QORListPtrVUXVoidP& ioFirst, QORListPtrVUXVoidP& ioSecond) const {
    Give(_same, ioFirst, ioSecond);
  }
  void GetModifiedGroups(QORListPtrVUXVoidP& ioFirst, QORListPtrVUXVoidP& ioSecond) const {
    Give(_modified, ioFirst, ioSecond);
  }
  void GetOtherGroups(QORListPtrVUXVoidP& ioFirst, QORListPtrVUXVoidP& ioSecond) const {
    Give(_other, ioFirst, ioSecond);
  }

 private:
  friend class QORBodyAnalyzer;
  struct Group {
    QORListPtrQORCell first, second;
  };
  static void Give(const std::vector<Group>& iGroups, QORListPtrVUXVoidP& ioFirst, QORListPtrVUXVoidP& ioSecond);

  double _similarity = 0;
  QORMathTransformation _motion;
  std::vector<Group> _same, _modified, _other;
};
QORExport QORTrdReport* QORPGMCreateTrdReportBody();

class QORExport QORBodyAnalyzer {
 public:
  QORBodyAnalyzer(QORGeoFactory* iFactory, const QORListPtrQORBody& iBodies) : _factory(iFactory), _bodies(iBodies) {}
  virtual ~QORBodyAnalyzer() = default;
  /// Directions along which a body is drawn, best first; a score is the share of face area that a direction generates.
  /// One new list of these faces for each, the caller's.
  long GetMainDirections(int iBody, QORListValQORMathVector& ioDirections, QORRawColldouble& ioScores,
                         QORListPtrVUXVoidP& ioFaces) const;
  /// 0 when body j is found in body i, or the other way round, at least to this share.
  long Compare(int i, int j, double iSimilarity, const QORTrdOptions& iOptions, QORTrdReport* oReport) const;

 private:
  QORGeoFactory* _factory;
  QORListPtrQORBody _bodies;
};

QORExport QORBodyAnalyzer* QORPGMCreateBodyAnalyzer(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                    const QORListPtrQORBody& iBodies);
