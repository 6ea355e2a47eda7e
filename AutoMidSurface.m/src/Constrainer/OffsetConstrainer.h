#pragma once
// The offset constrainer behind its operator. A main sampler gathers the free border of the faces in chains, a wire
// sampler follows each chain, and an edge sampler measures each of its edges. The samplers are elements of the run.
#include <string>
#include <vector>

#include "Geometry/Parameters.h"
#include "Persistence/RunContext.h"
#include "Topology/Operator.h"

class QORAMSOffsetConstrainerImpl;
class QORAMSOffsetConstrainerWireSampler;
class QORRecordFields;

/// While debug mode is on and the variable QORAMSOffsetConstrainerPilot holds "GetEnv", the variable
/// QORAMSOffsetConstrainerDebug_Samplers has the samplers leave bodies that show what they measured.
class QORExport QORAMSOffsetConstrainerPilot {
 public:
  void Init(short iLevel);
  int Samplers = 0;
};

class QORExport QORkyvAMSOffsetConstrainerContext : public QORkyvContext {
  QORVUXDeclareMetaClass(QORkyvAMSOffsetConstrainerContext);

 public:
  enum Chain { MainSampler, WireSampler, EdgeSampler };
  explicit QORkyvAMSOffsetConstrainerContext(QORAMSOffsetConstrainerImpl* iOperator);
  void Dump(QORVUXOutput& ioOut) const override;
  QORBody* GetInitBody() const;
  QORBody* GetWorkOppositeBody() const;
  double _MaxDistance = QORMathInfinite;
  short _ConstrainBorders = 0;
  QORAMSOffsetConstrainerPilot _Pilot;

 private:
  QORAMSOffsetConstrainerImpl* _Operator;
};

class QORExport QORkyvAMSOffsetConstrainerAlgoElt : public QORkyvAlgoElt {
  QORVUXDeclareMetaClass(QORkyvAMSOffsetConstrainerAlgoElt);

 public:
  QORkyvAMSOffsetConstrainerAlgoElt(QORkyvAMSOffsetConstrainerContext* iContext, int iChain);
  virtual void Dump(QORVUXOutput& ioOut) const { ioOut << QORkyvObjName(this); }
  void DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const override;

 protected:
  QORkyvAMSOffsetConstrainerContext* const _Context;
};

/// One edge of the border: whether it keeps one distance.
class QORExport QORAMSOffsetConstrainerEdgeSampler : public QORkyvAMSOffsetConstrainerAlgoElt {
  QORVUXDeclareMetaClass(QORAMSOffsetConstrainerEdgeSampler);

 public:
  QORAMSOffsetConstrainerEdgeSampler(QORkyvAMSOffsetConstrainerContext* iContext, QORFace* iFace, QOREdge* iEdge,
                                     QORVertex* iStart, const QORAMSOffsetConstrainerWireSampler* iWire);
  long Run();
  void SetRun(bool iOn) { _doRun = iOn; }
  bool GetConstantValue(double& oValue) const { return (oValue = _ConstantValueAlongEdge) > 0; }
  /// Its chain agrees: from now on the edge is a constraint at this distance.
  void Allow(double iDistance) { _ConstantValueAlongEdge = iDistance, _AllowCompleteConstraint = true; }
  long CreateConstraintBody();
  void Dump(QORVUXOutput& ioOut) const override;
  static void GetResultConstraints(QORkyvAMSOffsetConstrainerContext* iContext, QORListPtrQORBody& ioWires,
                                   QORRawColldouble& ioDistances);

 private:
  long ComputeSampleParameters();
  long ComputeSamplePointsAndNormals();
  QORFace* _OwningFace;
  QOREdge* _Edge;
  const QORAMSOffsetConstrainerWireSampler* const _ParentWire;
  QORVertex* const _StartVertexInWire;
  bool _doRun = true, _AllowCompleteConstraint = false;
  double _ConstantValueAlongEdge = -1;
  std::vector<QORSurParam> _SampleParams;  // in the direction of the row
  std::vector<QORMathPoint> _SamplePoints;
  std::vector<QORMathDirection> _SampleNormals;
  std::vector<double> _SampleDistances;
  QORListPtrQORBody _ResultBodies;
  QORRawColldouble _ResultDistances;
};

/// A row of border edges.
class QORExport QORAMSOffsetConstrainerWireSampler : public QORkyvAMSOffsetConstrainerAlgoElt {
  QORVUXDeclareMetaClass(QORAMSOffsetConstrainerWireSampler);

