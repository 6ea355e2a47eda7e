#pragma once
// What a body shows from outside: lines at which it turns away, the room that it takes up on a lathe, where water would
// gather in it; and the room of a thick sheet in it.
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Base/MessageTable.h"
#include "Maths/LinePlaneFrame.h"
#include "Meshes/PolyMesh.h"
#include "Topology/Operator.h"

class QORSurface;

inline const QORMessageKey QOROutlineNothingToSee("TopOpInOutlineNothingToSee",
                                                  "There are no faces here that could turn away from the view."),
    QOROutlineNothingTurns("TopOpInOutlineNothingTurns", "Nothing turns away from the view here."),
    QOROutlineNothingTurnsSmoothly("TopOpInOutlineNothingTurnsSmoothly",
                                   "No face turns away from the view smoothly; sharp edges were not asked for."),
    QOROutlineNoSide("TopOpInOutlineNoSide", "The body is nowhere seen from one side more than from the other."),
    QOROutlineLineIsOpen("TopOpInOutlineLineIsOpen",
                         "The line has a gap here: faces run almost along the view, or do not quite meet."),
    QOROutlineNoView("TopOpInOutlineNoView", "No view is given: neither a direction nor a point nor a movement."),
    QOROutlineNoAxis("TopOpInOutlineNoAxis", "The axis of the turn has no direction."),
    QOROutlineAxisOffPlane("TopOpInOutlineAxisOffPlane",
                           "The axis of the turn does not run along the plane of the profile."),
    QOROutlineNothingToTurn("TopOpInOutlineNothingToTurn", "There is no body with faces to turn."),
    QOROutlineNothingToDrain("TopOpInOutlineNothingToDrain", "There is neither a skin nor a mesh to look for lows on."),
    QOROutlineNothingLow("TopOpInOutlineNothingLow", "Nowhere does the ground rise to both sides of a line."),
    QOROutlineNothingToThicken("TopOpInOutlineNothingToThicken",
                               "The sheet cannot be made thick: it has no faces, or both sides lie at one distance."),
    QOROutlineNothingToTrim("TopOpInOutlineNothingToTrim", "There are no faces out of which a sheet could be taken."),
    QOROutlineNoSuchSide("TopOpInOutlineNoSuchSide",
                         "The side of the thick sheet cannot follow the surface wanted at this border."),
    QOROutlineApart("TopOpInOutlineApart",
                    "The thick sheet does not reach into the body; there is nothing to take away."),
    QOROutlineAllGone("TopOpInOutlineAllGone", "Nothing of the body would be left.");

