#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "QORCheckLayersImpl.h"
#include "QORIPGMLayerRecords.h"

QORVUXImplementMetaClass(QORBuildErrorBodyOption, QORVUXVirtual);
QORVUXImplementMetaClass(QORCheckLayersOpe, QORTopOperator);

// ------------------------------------------------------------------ the run

int QORCheckLayersImpl::RunOperator() {
  results = {};  // of a former run
  const int answer = intersectionInputs.empty() ? 0 : CheckIntersections();
  for (const QORLayerBodyOffsetabilityData& layer : offsetabilityInputs) CheckOffsetability(layer);
  for (const QORLayerBodyCracksData& layer : crackInputs) CheckCracks(layer);
  return answer;
}

void QORCheckLayersImpl::SetFactoryOf(QORBody* iBody) {
  if (!GetFactory()) DefineFactory(iBody->GetFactory());
}

void QORCheckLayersImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  QORListPtrQORBody bodies;
  for (const auto& layer : intersectionInputs) bodies.AppendUnique(layer._LayerBody);
  for (const auto& layer : offsetabilityInputs) bodies.AppendUnique(layer._LayerBody);
  for (const auto& layer : crackInputs)
    bodies.AppendUnique(layer._InputLayerBody), bodies.AppendUnique(layer._LayerBody);
  for (QORBody* body : bodies) AddInputBody(body, QORTopOtherInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}

// ------------------------------------------------------------------ record and dumps

namespace {

template <class Record>
void DescribeAll(QORRecordFields& ioFields, const char* iLabel, std::vector<Record>& ioRecords) {
  ioFields.Each(iLabel, ioRecords, [](QORRecordFields& ioOne, Record& ioRecord) { ioRecord.Describe(ioOne); });
}

template <class Record>
void DumpAll(const std::vector<Record>& iRecords, const char* iTitle, QORVUXOutput& ioOut) {
  if (iRecords.empty()) return;
  ioOut << "\n ============     " << iTitle << "     ============ \n";
  for (const Record& record : iRecords) record.Dump(ioOut);
}

}  // namespace

constexpr short kNewest = 5, kOldest = 4;  // earlier records hold no layers

void QORCheckLayersImpl::Describe(QORRecordFields& ioFields) {
  if (ioFields.Version("iVersion", kNewest) < kOldest) return;
  DescribeAll(ioFields, "nbLayersIntersections", intersectionInputs);
  DescribeAll(ioFields, "nbLayersOffsetability", offsetabilityInputs);
  DescribeAll(ioFields, "nbLayersCracks", crackInputs);
  option.Describe(ioFields);
  if (!ioFields.IsReading()) return;
  std::erase_if(intersectionInputs, [](const auto& layer) { return !layer._LayerBody; });
  std::erase_if(offsetabilityInputs, [](const auto& layer) { return !layer._LayerBody; });
  std::erase_if(crackInputs, [](const auto& layer) { return !layer._LayerBody || !layer._InputLayerBody; });
}

void QORCheckLayersImpl::Results::Describe(QORRecordFields& ioFields) {
  ioFields.Block([&] {
    if (ioFields.Version("iVersion", kNewest) < kOldest) return;
    ioFields.Each("nbLayersIntersectionsResult", intersections,
                  [](QORRecordFields& ioOne, QORVar<QORCheckLayersIntersectionsResult>& ioResult) {
                    if (!ioResult) ioResult = QORMakeCounted<QORCheckLayersIntersectionsResult>();
                    ioResult->Describe(ioOne);
                  });
    DescribeAll(ioFields, "nbLayersOffsetabilityResult", offsetability);
    DescribeAll(ioFields, "nbLayersCracksResult", cracks);
  });
}

void QORCheckLayersImpl::Dump(QORVUXOutput& ioOut) {
  constexpr const char* kRule = " *===============================================*\n";
  ioOut << kRule << "                  QORCheckLayersOpe               \n" << kRule << " Activated Modes :\n";
  auto mode = [&](const char* title, size_t count) {
    ioOut << " --- " << title << " : " << (count ? "True" : "False") << " | " << count << " layers\n";
  };
  mode("Intersections", intersectionInputs.size());
  mode("Offsetability", offsetabilityInputs.size());
  mode("Cracks", crackInputs.size());
  DumpAll(intersectionInputs, "Intersections", ioOut);
  DumpAll(offsetabilityInputs, "Offsetability", ioOut);
  DumpAll(crackInputs, "Cracks", ioOut);
}

