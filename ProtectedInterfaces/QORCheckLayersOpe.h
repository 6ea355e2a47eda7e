#pragma once
#include <vector>

#include "QORCheckLayersRecords.h"
#include "Topology/RecordFields.h"

class QORCheckLayersImpl;

class QORIPGMBuildErrorBodyOption;

/// Whether crossings are to be shown by bodies.
class QORExport QORBuildErrorBodyOption : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORBuildErrorBodyOption);

 public:
  QORBuildErrorBodyOption() = default;
  QORBuildErrorBodyOption(const QORIPGMBuildErrorBodyOption& iOption);
  bool GetBuildIntersectionBody() const { return _on; }
  long SetBuildIntersectionBody() { return _on = true, S_OK; }
  void Describe(QORRecordFields& ioFields) {
    ioFields.Block([&] { ioFields.Version("iVersion", 1), ioFields("BuildIntersectionBody", _on); });
  }

 private:
  bool _on = false;
};
QORExport QORBuildErrorBodyOption* QORCreateBuildErrorBodyOption();

/// Checks finished layers: which of them touch or cross each other, which cannot move by half their thickness, and
/// where an operation has torn one. It makes no body and writes no journal.
///
///   std::unique_ptr<QORCheckLayersOpe> check(QORCreateCheckLayersOpe(factory, data));
///   for (auto& layer : layers) check->AddLayerIntersections(layer.body, layer.name, layer.id);
///   check->Run();
///   for (QORCheckLayersIntersectionsResult* pair : check->GetIntersectionsResults()) …
///
/// Run answers 1 when layers meet, and when their contacts could not be found. Each run starts anew. Where the
/// environment variable QORCheckLayers_ThickPlus is set, whole layers are moved for the second check besides.
class QORExport QORCheckLayersOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORCheckLayersOpe);
  QORDeclareRecord();

 public:
  QORCheckLayersOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORCheckLayersImpl* iImplementation);

  // Each of these asks for one check. E_FAIL without a body or journal.
  long AddLayerIntersections(QORBody* iLayer, const QORUnicodeString& iName, int iLayerID = -1);
  long AddLayerOffsetability(QORBody* iLayer, const QORUnicodeString& iName, double iMaterialThickness);
  /// The layer is what an operation has made of the input; its journal tells how, and is copied.
  long AddLayerCracks(QORBody* iInput, QORBody* iLayer, QORVUXJournalList* iJournal, const QORUnicodeString& iName);
  long SetBuildErrorBodyOption(const QORBuildErrorBodyOption& iOption);
  long SetBuildErrorBodyOption(const QORBuildErrorBodyOption* iOption);  // E_FAIL for null

  // Results; they live as long as the operator.
  std::vector<QORCheckLayersIntersectionsResult*> GetIntersectionsResults() const;
  std::vector<const QORCheckLayersOffsetabilityResult*> GetOffsetabilityResults() const;  // one for each layer
  std::vector<const QORCheckLayersCracksResult*> GetCracksResults() const;
  // The same for callers of other libraries, who release them; 1 when there is nothing.
  long GetIntersections(QORListPtrQORIPGMLayerIntersectionResult& ioResults) const;
  long GetOffsetability(QORListPtrQORIPGMLayerOffsetabilityResult& ioResults) const;

  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

 private:
  QORCheckLayersImpl* _implementation;
};

QORExport QORCheckLayersOpe* QORCreateCheckLayersOpe(QORGeoFactory* iFactory, const QORTopData& iData);