/// The lines at which bodies turn away from the view: on round faces and, when asked for, over edges. They are laid on
/// the faces unless an output plane is set. Preset: the view along z, all lines that can be seen.
///
///   std::unique_ptr<QORTopSilhouette> outline(QORCreateTopSilhouette(factory, data, part));
///   outline->SetViewDirection(QORMathDirection(0, 1, 0));
///   outline->Run();
class QORExport QORTopSilhouette : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopSilhouette);

 public:
  QORTopSilhouette(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBodies);
  void SetViewDirection(const QORMathDirection& iDirection);  // from the eye to the bodies
  void SetViewPoint(const QORMathPoint& iEye);                // in place of a direction
  /// The lines as they are seen on this plane. With sharp edges the outermost ones are closed; a warning names gaps.
  void SetOutputPlane(const QORMathPlane& iPlane);
  void SetHiddenLines(unsigned char iOn) { _hidden = iOn; }    // 1: also what lies behind matter; preset 0
  void SetOuterOnly(unsigned char iOn) { _outer = iOn; }       // 1: only the outermost lines, without those of holes
  void SetSharpEdges(unsigned char iOn) { _sharp = iOn; }      // 1: also edges over which they turn away; preset 0
  void SetTolerance(double iLength) { _tolerance = iLength; }  // of lines on the output plane and of their ends
  int GetNumberOfWires() const { return _wires; }
  void GetFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_faces); }  // at which the lines lie
  int RunOperator() override;

 private:
  QORListPtrQORBody _bodies;
  QORMathVector _direction{0, 0, 1};
  QORMathPoint _eye;
  QORMathPlane _plane;
  bool _hasEye = false, _hasPlane = false, _hidden = false, _outer = false, _sharp = false;
  double _tolerance = 0;
  int _wires = 0;
  QORListPtrQORFace _faces;
};
QORExport QORTopSilhouette* QORCreateTopSilhouette(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
QORExport QORTopSilhouette* QORCreateTopSilhouette(QORGeoFactory* iFactory, const QORTopData& iData,
                                                   const QORListPtrQORBody& iBodies);

/// The closed lines on a body that part its two sides, as the halves of a mold do. A wall along the view belongs to the
/// side with which it has more border in common, so that it has one line, which runs round the largest section.
class QORExport QORTopPartingLine : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopPartingLine);

 public:
  QORTopPartingLine(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void SetViewPoint(const QORMathPoint& iEye);                // in place of a direction
  void SetViewDirection(const QORMathDirection& iDirection);  // preset z
  /// A second journal that is to tell of the lines, besides that of the operator.
  void SetJournalList(QORVUXJournalList& ioJournal) { _journal = &ioJournal; }
  QORVUXJournalList* GetJournalList() { return _journal ? _journal : GetJournal(); }
  /// The sides are those ahead and behind while the body moves: by the first vector, and round the second one, which
  /// stands at the origin and is as long as the turn is quick.
  void SetVolumetricSweepMode(const QORMathVector& iMove, const QORMathVector& iTurn);
  /// All faces of the body: 1 towards where the view leads, -1 against it, 0 on both sides.
  void GetListOfFacesAndSides(QORListPtrQORFace& ioFaces, QORRawCollint& ioSides) const;
  int RunOperator() override;

 private:
  enum Mode { Along, From, Moving };
  QORBody* _body;
  Mode _mode = Along;
  QORMathVector _direction{0, 0, 1}, _turn;
  QORMathPoint _eye;
  QORVUXJournalList* _journal = nullptr;
  QORListPtrQORFace _faces;
  std::vector<int> _sides;
};
QORExport QORTopPartingLine* QORCreateTopPartingLine(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);

/// The smallest blank that holds its bodies while they turn: its profile, from the axis out and back to it. One wire
/// for each stretch of the axis beside which there are bodies. Preset: about z.
///
///   std::unique_ptr<QORMaxTurningEnvelop> blank = QORMaxTurningEnvelop::Create(factory, data);
///   blank->AddInputBody(part, QORTopMainInput);
class QORExport QORMaxTurningEnvelop : public QORTopOperator {
  QORVUXDeclareMetaClass(QORMaxTurningEnvelop);

 public:
  static std::unique_ptr<QORMaxTurningEnvelop> Create(QORGeoFactory* iFactory, const QORTopData& iData);
  void SetRotationAxis(const QORMathLine& iAxis) { _axis = iAxis; }
  const QORMathLine& GetRotationAxis() const { return _axis; }
  /// Where the profile is drawn; preset: any plane through the axis. It must run along the axis.
  void SetOutputPlane(const QORMathPlane& iPlane) { _plane = iPlane, _hasPlane = true; }
  const QORMathPlane& GetOutputPlane() const { return _plane; }
  void SetTolerance(double iLength) { _tolerance = iLength; }  // how far the profile may be off; preset 0.01
  double GetTolerance() const { return _tolerance; }
  int RunOperator() override;

 private:
  using QORTopOperator::QORTopOperator;
  QORMathLine _axis{QORMathPoint(), QORMathVector(0, 0, 1)};
  QORMathPlane _plane{QORMathPoint(), QORMathVector(1, 0, 0), QORMathVector(0, 0, 1)};
  bool _hasPlane = false;
  double _tolerance = 0.01;
};

/// The lines on skins and solids along which water would gather: z rises to both sides. Each is a result.
class QORExport QORLowestLine : public QORTopMultiResult {
  QORVUXDeclareMetaClass(QORLowestLine);

 public:
  static std::unique_ptr<QORLowestLine> Create(QORGeoFactory* iFactory, const QORTopData& iData);
  static std::unique_ptr<QORLowestLine> Create(QORGeoFactory* iFactory, const QORTopData& iData,
                                               const QORVar<QORIPolyMesh>& iMesh);
  void SetMaxAngle(double iAngle) { _maxAngle = iAngle; }  // of a line against the horizontal; preset 45 degrees
  double GetMaxAngle() const { return _maxAngle; }
  void SetMinLength(double iLength) { _minLength = iLength; }  // shorter lines are left out; preset 0
  double GetMinLength() const { return _minLength; }
  int RunOperator() override;

