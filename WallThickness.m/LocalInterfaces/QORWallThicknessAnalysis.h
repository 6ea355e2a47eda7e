#pragma once
// What an operator analyses, and how: it hands a domain, which is all volumes of a body, to a method.
#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "QORWallThicknessPolyhedralBody.h"
#include "QORWallThicknessPolyhedron.h"
#include "QORWallThicknessVolume.h"

class QORWallThicknessAnalysisMethod;

class QORWallThicknessAnalysisDomain : public QOROracleObject {
 public:
  using QOROracleObject::QOROracleObject;
  virtual long Accept(QORWallThicknessAnalysisMethod& ioMethod) = 0;
};

using QORWallThicknessVolumeList = std::vector<std::unique_ptr<QORWallThicknessVolume>>;

class QORWallThicknessGlobalAnalysisDomain : public QORWallThicknessAnalysisDomain {
 public:
  QORWallThicknessGlobalAnalysisDomain(QORTopOracle* iOracle, QORWallThicknessVolumeList iVolumes, double iSag,
                                       double iMaxLength)
      : QORWallThicknessAnalysisDomain(iOracle), _volumes(std::move(iVolumes)), _sag(iSag), _maxLength(iMaxLength) {}
  long Accept(QORWallThicknessAnalysisMethod& ioMethod) override;
  const QORWallThicknessVolumeList& GetVolumes() const { return _volumes; }
  double GetSag() const { return _sag; }              // of the meshes that are measured on
  double GetMaxLength() const { return _maxLength; }  // of their sides; no limit when it is not positive

 private:
  QORWallThicknessVolumeList _volumes;
  double _sag, _maxLength;
};

/// Makes domains. A body whose walls have gaps raises an error that shows them.
class QORWallThicknessAnalysisDomainFactory : public QOROracleObject {
 public:
  QORWallThicknessAnalysisDomainFactory(QORTopOracle* iOracle, double iSag, double iMaxLength)
      : QOROracleObject(iOracle), _sag(iSag), _maxLength(iMaxLength) {}
  std::unique_ptr<QORWallThicknessGlobalAnalysisDomain> NewGlobalAnalysisDomain(QORBody* iBody);

 private:
  double _sag, _maxLength;
};

// Where the caller has set nothing.
double QORWallThicknessComputeDefaultSag(const QORTopOracle& iOracle, QORBody* iBody);
double QORWallThicknessComputeDefaultMaxLength(QORBody* iBody);  // −1 when the body has no size

class QORWallThicknessAnalysisMethod : public QOROracleObject {
 public:
  using QOROracleObject::QOROracleObject;
  virtual long Analyse(QORWallThicknessGlobalAnalysisDomain& iDomain) = 0;
};

class QORWallThicknessVolumeMeasurer;

/// Measures the volumes of a domain one after the other. A derived class says how.
class QORWallThicknessMethod : public QORWallThicknessAnalysisMethod {
 public:
  using QORWallThicknessAnalysisMethod::QORWallThicknessAnalysisMethod;
  /// Ends at the first volume that cannot be measured. What is missing is named by a warning.
  long Analyse(QORWallThicknessGlobalAnalysisDomain& iDomain) override;
  std::unique_ptr<QORWallThicknessPolyhedralBody> DetachResultingPolyhedralBody() { return std::move(_result); }

 protected:
  virtual std::unique_ptr<QORWallThicknessVolumeMeasurer> CreateMeasurer(double iSag, double iMaxLength) const = 0;

 private:
  std::unique_ptr<QORWallThicknessPolyhedralBody> _result;
};

/// Meshes the smooth components of a volume and measures the wall at their vertices, on all cores of the current TBB
/// arena. Results do not depend on the number of threads.
class QORWallThicknessVolumeMeasurer : public QOROracleObject {
 public:
  QORWallThicknessVolumeMeasurer(QORTopOracle* iOracle, double iSag, double iMaxLength)
      : QOROracleObject(iOracle), _sag(iSag), _maxLength(iMaxLength) {}
  /// Fails when the volume cannot be measured.
  long AnalyseVolume(QORAutoBaseProgressBar& ioProgress, QORWallThicknessVolume& ioVolume);
  std::unique_ptr<QORWallThicknessPolyhedralBody> DetachResult() { return std::move(_result); }

 protected:
  /// All vertices of some meshes.
  virtual void MeasurePolyhedra(const std::vector<QORWallThicknessPolyhedron*>& ioMeshes,
                                const QORWallThicknessCollidablePolyhedron& iWalls,
                                const QORWallThicknessFrontierSupportSet& iSupports) = 0;
  /// Such triangles make a result face of their own.
  virtual bool IsCloseToSharpEdge(const QORWallThicknessPolyhedron&, const int* /*iCorners*/,
                                  const QORWallThicknessFrontierSupportSet&) const {
    return false;
  }
  using Measure = std::function<QORWallThicknessMeasureList(int)>;
  /// Asks for each vertex, on all cores; the user may end it.
  void MeasureVertices(QORWallThicknessPolyhedron& ioPolyhedron, const Measure& iMeasure) const;

  struct Place {
    double least;  // no wall is thinner there
    QORWallThicknessPolyhedron* mesh;
    int vertex;
  };
  /// Asks for the wall at each place, negative for none, as long as it may be thinner than the thinnest so far.
  void FindWalls(std::vector<Place>& ioPlaces, const std::function<double(const Place&)>& iFindWall);
  void NoteWall(double iWall) { _thinnest = std::min(_thinnest, iWall); }
  double GetThinnest() const { return _thinnest; }  // so far

 private:
  using Faces = std::vector<std::unique_ptr<QORWallThicknessPolyhedralFace>>;
  class Listener;
  Faces BuildResultFaces(const QORWallThicknessPolyhedron& iPolyhedron,
                         const QORWallThicknessFrontierSupportSet& iSupports) const;
  void Report(QORListPtrQORCell iMissing) const;

  double _sag, _maxLength, _thinnest = QORMathInfinite;
  std::unique_ptr<QORWallThicknessPolyhedralBody> _result;
  Listener* _user = nullptr;  // while it runs
};
