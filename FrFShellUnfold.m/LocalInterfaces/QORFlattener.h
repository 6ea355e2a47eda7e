#pragma once
#include <memory>

#include "Base/Collection.h"
#include "Base/Export.h"
#include "Base/TopData.h"
#include "Meshes/Flattening.h"

class QORFace;

/// How the mesh of a shell is laid flat. A flattener answers what it can; for the rest it raises
/// "TopOpIntNotImplemented". Run gives 0 when done; vertices count from 0; distortions are ratios, flat to folded
/// length.
class QORFlattener {
 public:
  virtual ~QORFlattener() = default;
  virtual int SetConstrainedUV(QORRawCollint* iVertices, QORRawColldouble* iPlaces, QORRawColldouble* iAngles);
  virtual int SetConstrainedUV(QORRawCollint* iVertices, QORRawColldouble* iPlaces);
  virtual int Run(double* = 0) = 0;
  virtual void GetUVLimits(double oLimits[4]);
  virtual int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ);
  virtual int GetUVforVertex(int iVertex, double& oU, double& oV);
  virtual void SetCurrentFace(QORFace*) {}
  virtual int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean);
  virtual int GetDistortionforUV(double iU, double iV, double& oDistortion);
  virtual int GetDistortionforVertex(int iVertex, double& oDistortion);
  virtual int ApplyCorrectionRatio(double iRatio, double& oLeast, double& oMost, double& oMean);
  virtual int DistributeDistortion(double iShare, double& oLeast, double& oMost, double& oMean);
  virtual void AcceptInternalBoundarie(unsigned char) {}
  virtual void KeepApart() {}
  virtual void SettleLater() {}
  virtual void Settle() {}
  virtual int SetStrain(double* iWeights, int iAngleWithSize, int iNoScaling);
};

/// With as little strain as possible: for every shell that is no ship's hull.
class QORFlattenerParamStrategy : public QORFlattener {
 public:
  QORFlattenerParamStrategy(const int* iTriangles, const int* iTriangleIds, const double* iVertices, int iNbTriangles,
                            int iNbVertices, QORSoftwareConfiguration* iConfiguration, int iMode);
  /// Lengths of the sides on the shell itself, from each corner to the next.
  void SetSides(const double* iPerCorner) { _ParamOperator.SetSides(iPerCorner); }
  void SetUV(const std::vector<double>& iUv) { _ParamOperator.SetUV(iUv); }  // of the mesh as others have moved it

  int SetConstrainedUV(QORRawCollint* iVertices, QORRawColldouble* iPlaces, QORRawColldouble* iAngles) override;
  int SetConstrainedUV(QORRawCollint* iVertices, QORRawColldouble* iPlaces) override;
  int Run(double* = 0) override;
  void GetUVLimits(double oLimits[4]) override { _ParamOperator.GetUVLimits(oLimits); }
  int GetXYZforUV(double iU, double iV, double& oX, double& oY, double& oZ) override;
  int GetUVforVertex(int iVertex, double& oU, double& oV) override;
  int ComputeDistortion(int iVertex, double& oLeast, double& oMost, double& oMean) override;
  int GetDistortionforUV(double iU, double iV, double& oDistortion) override;
  int GetDistortionforVertex(int iVertex, double& oDistortion) override;
  int ApplyCorrectionRatio(double iRatio, double& oLeast, double& oMost, double& oMean) override;
  int DistributeDistortion(double iShare, double& oLeast, double& oMost, double& oMean) override;
  void AcceptInternalBoundarie(unsigned char iOpen) override { _ParamOperator.AcceptInternalBoundarie(iOpen); }
  void KeepApart() override { _ParamOperator.KeepApart(); }
  void SettleLater() override { _ParamOperator.SettleLater(); }
  void Settle() override { _ParamOperator.Settle(); }
  int SetStrain(double* iWeights, int iAngleWithSize, int iNoScaling) override;

 private:
  QORParamOperator _ParamOperator;
};
