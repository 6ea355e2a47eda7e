#pragma once
#include <unordered_map>

#include "Base/TopData.h"
#include "FaceRecords.h"

/// Histograms of a shape, filled from random points on it. Each pass adds to those before.
class QORExport QORShapeSignatureGenerator {
 public:
  QORShapeSignatureGenerator(QORBody* iBody, unsigned int iNbSamples, unsigned int iNbBins, const QORTopData* iData);
  QORShapeSignatureGenerator(const QORShapeSignatureGenerator&) = delete;
  virtual ~QORShapeSignatureGenerator() = default;
  // False when the shape has no measure or gives no points.
  virtual bool ComputeSignatures1D(Shape1D* iShape);
  virtual bool ComputeSignatures2D(Shape2D* iShape);
  const QORTolerance& GetTolerance() const;
  QORBody* GetBody() const { return _body; }
  const QORMathPoint& GetCentreOfMass2D() const { return _centre2D; }

 protected:
  void Print(std::initializer_list<std::pair<const char*, const Histogram*>> iHistograms) const;

  QORBody* const _body;
  // Of the last pass.
  QORMathPoint _centre2D, _centre1D;
  double _mass2D = -1, _mass1D = -1;
  const unsigned int _nbSamples, _nbBins;
  bool _print = true, _forces = true;
  Histogram _D2, _D2NN, _D2PP, _D2NP, _GMC, _FieldPush, _FieldShear, _A2, _Tilt, _D2P, _D2N;
  const QORTopData* const _data;
};

/// The signature of a whole body and of each of its faces, and the search for cells of this body that look like those
/// of another one. Searches answer S_OK or E_FAIL, and append.
class QORExport QORBodySignature : public QORShapeSignatureGenerator {
 public:
  static QORBodySignature* Create(QORBody* iBody, unsigned int iNbSamples, unsigned int iNbBins,
                                  const QORTopData* iData);  // null when the body cannot be measured
  double ComputeDistance(const QORBodySignature& iOther) const;

  const FaceSignatureRecord* FindRecord(const QORCell* iCell) const;  // null: it has none
  void MeasureFaces(const QORListPtrQORCell& iFaces) const;           // side by side
  /// By increasing distance, up to the threshold or to the first gap.
  long FindSimilarFaces(const QORBodySignature& iSignature, QORFace* iFace, const QORListPtrQORFace& iExcluded,
                        double iThreshold, QORListPtrQORFace& ioFaces, QORRawColldouble& ioScores,
                        const SignatureWeights& iWeights = {}) const;
  /// Sequences of the allowed cells that fit a ring of cells, the best first.
  long FindSimilarFaceGroups(const QORBodySignature& iSignature, const QORListPtrQORCell& iCells,
                             const QORListPtrQORCell& iAllowed, std::vector<QORListPtrQORCell>& ioSequences,
                             const SignatureWeights& iWeights = {}) const;
  /// Do both faces lie on surfaces of one kind? Splines count as what they look like.
  bool AreCompatible(QORFace* iFirst, QORFace* iSecond) const;

 protected:
  using QORShapeSignatureGenerator::QORShapeSignatureGenerator;
  virtual bool Build();

 private:
  struct Sequence;
  unsigned int GetCanonicalType(QORFace* iFace) const;
  bool HaveFittingLoops(const QORBodySignature& iSignature, QORFace* iTheirs, QORFace* iMine) const;
  long FindCandidates(const QORBodySignature& iSignature, const QORListPtrQORCell& iCells,
                      const QORListPtrQORCell& iAllowed, const SignatureWeights& iWeights, const Sequence& iPartial,
                      std::vector<Sequence>& oExtended) const;
  long Search(const QORBodySignature& iSignature, const QORListPtrQORCell& iCells, const QORListPtrQORCell& iAllowed,
              const SignatureWeights& iWeights, const Sequence& iPartial, std::vector<Sequence>& ioFound) const;

  std::unique_ptr<FaceRecords> _records;  // null: the body has no surface
  mutable std::unordered_map<const QORFace*, unsigned int> _canonicalTypes;
};
