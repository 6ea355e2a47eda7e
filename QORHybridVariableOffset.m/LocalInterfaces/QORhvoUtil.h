#pragma once
#include "Operators/Projection.h"
#include "QORhvoContext.h"
#include "Topology/AnyCells.h"

/// A body laid down on another one: its cells know on which cells they lie.
struct QORhvoLaidDown {
  QORBody* body;  // null when nothing lies there; the given body itself when nothing had to be cut
  QORLayDownDiagnostic diagnostic;
  bool IsWhole() const { return diagnostic == QORLayDownUnchanged || diagnostic == QORLayDownDone; }
};

/// A box along its own axes, with the body that it holds.
struct QORhvoBox {
  QORBody* body;
  QORMathPoint centre;
  QORMathVector axes[3];
  double lengths[3];
  int GetSmallestLengthIndex() const;
  double GetMiddleLength() const;
  double GetLargestLength() const;
};

/// Questions about cells and bodies, and small bodies made of them.
class QORhvoUtil {
 public:
  // Places.
  static bool AreVerticesConfused(QORVertex* iFirst, QORVertex* iSecond, double iDistance);
  static bool AreEdgesConfused(QOREdge* iFirst, QOREdge* iSecond, double iDistance);  // with the same ends
  static bool IsEdgeShorterThan(QOREdge* iEdge, double iDistance);                    // from end to end
  static QORhvoLaidDown LayDown(const QORhvoContext& iContext, QORBody* iBody, QORBody* iSupport, double iTolerance);
  /// What the face became in a body: itself, if it is there, and what the journal names. A journal may be null.
  static void GetImageFaces(QORFace* iFace, QORVUXJournalList* iJournal, QORBody* iBody, QORListPtrQORFace& ioFaces);
  static bool IsCellOnBody(const QORhvoContext& iContext, QORCell* iCell, QORBody* iBody);

  // Wires.
  /// Of a closed wire the vertex where it begins, twice.
  static void GetEnds(QORBody* iWire, QORVertex* oEnds[2]);
  static bool IsClosed(QORBody* iWire);
  static bool IsEndOfWire(QORVertex* iVertex, QORBody* iWire, double iDistance);
  static bool IsInsideWire(QORVertex* iVertex, QORBody* iWire, double iDistance);  // on it, and not at an end
  static double ComputeLength(const QORAnyCells& iEdges);
  static double ComputeBodyLength(QORBody* iBody);
  static double ComputeDomainLength(QORDomain* iWire);
  static QORBody* Intersect(const QORhvoContext& iContext, QORBody* iFirst, QORBody* iSecond);  // or null
  /// The free edges of a shell that lie under a wire, and those under its vertices.
  static void GetEdgesUnderWire(const QORhvoContext& iContext, QORBody* iWire, QORBody* iShell,
                                QORListPtrQOREdge& ioUnderEdges, QORListPtrQOREdge* ioUnderVertices = nullptr);

  // Skins.
  static double ComputeArea(const QORhvoContext& iContext, QORBody* iBody);  // 0 when it cannot be measured
  static int GetBodyDimension(const QORBody* iBody);                         // of all its domains; -1 when they differ
  /// Edges whose faces meet at more than this angle at one place.
  static void GetSharpEdges(QORBody* iBody, double iAngle, QORListPtrQOREdge& ioEdges);
  static void GetEdgesWithGap(QORBody* iBody, double iGap, QORListPtrQOREdge& ioEdges);
  static double GetGap(QOREdge* iEdge);
  static bool GetMaxFaceAngleAlongEdge(const QORhvoContext& iContext, QOREdge* iEdge, QORBody* iBody, double& oAngle);
  static bool IsEdgeNextToSharpEdge(QOREdge* iEdge, QORBody* iBody);
  /// Whether the free border has a corner at the vertex, of at least the angle when one is given.
  static bool CheckBoundaryTangencyAtVertex(QORVertex* iVertex, QORBody* iBody, const double* iLeast = nullptr);
  static constexpr double weaklySharpAngle = 0.0261;  // up to it an edge is almost smooth: a degree and a half

  // Boxes and planes.
  static QORhvoBox CreateOrientedBox(const QORhvoContext& iContext, QORBody* iBody);
  static std::vector<QORhvoBox> CreateOrientedBoxesOfDomains(const QORhvoContext& iContext, QORBody* iBody);
  /// A plane through the centre of a box, along its shortest axis and the next one but iShift.
  static QORBody* CreatePlaneSkin(const QORhvoContext& iContext, const QORhvoBox& iBox, int iShift);
  static QORBody* CreatePlaneSkin(const QORhvoContext& iContext, const QORMathPoint& iOrigin, const QORMathVector& iU,
                                  const QORMathVector& iV);
  /// Square to an edge at a vertex on it, or null.
  static QORBody* CreateNormalPlaneSkin(const QORhvoContext& iContext, QORVertex* iVertex, QOREdge* iEdge);

  // Bodies.
  static QORBody* CreateDomainsBody(const QORhvoContext& iContext, const QORAnyCells& iCells);  // of these very cells
  static QORBody* CreateBodyFromDomain(const QORhvoContext& iContext, QORDomain* iDomain);
  /// The same cells, with all shells turned round.
  static QORBody* CreateInverted(const QORhvoContext& iContext, QORBody* iBody);
  static QORBody* CreateCopy(const QORhvoContext& iContext, QORBody* iBody);  // new domains of the same cells
  static QORBody* RunOnce(QORTopOperator* iOperator);  // its result; the operator is gone, also after an error

  /// Raises one error with all of them, under the key of the first. Nothing when there are none.
  static void ThrowDiagnosesAsError(const QORListPtrQORVUXDiagnosis& iDiagnoses);
  static void PutNameAndColor(QORBody* ioBody, const char* iName, int iNumber = 0);  // for those who debug
};
