#pragma once
#include "Maths/PointVector.h"
#include "Topology/RecordFields.h"

class QORHybridVariableOffsetImp;

/// A skin offset by a value that differs from place to place. The base surface is divided into areas: some move by one
/// value, others by what wires and points on them say, smoothly in between. Where the skin is smooth the result is;
/// where it is sharp, the offsets of both sides meet.
///
///   std::unique_ptr<QORHybridVariableOffsetOpe> offset(QORCreateTopHybridVariableOffset(data, skin));
///   const double thin = 2, thick = 4;
///   offset->AppendSubBody(left, 1, {}, &thin);
///   offset->AppendSubBody(middle, 1, {}, nullptr);  // from 2 to 4
///   offset->AppendSubBody(right, 1, {}, &thick);
///   offset->Run();
///   QORBody* result = offset->GetResult();
///
/// Errors and warnings: QORHybridVariableOffsetMessages.h. Lengths are in mm, values go along the normals of the base
/// surface for an area that looks like it, against those of the area itself for one that looks the other way.
class QORExport QORHybridVariableOffsetOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORHybridVariableOffsetOpe);
  QORDeclareRecord();

 public:
  QORHybridVariableOffsetOpe(const QORTopData& iData, QORBody* iBaseSurface);
  ~QORHybridVariableOffsetOpe() override;

  // Inputs. Each body counts once.
  /// An area, a skin on the base surface: oriented like it (1) or against it (-1). Without a value it is variable.
  void AppendSubBody(QORBody* iShell, short iOrientation, const QORListPtrQORFace& iFacesToRemove,
                     const double* iValue);
  void AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces);
  /// A wire along the border of a variable area, with one value, with one at each end, or with none: then it runs
  /// between those of the points and areas at its ends.
  void AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd);
  /// The same with values at places along the wire, those of its ends among them: smoothly in between.
  void AppendWireBody(QORBody* iWire, const QORListValQORMathPoint& iPlaces, const QORRawColldouble& iValues);
  void AppendMediumWireBody(QORBody* iWire, double iValue);  // a smooth one inside a variable area
  void AppendVertexBody(QORBody* iVertex, double iValue);    // on a border of a variable area

  // How areas meet.
  /// 0 each constant area by itself; 1 (preset) those that touch are offset together; 2 the same for composite parts:
  /// constant wires win at sharp edges.
  void SetMultiConstantMode(short iMode);
  void SetTangentMultiConstantAllowedMode(short iOn);  // different values may meet at a smooth edge
  void SetMediumCurveMode(short iMode);                // not 0: constant wires inside an area are found and checked
  void SetCompositeOptionsMode(short iOn);             // free borders are variable, nothing is made tangent
  void SetLinearDeformationMode(short iOn);            // the same, and values run straight from border to border
  void SetVariableAreasAutomaticSplit(short iMode);    // 1 or 2: areas with holes are divided
  void SetLayDownTolerance(double iTolerance);         // of wires and points on the areas; at least the resolution

  // What to do with faces that fail.
  /// 0: one that fails is an error. Else the result lacks it, and the error is kept.
  void SetPartialResultMode(short iMode);
  /// Both on: faces that would fold, such as tight fillets, are taken out first.
  void SetOffsetMixte(unsigned char iOn);
  void SetLocalRegularization(unsigned char iOn);

  // What to make of the result.
  void SetThickSurfaceMode(unsigned char iOn);  // the solid between the areas and their offset
  void SetVolumicSimplificationMode(short iMode);
  void SetG0Hermetization(short iOn);  // gaps along variable areas are closed down to the target
  void SetG0HermetizationTarget(double iGap);
  void SetG1Smoothing(short iOn);  // small creases there are taken out down to the target
  void SetG1SmoothingTarget(double iDegrees);
  void SetDeviationMode(unsigned char iOn);  // neither moves a face farther than this
  void SetDeviationAllowed(double iDeviation);

  void SetVUXProgressBar(QORVUXProgressBar* iBar);
  void SetVUXMode(short iMode) const;  // above 0: intermediate bodies get names

  // After the run.
  void GetErrorWithPartialResultMode(QORError*& oError) const;                  // or null; it stays the operator's
  void GetOffsetErrorOnSubShellBody(QORBody* iShell, QORError*& oError) const;  // the same for one area
  void GetTrickyFacesOnSubShellBody(QORBody* iShell, QORListPtrQORFace& oFaces) const;

  int RunOperator() override;  // 1
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  using QORTopOperator::DumpOutput;

 private:
  std::unique_ptr<QORHybridVariableOffsetImp> _implementation;
};

QORExport QORHybridVariableOffsetOpe* QORCreateTopHybridVariableOffset(const QORTopData& iData, QORBody* iBaseSurface);
