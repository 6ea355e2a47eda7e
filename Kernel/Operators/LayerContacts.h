#pragma once
// Where shells of one body touch each other.
#include <map>

#include "Topology/Operator.h"

/// Options of the analysis.
class QORExport QORVUXVoBTool {
 public:
  void SetOption(int iOption) { _option = iOption; }
  int GetOption() const { return _option; }

 private:
  int _option = 0;
};

/// Two faces of different shells in contact.
class QORExport QORVUXVoBLayerResult {
 public:
  enum Contact { Crossing = 1, Tangent = 2, FaceOnEdge = 3, VertexOnFace = 4, Overlap = 5 };
  void GetCells(QORListPtrQORCell& ioCells) const { ioCells.Append(_faces); }
  int GetValidity() const { return _valid; }  // 1: one face passes to the other's far side, or they share an area
  const std::map<int, QORBody*>& GetContacts() const { return _contacts; }  // kind → where; the bodies are the caller's

 private:
  friend class QORTopVoBLayerOperator;
  QORListPtrQORCell _faces;
  int _valid = 0;
  std::map<int, QORBody*> _contacts;
};

class QORExport QORTopVoBLayerOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopVoBLayerOperator);

 public:
  QORTopVoBLayerOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  int RunOperator() override;
  const std::vector<QORVUXVoBLayerResult>& GetResults() const { return _results; }

  // Accepted, without effect.
  void SetJournal(QORVUXJournalList*) {}  // the places are found by the cells themselves

 private:
  QORBody* _body;
  std::vector<QORVUXVoBLayerResult> _results;
};

QORExport QORTopVoBLayerOperator* QORCreateTopVoBLayerOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iBody, const QORVUXVoBTool& iTool);
