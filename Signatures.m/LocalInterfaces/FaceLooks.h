#pragma once
#include <unordered_map>

#include "Base/CellLists.h"
#include "Maths/PointVector.h"

class QORSurface;

/// A face as its body shows it.
struct FaceLook {
  QORSurface* carrier = nullptr;  // the surface below offsets and roundings
  QORMathPoint centre;            // in the middle of its limits
  QORMathDirection normal;        // there, oriented by the shell

  // Of curved surfaces of a canonical kind only.
  bool isCurved = false;
  QORMathVector bend[2];              // second derivative along u and v
  double size[2] = {}, turn[2] = {};  // along u and v: way from border to border, and angle between the normals there
};

/// What was measured on the faces of a body, each once.
class FaceLooks {
 public:
  explicit FaceLooks(QORBody* iBody) : _body(iBody) {}
  const FaceLook& Get(QORFace* iFace);
  const QORListPtrQORFace& GetAdjacentFaces(QORFace* iFace);  // across its edges, without itself
  bool AreNeighbours(QORFace* iFace, QORFace* iOther);
  QORListPtrQOREdge GetCommonEdges(QORFace* iFace, QORFace* iOther);

 private:
  QORBody* _body;
  std::unordered_map<const QORFace*, FaceLook> _looks;
  std::unordered_map<const QORFace*, QORListPtrQORFace> _neighbours;
};
