#pragma once
#include <memory>
#include <vector>

#include "Operators/Fillet.h"
#include "QORAutoFilletParting.h"

/// Tells the kernel where fillets go on across partings: at the vertices on them from which just two edges lead away.
class QORAutoFilletCrossPartingLinker : public QORFilletCrossPartingLinker {
 public:
  QORAutoFilletCrossPartingLinker(QORSoftwareConfiguration* iConfiguration, QORBody* iPart,
                                  const std::vector<std::shared_ptr<QORAutoFilletParting>>& iPartings);
  void GetCrossingEdges(QORVertex* iVertex, QOREdge*, QORFace*, QORBody* iBody, QORListPtrQOREdge& oEdges) override;

 private:
  const std::vector<std::shared_ptr<QORAutoFilletParting>>& _partings;
};