void QORCheckLayersImpl::DumpResults(Results& iResults, const char* iReference, QORVUXOutput& ioOut) const {
  if (!iResults.intersections.empty()) {
    ioOut << "\n ==== " << iReference
          << "Intersections Result ==== \n Intersections number = " << iResults.intersections.size() << "\n";
    for (size_t i = 0; i < iResults.intersections.size(); i++) {
      ioOut << " -- Intersection #" << i + 1 << " : \n";
      iResults.intersections[i]->Dump(ioOut);
      ioOut << "\n";
    }
  }
  auto dump = [&](const auto& records, const char* title, const char* count) {
    if (records.empty()) return;
    ioOut << "\n ==== " << iReference << title << " Result ==== \n " << count << records.size() << "\n";
    for (const auto& record : records) record.Dump(ioOut), ioOut << "\n";
  };
  dump(iResults.offsetability, "Offsetability", "Number of layers = ");
  dump(iResults.cracks, "Cracks", "Layers number = ");
}

// Pairs of layers may come in any order, the other results have that of the layers.
bool QORCheckLayersImpl::IsSame(Results& iReference, QORVUXOutput& ioOut) {
  const auto differ = [](const char* reference, size_t recorded, const char* result, size_t found) {
    if (recorded == found) return false;
    QORVUXOutput::GetOut() << "-- ValidateOutput KO : " << reference << recorded << " is different from " << result
                           << found << "\n";
    return true;
  };
  const auto& recordedPairs = iReference.intersections;
  bool isSame = !differ("RefIntersectionsResult size = ", recordedPairs.size(),
                        "IntersectionsResult size = ", results.intersections.size());
  if (isSame) {
    std::vector<bool> isMatched(recordedPairs.size(), false);
    QORVUXOutput lines("", 3);
    for (size_t i = 0; i < recordedPairs.size(); i++) {
      size_t k = 0;
      while (k < isMatched.size() && (isMatched[k] || !recordedPairs[i]->IsEqual(*results.intersections[k]))) k++;
      if (k < isMatched.size())
        isMatched[k] = true;
      else
        lines << " -- ValidateOutput KO - Reference intersections #" << i + 1
              << " has not been found in the results \n";
    }
    for (size_t k = 0; k < isMatched.size(); k++)
      if (!isMatched[k])
        isSame = false,
        lines << " -- ValidateOutput KO - Result intersections #" << k + 1 << " has not been found in the reference \n";
    if (!isSame) ioOut << "\n" << lines.Get() << "\n";
  }
  const auto compare = [&](const char* title, const char* reference, const auto& recorded, const char* result,
                           const auto& found) {
    if (recorded.empty()) return;
    if (differ(reference, recorded.size(), result, found.size())) return void(isSame = false);
    for (size_t i = 0; i < recorded.size(); i++)
      if (!recorded[i].IsEqual(found[i])) {
        ioOut << " -- ValidateOutput KO - " << title << " of layer result #" << i + 1
              << " does not match reference result \n";
        return void(isSame = false);
      }
  };
  compare("Offsetability", "_lRefOffsetResults.size = ", iReference.offsetability,
          "_lOffsetResults.size = ", results.offsetability);
  compare("Cracks", "_lRefCracksResults.size = ", iReference.cracks, "_lCracksResults.size = ", results.cracks);
  if (isSame)
    QORVUXOutput::GetOut() << "-- ValidateOutput OK : Mapping of _ReferenceResultList and resultList is OK \n";
  return isSame;
}

// ------------------------------------------------------------------ the operator in front

QORCheckLayersOpe::QORCheckLayersOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                     QORCheckLayersImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation), _implementation(iImplementation) {}