 public:
  QORAMSOffsetConstrainerWireSampler(QORkyvAMSOffsetConstrainerContext* iContext, const QORListPtrQOREdge& iEdges);
  long Run();
  void Dump(QORVUXOutput& ioOut) const override;

 private:
  long CreateEdgeSamplers();
  long ComputeConstraints();
  long ValidateConstantRange(size_t iFirst, size_t iLast);
  QORListPtrQOREdge _ListEdgesToConstrain;
  QORListPtrQORFace _ListOwningFaces;  // of each edge
  QORListPtrQORVertex _ListStartVertices;
  std::vector<QORAMSOffsetConstrainerEdgeSampler*> _ListEdgeSamplers;
  std::vector<double> _VertexDistances;  // where each edge but the last begins; -1: nothing is opposite
};

class QORExport QORAMSOffsetConstrainerMainSampler : public QORkyvAMSOffsetConstrainerAlgoElt {
  QORVUXDeclareMetaClass(QORAMSOffsetConstrainerMainSampler);

 public:
  QORAMSOffsetConstrainerMainSampler(QORkyvAMSOffsetConstrainerContext* iContext, const QORListPtrQORFace& iFaces);
  long Run();

 private:
  long CreateWireSamplers();
  QORListPtrQORFace _ListFacesToConstrain;
  std::vector<QORAMSOffsetConstrainerWireSampler*> _ListWireSamplers;
};

class QORExport QORAMSOffsetConstrainerUtil {
 public:
  using Context = QORkyvAMSOffsetConstrainerContext;
  static long GetFreeBorderEdges(QORFace* iFace, QORBody* iBody, QORListPtrQOREdge& ioEdges);
  static QORFace* GetUniqueFace(QORBody* iBody, QOREdge* iEdge);  // null unless it bounds one face only
  /// Each chain in the order of travel. E_FAIL where more than two edges meet.
  static long OrderEdgesInChains(QORBody* iBody, const QORListPtrQOREdge& iEdges,
                                 std::vector<QORListPtrQOREdge>& oChains);
  static QORVertex* GetChainStartVertex(const QORListPtrQOREdge& iEdges);

  /// Places on a face along one of its edges, evenly spread and without its ends.
  static void SampleEdgeOnFace(QOREdge* iEdge, QORFace* iFace, int iCount, std::vector<QORSurParam>& ioPlaces);
  static long ComputePointAndNormalAtVertex(Context* iContext, QORFace* iFace, QORVertex* iVertex, QOREdge* iEdge,
                                            QORMathPoint& oPoint, QORMathDirection& oNormal);
  /// Of each point along its direction; -1: nothing is opposite, or it is touched.
  static std::vector<double> ComputeProjectionDistances(Context* iContext, const std::vector<QORMathPoint>& iPoints,
                                                        const std::vector<QORMathDirection>& iDirections,
                                                        QORBody* iTarget);
  /// The same for points that share a direction.
  static std::vector<double> Project(Context* iContext, const std::vector<QORMathPoint>& iPoints,
                                     const QORMathDirection& iDirection, QORBody* iTarget);
  static double ComputeMeanOfPositiveValues(const std::vector<double>& iValues);  // -1: there are none
  static void ComputeStatistics(const std::vector<double>& iValues, double& oLeast, double& oMost, double& oMean);
  static QORBody* CreateEdgeWireBody(Context* iContext, QOREdge* iEdge);
  static QORBody* ExtractWorkOppositeBody(Context* iContext, const QORListPtrQORFace& iFaces, QORBody* iOpposite);
};

/// Straight wires that show what was measured.
class QORExport QORAMSOffsetConstrainerDebug {
 public:
  /// A part of the body, or a new one. Null when it is too short.
  static QORBody* CreateSegmentBody(QORkyvAMSOffsetConstrainerContext* iContext, const QORMathPoint& iFrom,
                                    const QORMathPoint& iTo, QORBody* ioBody, const std::string& iName);
};

class QORExport QORAMSOffsetConstrainerImpl : public QORDRepExtTopOperator {
 public:
  QORAMSOffsetConstrainerImpl(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                              QORBody* iOpposite);
  ~QORAMSOffsetConstrainerImpl() override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;

  QORBody *const _InitBody, *const _OppositeBody;
  QORBody* _WorkOppositeBody = nullptr;
  QORListPtrQORFace _FacesToConstrain, _AllowedOppositeFaces;
  std::unique_ptr<QORkyvAMSOffsetConstrainerContext> _Context;

 private:
  void ForgetWorkBody();
};
