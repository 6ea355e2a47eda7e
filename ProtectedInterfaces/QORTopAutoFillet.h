#pragma once
#include <memory>

#include "Base/CellLists.h"
#include "QORAutoBaseScan.h"
#include "QORAutoFilletRadiusData.h"
#include "Topology/Operator.h"
#include "Topology/RecordFields.h"

class QORAutoFilletParting;
class QORIPGMTopCheckJournal;
class QORPersistentBody;
class QORTopAutoFilletImpl;
class QORTopSingleAutoFilletImpl;

/// Lines of a preview, all on faces of the part.
class QORExport QORAutoFilletScan : public QORAutoBaseScan {
  QORVUXDeclareMetaClass(QORAutoFilletScan);

 public:
  static constexpr ScanType Tracks{0};            // where fillets will end
  static constexpr ScanType NonFilletBorders{4};  // sharp edges that stay
  using QORAutoBaseScan::QORAutoBaseScan;
  QORAutoBaseScan* Clone() const override { return new QORAutoFilletScan(*this); }
  QORAutoFilletScan* GetAsAutoFilletScan() override { return this; }
};

/// Radii of edges that somebody keeps. How they are read is up to derived classes; this one reads none.
class QORExport QORAutoFilletRadiusManager {
 public:
  virtual ~QORAutoFilletRadiusManager() = default;
  virtual long ReadRadiusData();  // S_OK, or E_FAIL
  virtual void GetFilletRadiusData(QORListValQORAutoFilletRadiusData& oRadii) const { oRadii = _radii; }

 protected:
  QORListValQORAutoFilletRadiusData _radii;
};

/// Where a part is split, such as a parting surface of a mould: it must cut the part in two. Fillets are laid on each
/// side of it and go on across it without a seam; edges that lie on it stay sharp. Copies share it.
class QORExport QORPGMTopAutoFilletParting {
 public:
  virtual ~QORPGMTopAutoFilletParting() = default;
  virtual std::shared_ptr<QORAutoFilletParting> StealAutoFilletPartingImpl() = 0;  // once
};
/// For AddPartingElement; the caller deletes it afterwards.
QORExport QORPGMTopAutoFilletParting* QORCreateTopAutoFilletCrossParting(QORBody* iParting);

/// Rounds every sharp edge of a body, convex and concave ones with a radius each.
///
///   std::unique_ptr<QORTopAutoFillet> fillet(QORCreateTopAutoFillet(factory, data, part, 2, 2));
///   fillet->AddKeepFace(sealingFace);
///   fillet->Run();
///   QORBody* rounded = fillet->GetResult();
///
/// Where its radius lacks room, a fillet gets narrower in places, runs out in a corner or gets the largest smaller
/// radius that fits; else its edge stays sharp. A warning at each such place tells which and why. Letters and marks
/// with strokes narrower than the ball keep their shape: each has one smaller radius, but for rims that have room for
/// the whole one. Only when nothing at all can be rounded an error is raised. Options are set before the run.
class QORExport QORTopAutoFillet : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopAutoFillet);

 public:
  QORTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORTopAutoFilletImpl* iImplementation);
  static const QORString* GetDefaultOperatorId();
  /// Its edges stay sharp, and those that go on smoothly from them. Fillets of others end on it, or pass it.
  virtual void AddKeepFace(QORFace* iFace);
  /// It goes, such as a chamfer in the place of a fillet, or a fillet of another radius: the faces round it close the
  /// gap, and what they meet in is rounded. Warnings tell where they don't, and which others go with it.
  virtual void AddRemoveFace(QORFace* iFace);
  virtual void AddOnlyFace(QORFace* iFace);  // with some of these, only edges between two of them are rounded
  virtual void AddKeepEdge(QOREdge*) {}      // accepted, without effect
  /// Fillets whose faces bend tighter than this are told by a warning, with the fatal one they are given up.
  virtual void SetMinRadiusForCheck(double iRadius, int = 0);
  virtual void SetFatalMinRadiusForCheck(double iRadius, int = 0);
  virtual QORAutoFilletScan* GetFilletTracksPolyLines();  // of a preview: where fillets will end; the caller's, or null
  virtual QORAutoFilletScan* GetNonFilletBordersPolyLines();        // and which borders have none
  virtual void GetPreviewScans(QORListPtrQORAutoBaseScan& oScans);  // all of them, the caller's; once
  /// Faces of the part that the fillets have swallowed, as they do with slivers and cracks narrower than they are. A
  /// preview names all that are too narrow, though some stay where edges get a smaller radius in the run.
  virtual void GetPotentiallyMissingSliversAndCracks(QORListPtrQORFace& oFaces);
  virtual void AddPartingElement(QORPGMTopAutoFilletParting* iParting);
  virtual void ForceAutoFilletV1();                    // the first generation of the algorithm
  virtual void SetPreviewOnly(unsigned char iOn = 1);  // no body: the lines where fillets will end

  void SetRadData(const QORListValQORAutoFilletRadiusData& iRadii);
  void SetRadData(const QORListPtrQORAutoFilletRadiusData& iRadii);  // adds to those known
  // Accepted, without effect.
  void AddSpecialConstantRadiusByEdge(QOREdge*, double) {}
  void AddSpecialConstantRadiusByFaceCouple(QORFace*, QORFace*, double) {}

  unsigned char ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) override;
  unsigned char ValidateTopOutput(QORIPGMTopCheckJournal* iRecorded, QORVUXOutput& ioOut);

 protected:
  QORTopAutoFilletImpl& GetAutoFilletImpl() const;

 private:
  QORDeclareRecord();
};

