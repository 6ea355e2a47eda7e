#pragma once
#include <vector>

#include "BlendRefusal.h"
#include "Persistence/PersistentBody.h"
#include "QORTopAutoFilletImpl.h"

/// One run over the part: it finds the sharp edges, has them rounded, and tells what became of them. A preview ends
/// with the lines.
class QORTopSingleAutoFilletImpl : public QORTopAutoFilletImpl {
 public:
  using QORTopAutoFilletImpl::QORTopAutoFilletImpl;
  int RunOperator() override;

  // As one step of several.
  void SetFullSuccessOnly(bool iOn) { _fullSuccessOnly = iOn; }  // no result, and no error, unless all edges are round
  /// Above 0 nothing is told of fillets that it has found, above 1 nor of edges that it leaves sharp.
  void SetMute(int iLevel) { _mute = iLevel; }
  /// The names of the body's cells go on to the result.
  void SetPersistentBody(QORPersistentBody* iBody, QORPersistentCellFactory* iNames,
                         QORAutoBaseThreadContext* iThread) {
    _persistentBody = iBody, _names = iNames, _thread = iThread;
  }
  QORPersistentBody* GetResultPersistentBody() const { return _resultPersistentBody; }

 protected:
  void CheckCells();

 private:
  void NameResult(QORVUXJournalList& iJournal);
  void CheckPartings() const;
  /// The edges with radii that have room somewhere on the part; none when it is too small for any.
  std::vector<struct SharpEdge> LimitRadii(std::vector<struct SharpEdge> iEdges) const;
  std::unique_ptr<struct Rounding> Round(std::vector<struct SharpEdge>& ioEdges,
                                         const std::vector<struct SharpEdge>& iLimited);
  void LookBack(const std::vector<struct SharpEdge>& iEdges, struct Rounding& ioRounding);
  void Preview(const std::vector<struct SharpEdge>& iEdges);
  void SettleStarved(const std::vector<struct SharpEdge>& iEdges, std::unique_ptr<struct Rounding>& ioRounding);
  void SettleTooLarge(const std::vector<struct SharpEdge>& iEdges, const std::vector<struct SharpEdge>& iLimited,
                      std::unique_ptr<struct Rounding>& ioRounding);
  void Draw(QORBody* iForm, const std::vector<struct SharpEdge>& iEdges);
  void TellCheckData(struct Rounding& ioRounding);
  void WarnOf(const struct RemovedFaces& iFaces);
  void WarnOfBalls(const QORListPtrQORCell& iEdges);  // in a run that was to make blends

  bool _fullSuccessOnly = false;
  int _mute = 0;
  QORPersistentBody *_persistentBody = nullptr, *_resultPersistentBody = nullptr;
  QORPersistentCellFactory* _names = nullptr;
  QORAutoBaseThreadContext* _thread = nullptr;
  std::vector<BlendRefusal> _blendRefusals;
};

/// One of several steps: what it is to keep, to take out and to round alone are names, and its result keeps them. With
/// the other options of an operator, if any.
QORTopSingleAutoFillet* QORCreateTopSingleAutoFilletOnPersistentBody(
    QORGeoFactory* iFactory, const QORTopData& iData, QORPersistentBody* iBody, QORPersistentCellFactory* iNames,
    double iConvexRadius, double iConcaveRadius, const QORListPtrQORPersistentFace& iKeepFaces,
    const QORListPtrQORPersistentFace& iRemoveFaces, const QORListPtrQORPersistentFace& iOnlyFaces,
    QORAutoBaseThreadContext* iThread, const QORTopAutoFilletImpl* iOptions = nullptr);
