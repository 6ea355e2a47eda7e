#pragma once
#include "Base/CellLists.h"

/// Small questions that all parts of the fillet on plies ask.
namespace plies {

constexpr const char* catalogue = "QORTopologicalOperators";

/// Raises "TopOpInAutoFilletNonManifold_ERR_8061" at these edges.
[[noreturn]] void RaiseNonManifold(const QORListPtrQOREdge& iEdges);
/// Both faces of an edge in its shell; raises that error when there are not two.
void GetSideFaces(QORBody* iBody, QOREdge* iEdge, QORFace* oFaces[2]);
/// Number of sharp edges between two faces.
int CountSharpEdges(QORBody* iBody);
/// The number in an environment variable, 0 when it is not set.
int ReadSwitch(const char* iName);

}  // namespace plies
