#pragma once
#include <vector>

class QORBody;
class QOREdge;

/// One parting of a run: a skin that cuts the part in two, such as that between the halves of a mould. Each half is
/// rounded as if it stood alone, and what goes on across the parting does so without a seam.
class QORAutoFilletParting {
 public:
  explicit QORAutoFilletParting(QORBody* iBody) : _body(iBody) {}
  QORBody* GetBody() const { return _body; }

  bool CutsInTwo(QORBody* iPart) const;
  /// Edges that lie on it are between the halves: neither has both their faces.
  std::vector<QOREdge*> FindBetween(const std::vector<QOREdge*>& iEdges) const;

 private:
  QORBody* _body;
};
