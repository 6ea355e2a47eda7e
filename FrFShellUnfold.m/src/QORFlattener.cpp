/*
 * Gives the flatteners a common base whose operations throw until a derived class replaces them,
 * and one such class that hands its calls on to _ParamOperator. Callers can work through a
 * QORFlattener reference and need not know which method lays the shell flat. An operation that a
 * strategy does not replace ends in an exception, not in an error code. The forwarding methods add
 * no checks of their own.
 */
#include "QORFlattener.h"

#include "Base/Error.h"

// The attribute matters: the int functions below end in this call and have no return statement, so
// control must not come back from it.
[[noreturn]] static void Refuse() {
  QORError::Throw(new QORTopOpIntError(14, "TopOpIntNotImplemented", "QORTopologicalOperators"));
}

int QORFlattener::SetConstrainedUV(QORRawCollint*, QORRawColldouble*, QORRawColldouble*) { Refuse(); }
int QORFlattener::SetConstrainedUV(QORRawCollint*, QORRawColldouble*) { Refuse(); }
void QORFlattener::GetUVLimits(double*) { Refuse(); }
int QORFlattener::GetXYZforUV(double, double, double&, double&, double&) { Refuse(); }
int QORFlattener::GetUVforVertex(int, double&, double&) { Refuse(); }
int QORFlattener::ComputeDistortion(int, double&, double&, double&) { Refuse(); }
int QORFlattener::GetDistortionforUV(double, double, double&) { Refuse(); }
int QORFlattener::GetDistortionforVertex(int, double&) { Refuse(); }
int QORFlattener::ApplyCorrectionRatio(double, double&, double&, double&) { Refuse(); }
int QORFlattener::DistributeDistortion(double, double&, double&, double&) { Refuse(); }
int QORFlattener::SetStrain(double*, int, int) { Refuse(); }

QORFlattenerParamStrategy::QORFlattenerParamStrategy(const int* iTriangles, const int* iTriangleIds,
                                                     const double* iVertices, int iNbTriangles, int iNbVertices,
                                                     QORSoftwareConfiguration* iConfiguration, int iMode)
    : _ParamOperator(iTriangles, iTriangleIds, iVertices, iNbTriangles, iNbVertices, iConfiguration, iMode) {}

// Places hold two numbers for each vertex, u then v, and angles hold one: vertices {4, 7} go with
// four places and two angles. The operator takes references, so none of the three pointers may be
// null.
int QORFlattenerParamStrategy::SetConstrainedUV(QORRawCollint* iVertices, QORRawColldouble* iPlaces,
                                                QORRawColldouble* iAngles) {
  // The operator's code goes back unchanged; QORConstraintManager::TurnBorders takes 0 for
  // success.
  return _ParamOperator.SetConstrainedUV(*iVertices, *iPlaces, *iAngles);
}
int QORFlattenerParamStrategy::SetConstrainedUV(QORRawCollint* iVertices, QORRawColldouble* iPlaces) {
  return _ParamOperator.SetConstrainedUV(*iVertices, *iPlaces);
}
int QORFlattenerParamStrategy::Run(double* iUnused) { return _ParamOperator.Run(iUnused); }
int QORFlattenerParamStrategy::GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) {
  return _ParamOperator.GetXYZforUV(iU, iV, oX, oY, oZ);
}
int QORFlattenerParamStrategy::GetUVforVertex(int iVertex, double& oU, double& oV) {
  return _ParamOperator.GetUVforVertex(iVertex, oU, oV);
}
int QORFlattenerParamStrategy::ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) {
  return _ParamOperator.ComputeDistortion(iVertex, oLeast, oMost, oMean);
}
int QORFlattenerParamStrategy::GetDistortionforUV(double iU, double iV, double& oDistortion) {
  return _ParamOperator.GetDistortionforUV(iU, iV, oDistortion);
}
int QORFlattenerParamStrategy::GetDistortionforVertex(int iVertex, double& oDistortion) {
  return _ParamOperator.GetDistortionforVertex(iVertex, oDistortion);
}
int QORFlattenerParamStrategy::ApplyCorrectionRatio(double iRatio, double& oLeast, double& oMost, double& oMean) {
  return _ParamOperator.ApplyCorrectionRatio(iRatio, oLeast, oMost, oMean);
}
int QORFlattenerParamStrategy::DistributeDistortion(double iShare, double& oLeast, double& oMost, double& oMean) {
  return _ParamOperator.DistributeDistortion(iShare, oLeast, oMost, oMean);
}
// The weights go on as a bare pointer without a count, so their number has to fit what the
// operator expects.
int QORFlattenerParamStrategy::SetStrain(double* iWeights, int iAngleWithSize, int iNoScaling) {
  _ParamOperator.SetWeights(iWeights, iAngleWithSize, iNoScaling);
  // The result is 0 for whatever weights are given, so callers learn nothing from it.
  return 0;
}
