#pragma once
#include <vector>

#include "BlendRefusal.h"
#include "QORTopAutoFilletImpl.h"

/// One run over the part: it finds the sharp edges, has them rounded, and tells what became of them. A preview ends
/// with the lines.
class QORTopSingleAutoFilletImpl : public QORTopAutoFilletImpl {
 public:
  using QORTopAutoFilletImpl::QORTopAutoFilletImpl;
  int RunOperator() override;

 private:
  void CheckCells();
  void CheckPartings() const;
  std::unique_ptr<struct Rounding> Round(const std::vector<struct SharpEdge>& iEdges);
  void WarnOfThinWalls(const std::vector<struct SharpEdge>& iEdges);
  void Preview(const std::vector<struct SharpEdge>& iEdges);
  void TellCheckData(const struct Rounding& iRounding);
  void WarnOfBalls(const QORListPtrQORCell& iEdges);  // in a run that was to make blends

  std::vector<BlendRefusal> _blendRefusals;
};
