#pragma once
// For printing in layers: how a part stands best on the plate, and what holds up its overhangs. Angles are in radians;
// a face overhangs where it looks down and is less steep than the overhang angle, unless it lies on the plate.
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Base/CellLists.h"
#include "Base/MessageTable.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"
#include "Meshes/PolyMesh.h"
#include "Topology/Operator.h"

namespace printing {
struct ConePlaces;
struct Holes;
}  // namespace printing

inline const QORMessageKey QORPrintNoPart("TopOpInPrintNoPart", "There is no part with faces to be printed."),
    QORPrintPlateAslant("TopOpInPrintPlateAslant", "The plate does not lie square to the direction of printing."),
    QORPrintUnderPlate("TopOpInPrintUnderPlate", "The part reaches below the plate."),
    QORPrintBadAngle("TopOpInPrintBadAngle", "The overhang angle must lie between 0 and 90 degrees."),
    QORPrintBadCones("TopOpInPrintBadCones", "The cones need a spacing and two radii larger than 0."),
    QORPrintBadSizes("TopOpInPrintBadSizes", "A size wanted for the supports is negative or out of its range."),
    QORPrintNothingHangs("TopOpInPrintNothingHangs", "Nothing of the part overhangs; it needs no supports."),
    QORPrintNoRoom("TopOpInPrintNoRoom", "Between the plate and these overhangs there is no room for a support."),
    QORPrintNotFitted("TopOpInPrintNotFitted", "Some supports cannot be fitted to the part; they were left out."),
    QORPrintNoConeSupport("TopOpInPrintNoConeSupport", "The cone supports to be rounded are not given."),
    QORPrintNoFillet("TopOpInPrintNoFillet", "Some supports have no room for the rounding wanted; it was left out."),
    QORPrintBadProfile("TopOpInPrintBadProfile", "The profile of the perforation is no closed, flat line or face."),
    QORPrintBadRows("TopOpInPrintBadRows", "The rows of the perforation need directions and steps larger than 0."),
    QORPrintNoHole("TopOpInPrintNoHole", "The perforation does not meet these supports."),
    QORPrintAllHoles("TopOpInPrintAllHoles", "The perforation leaves nothing of a support."),
    QORPrintNoMesh("TopOpInPrintNoMesh", "The supports cannot be meshed."),
    QORPrintBadLimits("TopOpInPrintBadLimits", "The limits for the position of the part contradict each other."),
    QORPrintNoPosition("TopOpInPrintNoPosition", "In no position does the part keep all limits.");

/// Cones that stand on the plate and hold up the overhangs of parts, each a result. They keep off the part; where it
/// leaves no room for a wide foot they are as slender as their tops.
///
///   std::unique_ptr<QORMultiConeSupport> cones(QORCreateMultiConeSupport(factory, data));
///   cones->AppendBody(part);
///   cones->Run();
class QORExport QORMultiConeSupport : public QORTopMultiResult {
  QORVUXDeclareMetaClass(QORMultiConeSupport);

 public:
  QORMultiConeSupport(QORGeoFactory* iFactory, const QORTopData& iData) : QORTopMultiResult(1, iFactory, iData) {}
  void AppendBody(QORBody* iPart);
  void SetDirection(const QORMathDirection& iUp) { _up = iUp; }   // from the plate up; preset: the plate's, else z
  void SetPlate(const QORMathPlane& iPlate) { _plate = iPlate; }  // preset: under the lowest point of the part
  void SetOverhangAngle(double iAngle) { _angle = iAngle; }       // preset 45 degrees
  void SetConeRadii(double iFoot, double iTop) { _foot = iFoot, _top = iTop; }  // preset 2 and 0.5
  void SetSpacing(double iStep) { _spacing = iStep; }                           // of their rows; preset 5
  void SetClearance(double iGap) { _gap = iGap; }       // between supports and part; preset 0: they touch it
  void SetHollow(unsigned char iOn) { _hollow = iOn; }  // 1: only the skin of their sides
  void SetMerged(unsigned char iOn) { _merged = iOn; }  // 1: one result, in which cones that meet are one
  int RunOperator() override;

