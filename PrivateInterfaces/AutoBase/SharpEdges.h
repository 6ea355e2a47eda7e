#pragma once
// Rounds off edges between faces that were to go on smoothly; those that stay sharp become a warning.
#include <utility>
#include <vector>

#include "AutoBase/Objects.h"
#include "Maths/PointVector.h"

/// A narrow blend takes the place of each edge, pointed at both ends.
class QORExport QORAutoBaseSharpEdgeTreatment : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSharpEdgeTreatment);

 public:
  /// The faces come in pairs that meet along one sharp edge.
  QORAutoBaseSharpEdgeTreatment(QORTopOracle* iOracle, QORVUXJournalList* ioJournal, QORBody* iBody,
                                const QORListPtrQORFace& iPairs)
      : QOROracleObject(iOracle), _body(iBody), _pairs(iPairs), _journal(ioJournal) {}
  /// What the body has nearest to a point stays as it is; the second one tells about how near that is.
  void Keep(const QORMathPoint& iPoint, double iReach) { _kept.emplace_back(iPoint, iReach); }
  void Run();
  QORBody* GetResultBody() const { return _result; }  // the caller's; null when nothing was treated
  const QORListPtrQORCell& GetLeftEdges() const { return _left; }  // of the body that was given

 private:
  bool FindContacts(QOREdge* iEdge, QORFace* const (&iFaces)[2], QORMathPoint (&oPlaces)[2]);

  QORBody *_body, *_result = nullptr;
  QORListPtrQORFace _pairs;
  QORListPtrQORCell _left;
  std::vector<std::pair<QORMathPoint, double>> _kept;
  QORVUXJournalList* _journal;
};