/// With what the test harness sets.
class QORExport QORTopQWTAutoFillet : public QORTopAutoFillet {
 public:
  using QORTopAutoFillet::QORTopAutoFillet;
  void SetAttachCheckDataOnResult(unsigned char iOn);
  // Each of these has the part rounded zone by zone, as the first generation does.
  virtual void FitTrimRibbon(unsigned char iOn);  // nothing else: a short wall has one fillet over its top anyway
  /// On a wall or a rib too thin for two fillets both edges get smaller ones, where else one closes over its top.
  virtual void UseEnhancedHardZonesManagement(unsigned char iOn);
  /// Splines between the lines where the balls would touch, and fills in the corners; corners that cannot be filled are
  /// those of balls, with blends between them. Much slower, and of no exact radius; edges without room for a blend get
  /// balls, and a warning.
  virtual void UseBlendForLinearZones(unsigned char iOn);
  /// In such a run, zones that hang together are laid by themselves, one group after the other. Preset: all at once.
  virtual void SewOnlyOneByOne(unsigned char iOn);
  void SetFirstFilletThrow();  // in such a run the first ribbon fails: its edge is laid with those that it meets
  // Accepted, without effect. Records keep them.
  virtual void ForceParanoidMode();
  void SetDoNotForceParanoidMode();
};

QORExport QORTopAutoFillet* QORCreateTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   double iConvexRadius, double iConcaveRadius,
                                                   const QORListValQORAutoFilletRadiusData& iRadii);
QORExport QORTopAutoFillet* QORCreateTopAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   double iConvexRadius, double iConcaveRadius,
                                                   const QORListPtrQORAutoFilletRadiusData* iRadii = 0);
/// The same, and the result tells the test harness what was built.
QORExport QORTopQWTAutoFillet* QORCreateTopQWTAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iBody, double iConvexRadius, double iConcaveRadius,
                                                         const QORListValQORAutoFilletRadiusData& iRadii);
QORExport QORTopQWTAutoFillet* QORCreateTopQWTAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iBody, double iConvexRadius, double iConcaveRadius,
                                                         const QORListPtrQORAutoFilletRadiusData* iRadii = 0);

/// One run over the whole part, whatever it leaves, as QORCreateTopAutoFillet makes it, too. QORTopMetaAutoFillet goes
/// on in steps where such a run leaves edges.
class QORExport QORTopSingleAutoFillet : public QORTopQWTAutoFillet {
 public:
  using QORTopQWTAutoFillet::QORTopQWTAutoFillet;
  /// All or nothing: no result, and no error, where an edge stays sharp or gets less than its radius.
  void SetFullSuccessOnly(unsigned char iOn);
  /// Above 0 nothing is told of fillets that the part has already, above 1 nor of edges that stay sharp.
  void SetMute(int iLevel);
  /// As a step of QORTopMetaAutoFillet: the result with the names of its faces. Else null.
  QORPersistentBody* GetResultPersistentBody() const;

 protected:
  QORTopSingleAutoFilletImpl& GetSingleAutoFilletImpl() const;

 private:
  QORDeclareRecord();
};

/// With the options of another one, if any.
QORExport QORTopSingleAutoFillet* QORCreateTopSingleAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iBody, double iConvexRadius,
                                                               double iConcaveRadius,
                                                               const QORTopAutoFilletImpl* iOptions = 0);