 private:
  friend class QORMultiConeSupportFillet;
  printing::ConePlaces FindCones(QORTopOperator& ioCaller, double iRounding) const;
  QORListPtrQORBody _parts;
  std::optional<QORMathDirection> _up;
  std::optional<QORMathPlane> _plate;
  double _angle = QORPI / 4, _foot = 2, _top = 0.5, _spacing = 5, _gap = 0;
  unsigned char _hollow = 0, _merged = 0;
};
QORExport QORMultiConeSupport* QORCreateMultiConeSupport(QORGeoFactory* iFactory, const QORTopData& iData);

/// How supports are finished: rounded, hollowed, perforated. Cones have the same holes each.
class QORExport QORSupportFinish {
 public:
  void SetOutpuMeshSAG(double iSag) { _sag = iSag; }  // of the mesh of the result; preset 0: none is made
  /// The outer upright edges of blocks get round, cones widen onto the plate. Preset 0: no rounding.
  void SetFilletRadius(double iRadius) { _radius = iRadius; }
  void SetThickness(double iWall) { _wall = iWall; }  // hollow, open at both ends, with such walls; preset 0: full
  /// The section of the holes, a flat closed wire or face; they run square to it. Null: no holes.
  void SetPerforationProfile(QORBody* iProfile) { _profile = iProfile; }
  // One of these repeats the hole, as far as the support reaches: round its side, along a row, along rows of rows.
  void SetCurvilinearPerfo(double iStep);
  void SetOneAxisPerfo(const QORMathVector& iAlong, double iStep);
  void SetTwoAxisPerfo(const QORMathVector& iFirst, const QORMathVector& iSecond, double iFirstStep,
                       double iSecondStep);
  /// Where the middle of the first profile goes; preset: it stays where it is.
  void SetPerforationStart(const QORMathPoint& iPoint) { _start = iPoint; }
  /// 1: so deep from the profile into the support; 0 (preset): all through it.
  void SetPerforationDepth(unsigned char iLimited, double iDepth) { _limited = iLimited, _depth = iDepth; }

 protected:
  enum Rows { Single, Round, Row, Grid };
  printing::Holes GetHoles(const QORTopOperator& iCaller) const;  // raises on what cannot be
  QORVar<QORIPolyMesh> MeshOf(QORBody* iResult, const QORTopOperator& iCaller) const;
  double _sag = 0, _radius = 0, _wall = 0;
  QORBody* _profile = nullptr;
  Rows _rows = Single;
  QORMathVector _along[2];
  double _steps[2] = {0, 0};
  std::optional<QORMathPoint> _start;
  unsigned char _limited = 0;
  double _depth = 0;
};

/// One support, or several in one result.
class QORExport QORSupportFillet : public QORTopOperator, public QORSupportFinish {
  QORVUXDeclareMetaClass(QORSupportFillet);

 public:
  QORIPolyMesh* GetMeshResult() const { return _mesh; }  // the operator's; null when no sag is set
  QORBody* GetExactResult() { return GetResult(); }

 protected:
  using QORTopOperator::QORTopOperator;
  QORVar<QORIPolyMesh> _mesh;
};

/// Blocks that fill the room between overhangs and what lies below them.
///
///   std::unique_ptr<QORVolumeSupportFillet> blocks(QORCreateVolumeSupportFillet(factory, configuration));
///   blocks->AppendBody(part);
///   blocks->Run();
class QORExport QORVolumeSupportFillet : public QORSupportFillet {
  QORVUXDeclareMetaClass(QORVolumeSupportFillet);

 public:
  QORVolumeSupportFillet(QORGeoFactory* iFactory, const QORTopData& iData) : QORSupportFillet(iFactory, iData) {}
  void AppendBody(QORBody* iPart);
  void SetDirection(const QORMathDirection& iUp) { _up = iUp; }   // as for cones
  void SetPlate(const QORMathPlane& iPlate) { _plate = iPlate; }  // as for cones
  void SetOverhangAngle(double iAngle) { _angle = iAngle; }       // preset 45 degrees
  /// Blocks end so far below the faces that they hold, and stay as far inside their outlines. Preset 0: they touch.
  void SetClearance(double iGap) { _gap = iGap; }
  void SetMinArea(double iArea) { _leastArea = iArea; }   // smaller overhangs hold by themselves; preset 0
  void SetDraftAngle(double iAngle) { _draft = iAngle; }  // the sides lean in towards the plate; preset 0
  double GetVolume() const { return _volume; }            // of the result
  int RunOperator() override;

