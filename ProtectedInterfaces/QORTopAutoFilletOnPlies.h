#pragma once
#include "Base/CellLists.h"
#include "Topology/RecordFields.h"

class QORTopAutoFilletOnPliesImpl;

/// Rounds all sharp edges of a body, such as a ply of a layered skin, each with the middle radius of its range, or the
/// largest below it that fits. Ranges are (smallest, largest); convex and concave edges have one each.
///
///   const double convex[2] = {4, 6}, concave[2] = {4, 6};
///   std::unique_ptr<QORTopAutoFilletOnPlies> fillet(
///       QORCreateTopAutoFilletOnPlies(factory, data, body, convex, concave, facesToKeep));
///   fillet->Run();
///   QORBody* rounded = fillet->GetResult();
///
/// What stays sharp is told by warnings at the edges, see QORAutoFilletMessages.h. Options are set before the run;
/// calls that ask for what the run has made add nothing before it.
class QORExport QORTopAutoFilletOnPlies : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopAutoFilletOnPlies);
  QORDeclareRecord();

 public:
  QORTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData,
                          QORTopAutoFilletOnPliesImpl* iImplementation);

  // Options.
  /// Edges with ranges of their own, which must lie wholly above the others; edges that go on tangentially follow.
  long SetSlopeEdges(const QORListPtrQOREdge& iEdges, const double iConvexRadius[2], const double iConcaveRadius[2]);
  /// Vertices at which the fillets stop early, to be closed by one patch.
  long SetVerticesForPatch(const QORListPtrQORVertex& iVertices);
  long SetPreviewOnly(unsigned char iOn);  // the new faces at the vertices for patch only
  /// Tries the middle radius everywhere before any smaller one. That may take the room of other edges.
  long SetCreationWithNominalRadiusPreferred(unsigned char iOn);
  void SetVUXOutput(QORVUXOutput* iOutput);  // traces go there, and tell more

  // Questions.
  long GetEdgesToFillet(QORListPtrQOREdge& oConvex, QORListPtrQOREdge& oConcave);
  long GetAllComplexVertices(QORListPtrQORVertex& ioVertices);  // before the run; where patches may be needed
  long GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                            QORListPtrQORFace& ioNoFillet);
  long GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                            QORListPtrQORFace& ioNoFillet, QORRawColldouble& ioRadii);  // of the second list
  long GetFailedVertexPatchVertices(QORListPtrQORVertex& ioVertices);
  /// The edges of each attempt as a wire body, and whether it succeeded. The bodies go with the operator.
  long GetWireBodiesOfEdgesToBeFilletedDuringRun(QORListPtrQORBody& ioBodies, QORRawCollint& ioResults);
  int GetRemainingSharpEdgesCount() const;

  int RunOperator() override;  // 1, and nothing done, the second time
  unsigned char ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) override;

 private:
  QORTopAutoFilletOnPliesImpl* _implementation;
};

/// Factory and radii must be there.
QORExport QORTopAutoFilletOnPlies* QORCreateTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iBody, const double iConvexRadius[2],
                                                                 const double iConcaveRadius[2],
                                                                 const QORListPtrQORFace& iKeepFaces);
