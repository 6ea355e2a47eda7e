#pragma once
// Rounds off edges between faces that were to go on smoothly; those that stay sharp become a warning.
#include <vector>

#include "AutoBase/Blend.h"

/// A narrow blend takes the place of each edge, pointed at both ends. What it covers is cut off the two faces along its
/// borders, which lie on them, and all new faces come into the body together.
class QORExport QORAutoBaseSharpEdgeTreatment : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSharpEdgeTreatment);

 public:
  /// The faces come in pairs that meet along one sharp edge.
  QORAutoBaseSharpEdgeTreatment(QORTopOracle* iOracle, QORVUXJournalList* ioJournal, QORBody* iBody,
                                const QORListPtrQORFace& iPairs)
      : QOROracleObject(iOracle), _body(iBody), _pairs(iPairs), _journal(ioJournal) {}
  void Run();
  QORBody* GetResultBody() const { return _result; }  // the caller's; null when nothing was treated

 private:
  /// What takes the place of an edge.
  struct Lens {
    QOREdge* edge;
    QORFace* faces[2];
    QORBody* borders[2];  // wires on them
    QORBody* blend;
    bool Touches(const Lens& iOther) const;  // the same face
  };
  std::vector<Lens> CreateLenses();
  bool CreateRibbonWires(QORBody* iBody, Lens& ioLens);
  QORBody* CreateProjectedCurve(QOREdge* iEdge, QORFace* iFace, const QORMathPoint& iOver);
  QORAutoBasePatch CreatePatch(const std::vector<Lens>& iLenses);
  QORBody* CutOff(QORFace* iFace, const std::vector<Lens>& iLenses);
  QORBody* CreateBody(const QORListPtrQORCell& iCells);
  QORBody* Use(QORBody* iBody);  // until the end of the run

  QORBody *_body, *_result = nullptr;
  QORListPtrQORFace _pairs;
  QORVUXJournalList* _journal;
  QORListPtrQORCell _untreated;
  QORListPtrQORBody _used;
};