 private:
  QORListPtrQORBody _parts;
  std::optional<QORMathDirection> _up;
  std::optional<QORMathPlane> _plate;
  double _angle = QORPI / 4, _gap = 0, _leastArea = 0, _draft = 0, _volume = 0;
};
QORExport QORVolumeSupportFillet* QORCreateVolumeSupportFillet(QORGeoFactory* iFactory,
                                                               QORSoftwareConfiguration* iConfiguration);

/// Several supports, each a result.
class QORExport QORMultiSupportFillet : public QORTopMultiResult, public QORSupportFinish {
  QORVUXDeclareMetaClass(QORMultiSupportFillet);

 public:
  QORIPolyMesh* GetMeshResult() const { return _mesh; }  // of all; the operator's, null when no sag is set
  QORBody* GetExactResult() const { return _all; }       // all in one body
  int GetNbOfSupports() const { return GetNumberOfResults(); }

 protected:
  using QORTopMultiResult::QORTopMultiResult;
  QORVar<QORIPolyMesh> _mesh;
  QORBody* _all = nullptr;
};

/// The cones of a cone support, finished.
class QORExport QORMultiConeSupportFillet : public QORMultiSupportFillet {
  QORVUXDeclareMetaClass(QORMultiConeSupportFillet);

 public:
  QORMultiConeSupportFillet(QORGeoFactory* iFactory, const QORTopData& iData)
      : QORMultiSupportFillet(1, iFactory, iData) {}
  void SetConeSupport(QORMultiConeSupport* iCones) { _cones = iCones; }  // stays the caller's; need not have run
  /// What the run made, in one line: "12 supports, 12 rounded, volume 340.5". Valid until the next run.
  const char* Summary() const { return _summary.c_str(); }
  int RunOperator() override;

 private:
  QORMultiConeSupport* _cones = nullptr;
  std::string _summary;
};
QORExport QORMultiConeSupportFillet* QORCreateMultiConeSupportFillet(QORGeoFactory* iFactory,
                                                                     QORSoftwareConfiguration* iConfiguration);

/// The best position of a part for printing in layers. It stands by itself there, keeps all limits, and has the lowest
/// score: the sum of what the weights tell. The part is what the factory holds: its bodies with faces; once faces are
/// fixed or forbidden, the bodies that these belong to.
///
///   std::unique_ptr<QORPrintSetup> setup(QORCreatePrintSetup(factory, configuration));
///   if (setup->ComputePosition()) Move(part, setup->GetTransformation());
class QORExport QORPrintSetup : public QORVUXOperator {
  QORVUXDeclareMetaClass(QORPrintSetup);

 public:
  QORPrintSetup(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration);

  // Limits of the printer. The part comes into the middle of its room; preset: no limits, the plate z = 0.
  void SetVolume(const QORMathBox& iRoom) { _room = iRoom; }
  const QORMathBox& GetVolume() const { return _room; }
  void SetPlate(const QORMathPlane& iPlate) { _plate = iPlate; }
  const QORMathPlane& GetPlate() const { return _plate; }
  void SetDirection(const QORMathDirection& iUp) { _up = iUp; }  // from the plate up; preset z
  const QORMathDirection& GetDirection() const { return _up; }
  void SetOverhangAngle(double iAngle) { _angle = iAngle; }  // preset 45 degrees
  double GetOverhangAngle() const { return _angle; }
  void SetLayerHeight(double iHeight) { _layer = iHeight; }  // heights count in whole layers; preset 0: as they are
  double GetLayerHeight() const { return _layer; }
  void SetClearance(double iGap) { _gap = iGap; }  // between plate and part, which then stands on supports
  double GetClearance() const { return _gap; }
  void SetPartSpacing(double iGap) { _spacing = iGap; }  // kept free on all sides in the room of the printer
  double GetPartSpacing() const { return _spacing; }
  void SetMinHeight(double iHeight) { _leastHeight = iHeight; }  // of the part as it stands
  double GetMinHeight() const { return _leastHeight; }
  void SetMaxHeight(std::optional<double> iHeight) { _mostHeight = iHeight; }
  std::optional<double> GetMaxHeight() const { return _mostHeight; }

