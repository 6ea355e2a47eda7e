#pragma once
// Faces that round an edge: known from the operator that made them, or recognised by their shape.
//
// A fillet has circles for cross-sections, less than half a turn, and runs on smoothly into a face on either side. The
// sections run along one parameter of its surface.
#include <memory>
#include <vector>

#include "Geometry/Attributes.h"
#include "Geometry/Parameters.h"
#include "Topology/AnyCells.h"
#include "Topology/Body.h"

class QORMathPlane;
class QORSoftwareConfiguration;
class QORTopJournalSpy;

/// What is known of a fillet face.
struct QORExport QORFilletForm {
  double radius = 0;              // in the middle
  bool constant = true;           // the radius, along the whole face
  int iso = 1;                    // the cross-sections keep 1 u, 2 v
  short centre = 1;               // +1 when the centres lie on the side of the surface normal, -1 on the other
  QORListPtrQORFace supports[2];  // the faces that it runs into, at the low and at the high end of its sections
};
/// Without a body in one that holds the face. False on any other face.
QORExport bool QORRecogniseFillet(QORFace* iFace, QORBody* iBody, QORFilletForm& oForm);

QORExport int IsAFilletFace(QORFace* iFace);
/// At a vertex, or where there is none at the middle of the edge, else of the face: the place on the surface and the
/// radius there. Iso: what the cross-section keeps, 1 u, 2 v. Radius type 1 constant, 2 variable; section type 1
/// circle.
QORExport int IsAFilletFace(QORSoftwareConfiguration*, QORFace* iFace, QORVertex* iVertex, QOREdge* iEdge, void*, void*,
                            QORSurParam& oPlace, int& oIso, double& oRadius, int& oRadiusType, int& oSectionType,
                            int& oFlag);

/// A row of fillet faces with what they lean on.
struct QORFilletBone {
  QORListPtrQORFace faces, supportsA, supportsB;
  double radius = 0;
};

/// +1 when a convex edge was rounded, -1 a concave one, 0 unknown.
class QORExport QORGMLumoFilletUtilities {
 public:
  static int GetFilletFaceConvexity(QORSoftwareConfiguration*, QORFace* iFace, QORBody* iBody, QORShell* iShell = 0);
  static int GetFilletBoneConvexity(QORSoftwareConfiguration*, const QORListPtrQORFace& iFillet,
                                    const QORListPtrQORFace& iSupportsA, const QORListPtrQORFace& iSupportsB,
                                    double iRadius, QORBody* iBody, int = 1);
  static int GetFilletBoneConvexity(QORSoftwareConfiguration*, const QORFilletBone* iBone, QORBody* iBody,
                                    QORShell* iShell, int = 1);
};

class QORExport QORFaceAnalyzer {
 public:
  QORFaceAnalyzer(QORFace* iFace, QORBody* iBody) : _face(iFace), _body(iBody) {}
  virtual ~QORFaceAnalyzer() = default;
  // S_OK, or E_FAIL on other faces. The radii beside the first one are those at both ends of the fillet.
  long IsPlane(QORMathPlane* oPlane = 0);
  long GetFillet(double& oRadius);
  long GetFillet(double& oRadius, double& oRadiusA, double& oRadiusB);
  long GetFillet(double& oRadius, QORListPtrQORFace& ioSupportsA, QORListPtrQORFace& ioSupportsB);
  long GetFillet(double& oRadius, double& oRadiusA, double& oRadiusB, QORListPtrQORFace& ioSupportsA,
                 QORListPtrQORFace& ioSupportsB);

 private:
  QORFace* _face;
  QORBody* _body;
};
QORExport QORFaceAnalyzer* QORCreateFaceAnalyzer(QORSoftwareConfiguration*, QORFace* iFace, int = 1,
                                                 QORBody* iBody = 0);

// Marks. An operator is given agents; when it has run, they mark the faces that it made.

/// The mark of a fillet face. Copies take it along.
class QORExport QORFilletAttribute : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORFilletAttribute);
  QORDeclareAttribute();

 public:
  explicit QORFilletAttribute(double iRadius = 0) : _radius(iRadius) {}
  double GetRadius() const { return _radius; }
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

 private:
  double _radius;
};

/// Finds features in what a run has made.
class QORExport QORDeclarativeManifoldAgent {
 public:
  virtual ~QORDeclarativeManifoldAgent() = default;
  virtual void Mark(QORBody* iResult, QORVUXJournalList* iJournal) = 0;
};

/// Which faces a run has made.
class QORExport QORVUXJournalCellFollower {
 public:
  /// Takes the spy, whose filters count, over; null: every face.
  QORVUXJournalCellFollower(QORSoftwareConfiguration*, QORGeoFactory*, QORTopJournalSpy* iSpy);
  QORVUXJournalCellFollower(const QORVUXJournalCellFollower&) = delete;
  ~QORVUXJournalCellFollower();
  void GetCreatedFaces(QORBody* iResult, QORVUXJournalList* iJournal, QORListPtrQORFace& ioFaces) const;

 private:
  std::unique_ptr<QORTopJournalSpy> _spy;
};

/// Marks the faces that a run has made as fillets of one radius.
class QORExport QORFilletManifoldCreator : public QORDeclarativeManifoldAgent {
 public:
  explicit QORFilletManifoldCreator(double iRadius) : _radius(iRadius) {}
  void SetCellFollower(QORVUXJournalCellFollower* iFollower) { _follower.reset(iFollower); }  // taken over
  void Mark(QORBody* iResult, QORVUXJournalList* iJournal) override;

 private:
  double _radius;
  std::unique_ptr<QORVUXJournalCellFollower> _follower;
};

/// The agents of one run; takes them over.
class QORExport QORCellManifoldsManager {
 public:
  QORCellManifoldsManager() = default;
  QORCellManifoldsManager(const QORCellManifoldsManager&) = delete;
  ~QORCellManifoldsManager();
  void AddAgent(QORDeclarativeManifoldAgent* iAgent) { _agents.push_back(iAgent); }
  void Mark(QORBody* iResult, QORVUXJournalList* iJournal);

 private:
  std::vector<QORDeclarativeManifoldAgent*> _agents;
};
