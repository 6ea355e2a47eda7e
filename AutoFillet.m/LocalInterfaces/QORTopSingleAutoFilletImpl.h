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

  // As one step of several.
  void SetFullSuccessOnly(bool iOn) { _fullSuccessOnly = iOn; }  // no result, and no error, unless all edges are round
  void SetMute(int iLevel) { _mute = iLevel; }  // above 0: nothing is told of fillets that it has found

 private:
  void CheckCells();
  void CheckPartings() const;
  std::unique_ptr<struct Rounding> Round(const std::vector<struct SharpEdge>& iEdges);
  void LookBack(const std::vector<struct SharpEdge>& iEdges, struct Rounding& ioRounding);
  void Preview(const std::vector<struct SharpEdge>& iEdges);
  void Draw(QORBody* iForm, const std::vector<struct SharpEdge>& iEdges);
  void TellCheckData(const struct Rounding& iRounding);
  void WarnOfBalls(const QORListPtrQORCell& iEdges);  // in a run that was to make blends

  bool _fullSuccessOnly = false;
  int _mute = 0;
  std::vector<BlendRefusal> _blendRefusals;
};