  // What a position costs. Lengths, areas and volumes count in shares of the part's size, its square and its cube.
  void SetSupportDensity(double iShare) { _density = iShare; }  // matter in the volume of supports; preset 1
  double GetSupportDensity() const { return _density; }
  void SetSupportOffset(double iWidth) { _offset = iWidth; }  // so far supports reach beyond overhangs; preset 0
  double GetSupportOffset() const { return _offset; }
  void SetHeightWeight(double iWeight) { _heightWeight = iWeight; }  // of the height; preset 0.1
  double GetHeightWeight() const { return _heightWeight; }
  void SetSupportWeight(double iWeight) { _supportWeight = iWeight; }  // of the overhanging area; preset 1
  double GetSupportWeight() const { return _supportWeight; }
  void SetAreaWeight(double iWeight) { _areaWeight = iWeight; }  // of the area taken up on the plate; preset 0
  double GetAreaWeight() const { return _areaWeight; }
  void SetVolumeWeight(double iWeight) { _volumeWeight = iWeight; }  // of the matter in supports; preset 0
  double GetVolumeWeight() const { return _volumeWeight; }

  // Which positions are looked at.
  void SetAngleStep(double iAngle) { _step = iAngle; }  // between directions tried; preset 15 degrees
  double GetAngleStep() const { return _step; }
  void SetMaxPositions(int iNumber) { _most = iNumber; }  // compared at most; preset 0: no limit
  int GetMaxPositions() const { return _most; }
  void SetFixedAxis(const QORMathDirection& iAxis) { _axis = iAxis; }  // the part may turn about this direction only
  QORMathDirection GetFixedAxis() const { return _axis.value_or(QORMathK); }
  void SetFixedFaces(const QORListPtrQORFace& iFaces) { _fixed = iFaces; }  // on one of which it must stand
  const QORListPtrQORFace& GetFixedFaces() const { return _fixed; }
  void SetForbiddenFaces(const QORListPtrQORFace& iFaces) {
    _forbidden = iFaces;
  }  // neither on the plate nor supported
  const QORListPtrQORFace& GetForbiddenFaces() const { return _forbidden; }
  void SetMeshSag(double iSag) { _sag = iSag; }  // preset 0: a thousandth of the size
  double GetMeshSag() const { return _sag; }
  void SetTolerance(double iLength) { _tolerance = iLength; }  // so near to the plate a face lies on it; preset 0.01
  double GetTolerance() const { return _tolerance; }
  void SetProgress(std::unique_ptr<QORVUXVirtual> iProgress) { _progress = std::move(iProgress); }
  QORVUXVirtual* GetProgress() const { return _progress.get(); }  // a QORVUXProgressBar is moved, and may interrupt

  // The result. Before the run, the transformation is the position to start from.
  void SetTransformation(QORMathTransformation iPosition) { _position = iPosition; }
  QORMathTransformation GetTransformation() const { return _position; }
  void SetScore(double iScore) { _score = iScore; }
  double GetScore() const { return _score; }
  void SetStatus(int iStatus) { _status = iStatus; }
  int GetStatus() const { return _status; }  // 0 found, 1 no position keeps all limits, -1 not computed

  /// False when no position keeps all limits: then the transformation stays. Raises on what makes no sense.
  bool ComputePosition();
  int RunOperator() override;  // the same, but raises when there is none

 private:
  struct Standing {
    QORMathTransformation move;
    double area;  // of the rectangle that it takes up on the plate
  };
  std::optional<Standing> StandOn(const QORMathDirection& iRest, const std::vector<QORMathPoint>& iPoints) const;
  QORMathBox _room;
  QORMathPlane _plate;
  QORMathDirection _up = QORMathK;
  double _angle = QORPI / 4, _layer = 0, _gap = 0, _spacing = 0, _leastHeight = 0;
  std::optional<double> _mostHeight;
  double _density = 1, _offset = 0, _heightWeight = 0.1, _supportWeight = 1, _areaWeight = 0, _volumeWeight = 0;
  double _step = QORPI / 12;
  int _most = 0;
  std::optional<QORMathDirection> _axis;
  QORListPtrQORFace _fixed, _forbidden;
  double _sag = 0, _tolerance = 0.01;
  std::unique_ptr<QORVUXVirtual> _progress;
  QORMathTransformation _position;
  double _score = 0;
  int _status = -1;
};
QORExport QORPrintSetup* QORCreatePrintSetup(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration);