long QORCheckLayersOpe::AddLayerIntersections(QORBody* iLayer, const QORUnicodeString& iName, int iLayerID) {
  if (!iLayer) return E_FAIL;
  _implementation->SetFactoryOf(iLayer);
  _implementation->intersectionInputs.push_back({{iLayer, iName, iLayerID}});
  return S_OK;
}
long QORCheckLayersOpe::AddLayerOffsetability(QORBody* iLayer, const QORUnicodeString& iName,
                                              double iMaterialThickness) {
  if (!iLayer || !std::isfinite(iMaterialThickness)) return E_FAIL;
  _implementation->SetFactoryOf(iLayer);
  _implementation->offsetabilityInputs.push_back({{iLayer, iName}, iMaterialThickness});
  return S_OK;
}
long QORCheckLayersOpe::AddLayerCracks(QORBody* iInput, QORBody* iLayer, QORVUXJournalList* iJournal,
                                       const QORUnicodeString& iName) {
  if (!iInput || !iLayer || !iJournal) return E_FAIL;
  _implementation->SetFactoryOf(iInput);
  QORVar<QORVUXJournalList> own(new QORVUXJournalList(GetSoftwareConfiguration()));  // the caller's may not be counted
  iJournal->Duplicate(own);
  _implementation->crackInputs.push_back({{iLayer, iName}, iInput, own});
  return S_OK;
}
long QORCheckLayersOpe::SetBuildErrorBodyOption(const QORBuildErrorBodyOption& iOption) {
  _implementation->option = iOption;
  return S_OK;
}
long QORCheckLayersOpe::SetBuildErrorBodyOption(const QORBuildErrorBodyOption* iOption) {
  return iOption ? SetBuildErrorBodyOption(*iOption) : E_FAIL;
}

std::vector<QORCheckLayersIntersectionsResult*> QORCheckLayersOpe::GetIntersectionsResults() const {
  const auto& found = _implementation->results.intersections;
  return {found.begin(), found.end()};
}
std::vector<const QORCheckLayersOffsetabilityResult*> QORCheckLayersOpe::GetOffsetabilityResults() const {
  std::vector<const QORCheckLayersOffsetabilityResult*> all;
  for (const auto& result : _implementation->results.offsetability) all.push_back(&result);
  return all;
}
std::vector<const QORCheckLayersCracksResult*> QORCheckLayersOpe::GetCracksResults() const {
  std::vector<const QORCheckLayersCracksResult*> all;
  for (const auto& result : _implementation->results.cracks) all.push_back(&result);
  return all;
}
long QORCheckLayersOpe::GetIntersections(QORListPtrQORIPGMLayerIntersectionResult& ioResults) const {
  for (QORCheckLayersIntersectionsResult* result : _implementation->results.intersections)
    result->AddRef(), ioResults.Append(result);
  return _implementation->results.intersections.empty() ? 1 : S_OK;
}
long QORCheckLayersOpe::GetOffsetability(QORListPtrQORIPGMLayerOffsetabilityResult& ioResults) const {
  for (const auto& result : _implementation->results.offsetability)
    ioResults.Append(new QORLayerOffsetabilityResultImpl(result));
  return _implementation->results.offsetability.empty() ? 1 : S_OK;
}

void QORCheckLayersOpe::Dump(QORVUXOutput& ioOut) { _implementation->Dump(ioOut); }
void QORCheckLayersOpe::DumpOutput(QORVUXOutput& ioOut) {
  _implementation->DumpResults(_implementation->results, "", ioOut);
}

namespace {

// The lengths of a record grow with its model.
QORCheckLayersImpl::Results ReadResults(QORVUXStream& ioStream, const QORTopOperator& iOperator) {
  QORCheckLayersImpl::Results recorded;
  QORRecordFields fields(ioStream);
  if (const QORVUXQWTScaleManager* const size = iOperator.GetVUXQWTScaleManager())
    fields.SetScale(size->GetScaleRatio());
  recorded.Describe(fields);
  return recorded;
}

}  // namespace

void QORCheckLayersOpe::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  if (iVersion < 1) return;
  QORCheckLayersImpl::Results recorded = ReadResults(ioStream, *this);
  _implementation->DumpResults(recorded, "Reference ", ioOut);
}
void QORCheckLayersOpe::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  _implementation->results.Describe(fields);
}
unsigned char QORCheckLayersOpe::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  QORCheckLayersImpl::Results recorded = ReadResults(ioStream, *this);
  return _implementation->IsSame(recorded, ioOut);
}

void QORCheckLayersOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

QORImplementRecord(QORCheckLayersOpe, QORCheckLayers, .header = "") {
  (void)iInputs;  // the layers hold their bodies
  return QORCreateCheckLayersOpe(iFactory, iData);
}

QORCheckLayersOpe* QORCreateCheckLayersOpe(QORGeoFactory* iFactory, const QORTopData& iData) {
  return new QORCheckLayersOpe(iFactory, iData, new QORCheckLayersImpl(iFactory, iData));
}
QORBuildErrorBodyOption::QORBuildErrorBodyOption(const QORIPGMBuildErrorBodyOption& iOption)
    : _on(iOption.GetBuildIntersectionBody()) {}

QORBuildErrorBodyOption* QORCreateBuildErrorBodyOption() { return new QORBuildErrorBodyOption; }
