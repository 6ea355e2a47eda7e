#pragma once
// The steps of making a layer: its part of the skin, divided where zones end, and its history.
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "Base/Diagnosis.h"
#include "Layers/Laminate.h"
#include "Maths/Boxes.h"
#include "Topology/Journal.h"

class QORPersistentBody;
class QORPersistentCellInfra;
class QORTopOperator;

namespace layers {

/// Bodies made on the way, which go with it.
class Scratch {
 public:
  explicit Scratch(QORGeoFactory* iFactory) : _factory(iFactory) {}
  Scratch(const Scratch&) = delete;
  ~Scratch();
  QORGeoFactory* GetFactory() const { return _factory; }
  QORBody* Keep(QORBody* iBody);  // until the end
  void Release(QORBody* iBody);   // this one stays
  QORBody* Extract(QORBody* iBody, const QORListPtrQORCell& iCells);

 private:
  QORGeoFactory* _factory;
  std::vector<QORBody*> _bodies;
};

/// Where zones end on the skin. All layers above one end of a ply share it: it is looked for once.
class ZoneBorders {
 public:
  ZoneBorders(QORBody* iSkin, Heights::Ground& ioGround)
      : _skin(iSkin), _ground(ioGround), _scratch(iSkin->GetFactory()) {}
  /// One for each chain of ends; none where the zone takes all that is left. Behind it what cuts across the zone.
  std::vector<QORBody*> Find(const Ply& iPly);

 private:
  QORListPtrQORCell FacesBeside(const Ply& iPly, const QORListPtrQORCell& iChain);
  QORBody* FindOne(const Ply& iPly, const QORListPtrQORCell& iChain, const QORListPtrQORCell& iBeside);
  QORBody* CutAcross(const Ply& iPly, const QORListPtrQORCell& iChain);

  QORBody* _skin;
  Heights::Ground& _ground;
  Scratch _scratch;
  std::mutex _mutex;
  std::map<QORCell*, QORMathBox> _boxes;                                             // of faces
  std::map<std::pair<std::vector<unsigned>, double>, std::vector<QORBody*>> _known;  // by chain and faces beside it
};

/// A part of the skin on its way to a layer. It knows from which face of the skin each piece comes; names follow all
/// cells, and the journal is read from them at the end.
class Division {
 public:
  Division(QORBody* iPart, Scratch& ioScratch);
  ~Division();
  QORBody* GetBody() const { return _state.body; }
  QORCell* OriginOf(QORCell* iPiece) const;

  /// Goes on with what a step makes of the body. False when it gives nothing: then nothing has changed.
  using Step = std::function<QORBody*(const QORTopData&, QORBody*)>;
  bool Run(const Step& iStep);
  /// The same with an operator.
  template <class Operator>
  static QORBody* ResultOf(Operator&& ioStep) {
    ioStep.Run();
    return ioStep.GetResult();
  }
  /// How far it is, to come back to when a later step turns out badly.
  struct State {
    QORPersistentBody* last;
    QORBody* body;
    std::map<QORCell*, QORCell*> origins;  // of pieces that are no faces of the skin
  };
  const State& GetState() const { return _state; }
  void ReturnTo(const State& iState) { _state = iState; }
  /// Goes on with some faces only.
  void Keep(const QORListPtrQORCell& iFaces);
  void FillJournal(QORBody* iSkin, QORVUXJournalList* ioJournal) const;

 private:
  void Follow(QORBody* iResult, QORVUXJournalList& iTold);

  Scratch& _scratch;
  std::unique_ptr<QORPersistentCellInfra> _names;
  State _state;
};

/// An error of a step, at the faces of the skin from which its own come. Takes it over.
std::unique_ptr<QORError> ShownOnSkin(std::unique_ptr<QORError> iError, const Division& iDivision);
QORListPtrQORCell FacesAtFault(const QORError& iError);

}  // namespace layers