 private:
  QORLowestLine(QORGeoFactory* iFactory, const QORTopData& iData, const QORVar<QORIPolyMesh>& iMesh);
  QORVar<QORIPolyMesh> _mesh;
  double _maxAngle = QORPI / 4, _minLength = 0;
};

/// A sheet made thick, as by QORThickSurfacePlus, and its room taken out of another body. Where a border edge of the
/// sheet lies on a face of the support, the side of the thick sheet there follows that face. The support may be null.
///
///   std::unique_ptr<QORTrimByThick> slot(QORCreateTrimByThick(data, sheet, block, nullptr, 1, -1));
class QORExport QORTrimByThick : public QORDRepOperator {
  QORVUXDeclareMetaClass(QORTrimByThick);

 public:
  QORTrimByThick(const QORTopData& iData, QORBody* iToThick, QORBody* iToTrim, QORBody* iSupport, double iOffset1,
                 double iOffset2);
  static const QORString* GetDefaultOperatorId();
  const QORString* GetOperatorId() override { return GetDefaultOperatorId(); }

  void SetCoefOriForShellToThick(QORShell* iShell, short iSense);  // -1: the distances run against its normals
  // The side of the thick sheet at a border edge of the sheet follows this face or surface.
  void SetSideFaceFromEdge(QOREdge* iEdge, QORFace* iSide);
  void SetSpecSideSurface(QOREdge* iEdge, QORSurface* iSide);
  void SetSideToKeep(short iSide) {
    _side = iSide;
  }  // 1 (preset) what lies outside the thick sheet, -1 what lies in it

  QORBody* GetBodyToThick() const { return _toThick; }
  QORBody* GetBodyToTrim() const { return _toTrim; }
  QORBody* GetBodySupport() const { return _support; }
  double GetOffset_1() const { return _offset1; }
  double GetOffset_2() const { return _offset2; }
  /// The faces of the result that lie at the two distances from a face of the sheet. S_OK, or E_FAIL for other faces.
  long GetOffsetMappings(QORFace* iFace, QORListPtrQORFace& ioAtOffset1, QORListPtrQORFace& ioAtOffset2) const;
  /// S_OK when each face of the sheet has left a face in the result, S_FALSE when one of them has not, E_FAIL without
  /// result.
  long CheckOutputOffsetMappings() const;
  // Cells that could not be treated, each with its dimension.
  void GetTrickyCellsToThick(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const;
  void GetTrickyCellsToTrim(QORListPtrQORCell& ioCells, QORRawCollint& ioDimensions) const;
  int RunOperator() override;

  // Accepted, without effect.
  void SetSideForSplittingEdge(QOREdge*, QORShell*, short, short) {}  // the room of the sheet alone decides
  void SetDisconnectingEdge(QOREdge*, QORShell*, QORVUXJournal::Type, QORVUXJournalInfo*, QORVUXJournal::Type,
                            QORVUXJournalInfo*, short) {}  // the journal names what comes of every edge
  void SetCoefOriForShellSupport(QORShell*, short) {}      // a side is the same from either side
  void SetOffsetFaces(QORFace*, QORFace*, QORFace*) {}     // they are computed
  // Offsets are tight, and exact or within the resolution.
  void SetApproxOffsetMode(short) {}
  void SetSimplifyAroundBorderLyingOn(short) {}
  void SetG1HealingMode(unsigned char) {}
  void SetG1HealingTolerance(double) {}

 private:
  struct Side {
    QOREdge* edge;
    QORSurface* surface;
  };
  struct Image {
    QORFace *face, *image;
    int distance;  // 1 or 2
  };
  QORBody *_toThick, *_toTrim, *_support;
  double _offset1, _offset2;
  short _side = 1;
  QORListPtrQORShell _reversed;
  std::vector<Side> _sides;
  std::vector<Image> _images;
  QORListPtrQORCell _trickyToThick, _trickyToTrim;
};
QORExport QORTrimByThick* QORCreateTrimByThick(const QORTopData& iData, QORBody* iToThick, QORBody* iToTrim,
                                               QORBody* iSupport, double iOffset1, double iOffset2);
