#pragma once
#include <memory>
#include <unordered_map>
#include <vector>

#include "Base/CellLists.h"
#include "Signatures/Histogram.h"
#include "Signatures/Settings.h"
#include "Signatures/Shapes.h"

class QORTolerance;

/// What a cell of a body looks like from the cell itself and from the body around it, whatever the place of the body.
class QORExport CellSignatureRecord {
 public:
  explicit CellSignatureRecord(unsigned int iNbSamples) : _nbSamples(iNbSamples) {}
  CellSignatureRecord(const CellSignatureRecord&) = delete;
  virtual ~CellSignatureRecord() = default;
  virtual double Distance(
      const CellSignatureRecord& iOther) const = 0;  // of the same kind; the smaller, the more alike
  virtual int GetTypeCode() const = 0;
  virtual const QORTolerance& GetTolerance() const = 0;
  long GetCentreOfMass(QORMathPoint& oCentre) const { return oCentre = _centre, S_OK; }

 protected:
  QORMathPoint _centre;
  double _mass = -1;
  const unsigned int _nbSamples;
};

class QORExport SingleCellSignatureRecord : public CellSignatureRecord {
 public:
  SingleCellSignatureRecord(QORCell* iCell, unsigned int iTag, unsigned int iNbSamples)
      : CellSignatureRecord(iNbSamples), _cell(iCell), _tag(iTag) {}
  QORCell* GetCell() const { return _cell; }
  unsigned int GetTag() const { return _tag; }
  const QORTolerance& GetTolerance() const override;

 private:
  QORCell* const _cell;
  const unsigned int _tag;
};

/// The edges of a loop, measured in travel direction.
class QORExport LoopSignatureRecord : public CellSignatureRecord {
 public:
  LoopSignatureRecord(const QORListPtrQOREdge& iEdges, unsigned int iNbSamples, unsigned int iNbDivisions);
  bool Build(const Shape1D& iLoop, const Shape2D& iBody);
  double Distance(const CellSignatureRecord& iOther) const override;
  int GetTypeCode() const override { return 0x8112005; }
  const QORTolerance& GetTolerance() const override;
  double GetLength() const { return _length; }
  double GetDistanceFromBody() const { return _centre.DistanceTo(_bodyCentre); }  // between the centres

 private:
  const QORListPtrQOREdge _edges;
  QORMathPoint _bodyCentre;
  // Between points of the edges, SESE, and from there to the body.
  Histogram _D2_SESE, _D2_SEBody, _D2P_SEBody, _D2N_SEBody, _A2_SESE, _A2_SEBody, _Tilt;
  double _length = 0;
};

class QORExport FaceSignatureRecord : public SingleCellSignatureRecord {
 public:
  FaceSignatureRecord(QORFace* iFace, unsigned int iTag, unsigned int iNbSamples, unsigned int iNbDivisions);
  bool Build(const Shape2D& iFace, const Shape2D& iOthers, const Shape2D& iBody);
  double Distance(const CellSignatureRecord& iOther) const override;
  double Distance(const FaceSignatureRecord& iOther, const SignatureWeights& iWeights) const;
  int GetTypeCode() const override { return 0x8010004; }
  QORFace* GetFace() const { return _face; }
  double GetAreaRatio() const { return _areaRatio; }
  double GetCompactness() const { return _compactness; }
  const std::vector<std::unique_ptr<LoopSignatureRecord>>& GetLoops() const { return _loops; }
  /// Takes them over, the outer one first.
  void SetLoops(std::vector<std::unique_ptr<LoopSignatureRecord>> iLoops);
  /// Everything whose squared difference adds to the distance, by the weights of this moment. The distance is never
  /// smaller than the squared one of two such lists.
  void GetFeatures(std::vector<float>& oFeatures, const SignatureWeights& iWeights) const;

 private:
  double GetLoopsDistance(const FaceSignatureRecord& iOther) const;
  double MatchLoops(const FaceSignatureRecord& iOther) const;
  QORFace* const _face;
  const unsigned long long _number;  // another one for each record of the process
  // Between points of the face, SFSF, and from there to the other faces, SFMF.
  Histogram _D2, _D2PP, _D2NN, _D2_NP, _D2N, _GMC, _A2_SFSF, _A2_SFMF, _Tilt;
  double _areaRatio = -1;    // face to body
  double _compactness = -1;  // area to squared length of the outer loop
  std::vector<std::unique_ptr<LoopSignatureRecord>> _loops;
  mutable std::unordered_map<unsigned long long, double> _loopsDistances;  // from other records, by their number
};

// New records, built at once; null when a shape gives no points. Faces: the face, the body without it, the whole body.

QORExport FaceSignatureRecord* CreateFaceSignatureRecord(QORFace* iFace, unsigned int iTag, unsigned int iNbSamples,
                                                         unsigned int iNbDivisions, const Shape2D& iFaceShape,
                                                         const Shape2D& iOthers, const Shape2D& iBody);
QORExport LoopSignatureRecord* CreateLoopSignatureRecord(const QORListPtrQOREdge& iEdges, unsigned int iNbSamples,
                                                         unsigned int iNbDivisions, const Shape1D& iLoop,
                                                         const Shape2D& iBody);
