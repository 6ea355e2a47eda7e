#pragma once
#include "Operators/Flattening.h"

/// Lays a shell of any shape flat, with as little strain as possible: developable ones keep all their lengths.
///
///   std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(factory, data, skin));
///   unfold->SetEdgesToTear(edges);  // a tube needs a cut
///   unfold->Run();
///   QORBody* flat = unfold->GetResult();  // one plane face for each face, joined as they were
///
/// A shell that cannot be laid flat as it is ends the run with one of the keys in QORFrFShellUnfoldMessages.h, and
/// GetEdgesMustToTear then tells where it may be torn: with these set it can run again. Where no edge leads across a
/// face there are lines on it among them, new edges in the model, by which its flat shape comes in pieces. The refusal
/// (QORUnfoldNoWayToTear) shows them, too, for callers who would rather divide the skin themselves, by
/// QORCreateTopDisconnect(factory, data, skin, lines). The flat body carries the mapping of the two shapes with it, so
/// that transfers also work later, when this operator is gone.
QORExport QORTopShellUnfold* QORCreateTopFrFShellUnfold(QORGeoFactory* iFactory, const QORTopData& iData,
                                                        QORBody* iShell);

/// A mesher of the caller's own, for SetGQMMeshingFunction. It gives a mesh, the face of each triangle and the cell
/// that each vertex lies on, with its parameter on an edge or both on a face. The unfold takes it in debug mode, while
/// the variable "GQM_Integration_X7Q" is set.
using QORMeshingFunction = void (*)(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                    QORIPolyMesh*& oMesh, QORListPtrQORFace& ioTriangleFaces,
                                    QORListPtrQORCell& ioVertexCells, QORRawColldouble& ioFirstParams,
                                    QORRawColldouble& ioSecondParams);

/// For transfers alone, between a shell and its flat shape made earlier. Without the lists all faces belong together in
/// pairs, in the order of the bodies.
QORExport QORTopShellUnfold* QORCreateTopFrFShellUnfoldTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                QORBody* iFolded, QORBody* iFlat,
                                                                const QORListPtrQORFace& iFoldedFaces = {},
                                                                const QORListPtrQORFace& iFlatFaces = {});
/// The same from the flat body alone, when that was asked to remember its shell: by
/// SetCreateUnfoldedShellTrackingAttribute, or by SetAttachMeshAttributes of a ship shell expansion.
QORExport QORTopShellUnfoldTransfer* QORCreateTopShellGenericTransfer(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                      QORBody* iFolded, QORBody* iFlat,
                                                                      const QORListPtrQORFace& iFoldedFaces = {},
                                                                      const QORListPtrQORFace& iFlatFaces = {});
