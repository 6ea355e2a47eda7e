// Recorded runs and dumps. In recordings a face is named by its tag.
#include <algorithm>
#include <climits>

#include "Base/Configuration.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "QORHalvoOpStreamFactory.h"
#include "QORTopFacesMapInSimilarBodies.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "RecordedRun.h"
#include "Topology/BodyBuilding.h"

using Impl = QORTopFacesMapInSimilarBodiesImpl;

const QORString* Impl::GetDefaultOperatorId() {
  static const QORString id("QORTopFacesMapInSimilarBodies");
  return &id;
}

QORExtVUXReplay* Impl::IsRecordableExt(short& oLevel, short& oVersion) {
  oLevel = oVersion = 1;
  return new QORHalvoOpStreamFactory;
}

// ------------------------------------------------------------------ inputs

void Impl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  RemoveInputObjects();
  for (QORBody* body : _Bodies) AddInputObject(body, QORTopOtherInput);
  for (QORBodySide side : {QORBody1, QORBody2})
    for (int i = 1; i <= _InitMatch.Size(); i++)
      for (QORFace* face : _InitMatch[i].faces[side]) AddInputObject(face, QORTopOtherInput);
}

namespace {

void WriteSize(QORVUXStream& ioStream, int iSize, const char* iLabel) {
  if (iSize > SHRT_MAX) ioStream.Refuse("too many known matches, or too many faces in one");
  ioStream.WriteShort(short(iSize), iLabel);
}

int ReadSize(QORVUXStream& ioStream, const char* iLabel) {
  short size = 0;
  ioStream.ReadShort(size, iLabel);
  if (size < 0) ioStream.Refuse("a number of faces is negative");
  return size;
}

/// A recorded face, as the body that the operator works on has it: the model of a further run is a copy.
QORFace* FindOwnFace(QORGeometry* iRecorded, QORBody* iRecordedBody, QORBody* iOwnBody) {
  QORListPtrQORCell recorded, own;
  iRecordedBody->GetCells(2, recorded);
  iOwnBody->GetCells(2, own);
  const int rank = recorded.Locate(iRecorded);
  return rank && rank <= own.Size() ? own[rank]->CastToFace() : nullptr;
}

/// The known matches of the next run. Recorded are both bodies, then the faces of the matches.
void ReadKnownMatches(QORVUXStream& ioStream, const QORListPtrQORIVUXObject& iObjects, QORBody* const iBodies[2],
                      QORTopFacesMapInSimilarBodiesImpl& ioMap) {
  const int count = ReadSize(ioStream, "InitMatchFacesSize");
  if (2 * count > ioStream.GetRemaining()) ioStream.Refuse("it holds fewer known matches than it says");
  std::vector<std::array<int, 2>> sizes(count);
  int all = 0;
  for (auto& [one, other] : sizes) {
    one = ReadSize(ioStream, "CurMatchListSizeRef");
    other = ReadSize(ioStream, "CurMatchListSizeSim");
    all += one + other;
  }
  if (all > iObjects.Size() - 2) return;
  int next = iObjects.Size() - all;
  std::vector<std::array<QORListPtrQORFace, 2>> matches(count);
  for (int side : {0, 1}) {
    auto* recorded = static_cast<QORBody*>(iObjects[side + 1]);
    for (int i = 0; i < count; i++)
      for (int j = 0; j < sizes[i][side]; j++)
        matches[i][side].Append(FindOwnFace(iObjects[++next], recorded, iBodies[side]));
  }
  for (const auto& [faces1, faces2] : matches) ioMap.AddOneMapping(faces1, faces2);
}

}  // namespace

void Impl::WriteInput(QORVUXStream& ioStream) {
  QORExtTopOperator::WriteInput(ioStream);
  const bool isFirst = !_NbRuns;
  long long position = 0;
  short mark = 0;
  if (isFirst) {
    ioStream.OpenWriteStreamHeader(1, "", position, mark);
    ioStream.WriteShort(1);  // samples and divisions follow
    ioStream.WriteLong(samples);
    ioStream.WriteLong(divisions);
  }
  WriteSize(ioStream, _InitMatch.Size(), "InitMatchFacesSize");
  for (int i = 1; i <= _InitMatch.Size(); i++) {
    WriteSize(ioStream, _InitMatch[i].faces[QORBody1].Size(), "CurMatchListSizeRef");
    WriteSize(ioStream, _InitMatch[i].faces[QORBody2].Size(), "CurMatchListSizeSim");
  }
  if (isFirst) ioStream.CloseWriteStreamHeader(position, mark);
}

QORVUXOperator* Impl::CreateOrUpdate(QORTopFacesMapInSimilarBodiesImpl* iImplementation, QORVUXStream& ioStream,
                                     short iLevel, short iVersion) {
  RecordedRun run(ioStream);
  QORListPtrQORBody bodies;
  if (!run.TakeCells(2, bodies)) return nullptr;
  if (ioStream.GetRunKind(iLevel, iVersion) == 1) {
    if (run.data.GetSoftwareConfiguration()) run.data.GetSoftwareConfiguration()->Release();
    delete run.data.GetJournal();  // those of the first run go on
    if (!iImplementation) return nullptr;
    ReadKnownMatches(ioStream, run.others, iImplementation->_Bodies, *iImplementation);
    return iImplementation->GetOperator();
  }
  long long position = 0;
  short mark = 0, hasSettings = 0;
  if (!ioStream.OpenReadStreamHeader(1, "", position, mark)) return nullptr;
  int ignored = 0;  // numbers of samples and divisions: they are always the same
  ioStream.ReadShort(hasSettings);
  ioStream.ReadLong(ignored);
  ioStream.ReadLong(ignored);
  auto* map = QORCreateTopFacesMapInSimilarBodies(run.factory, &run.data, bodies[1], bodies[2]);
  auto& made = static_cast<QORTopFacesMapInSimilarBodiesImpl&>(*map->RequireExtensible());
  ReadKnownMatches(ioStream, run.others, made._Bodies, made);
  ioStream.CloseReadStreamHeader(position, mark);
  return run.Complete(map);
}

extern "C" QORExport QORVUXOperator* QORLoadQORTopFacesMapInSimilarBodies(QORVUXStream& ioStream, short iLevel,
                                                                          short iVersion) {
  return Impl::CreateOrUpdate(nullptr, ioStream, iLevel, iVersion);
}

// ------------------------------------------------------------------ results

namespace {

/// What a recording holds of the matches of one type: tags of faces.
struct RecordedMatches {
  const char* name;  // Perfect, Partial
  std::vector<int> pairs[2];
  struct Sets {
    std::vector<int> sizes, tags;  // set after set
  } sets[2];

  RecordedMatches(const char* iName, const SimilarFacesMap& iPairs, const SimilarFaceSetsMap& iSets) : name(iName) {
    for (QORBodySide side : {QORBody1, QORBody2}) {
      for (int i = 1; i <= iPairs.Size(); i++) pairs[side].push_back(int(iPairs.GetFace(side, i)->GetPersistentTag()));
      for (int i = 1; i <= iSets.Size(); i++) {
        sets[side].sizes.push_back(iSets[i].faces[side].Size());
        for (QORFace* face : iSets[i].faces[side]) sets[side].tags.push_back(int(face->GetPersistentTag()));
      }
    }
  }

  // One description of the fields, for writing and reading.
  void StreamPairs(QORVUXStream& ioStream) {
    StreamCount(ioStream, pairs[0], std::string("nb") + name + "SF");
    pairs[1].resize(pairs[0].size());
    for (int side : {0, 1}) StreamValues(ioStream, pairs[side], "Tags" + std::to_string(side + 1) + name + "[i]");
  }
  void StreamSets(QORVUXStream& ioStream) {
    std::vector<int> all = sets[0].sizes;
    StreamCount(ioStream, all, std::string("nb") + name + "SFSF");
    if (all.empty()) {
      for (Sets& side : sets) side = {};
      return;
    }
    const char* sides[] = {"Ref", "Sim"};
    for (int side : {0, 1}) StreamArray(ioStream, sets[side].sizes, std::string(name) + sides[side] + "FaceListSizes");
    for (int side : {0, 1}) StreamArray(ioStream, sets[side].tags, std::string(name) + sides[side] + "FaceTags");
  }

  /// In a replay of another size the faces are copies with other tags.
  void TranslateTags(QORGeoFactory* iFactory, const QORTransfoManager& iCopies) {
    for (int side : {0, 1})
      for (std::vector<int>* tags : {&pairs[side], &sets[side].tags})
        for (int& tag : *tags)
          if (QORGeometry* original = iFactory->FindObjectFromTag(unsigned(tag)))
            tag = int(iCopies.ReadImage(original)->GetPersistentTag());
  }

  // The same pairs in any order; the same sets in the same order, their faces in any.
  std::vector<std::array<int, 2>> GetSortedPairs() const {
    std::vector<std::array<int, 2>> sorted;
    for (size_t i = 0; i < pairs[0].size(); i++) sorted.push_back({pairs[0][i], pairs[1][i]});
    std::sort(sorted.begin(), sorted.end());
    return sorted;
  }
  bool HasSetsOf(const RecordedMatches& iOther) const {
    for (int side : {0, 1}) {
      if (sets[side].sizes != iOther.sets[side].sizes || sets[side].tags.size() != iOther.sets[side].tags.size())
        return false;
      auto one = sets[side].tags.begin(), other = iOther.sets[side].tags.begin();
      for (int size : sets[side].sizes) {
        if (size < 0 || size > sets[side].tags.end() - one || !std::is_permutation(one, one + size, other))
          return false;
        one += size, other += size;
      }
    }
    return true;
  }

 private:
  static void StreamCount(QORVUXStream& ioStream, std::vector<int>& ioValues, const std::string& iLabel) {
    int count = int(ioValues.size());
    if (!ioStream.IsReading()) return ioStream.WriteLong(count, iLabel.c_str());
    count = 0;
    ioStream.ReadCount(count, iLabel.c_str());
    ioValues.assign(count, 0);
  }
  static void StreamValues(QORVUXStream& ioStream, std::vector<int>& ioValues, const std::string& iLabel) {
    if (ioStream.IsReading())
      ioStream.ReadLong(ioValues.data(), int(ioValues.size()), iLabel.c_str());
    else
      ioStream.WriteLong(ioValues.data(), int(ioValues.size()), iLabel.c_str());
  }
  static void StreamArray(QORVUXStream& ioStream, std::vector<int>& ioValues, const std::string& iLabel) {
    StreamCount(ioStream, ioValues, "nb" + iLabel);
    StreamValues(ioStream, ioValues, iLabel + "[i]");
  }
};

bool HaveSameCount(const std::string& iWhat, size_t iReference, size_t iCurrent) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  if (iReference == iCurrent)
    out << iWhat << " matching faces count matched : " << iReference << "\n";
  else
    out << iWhat << " matching faces count doesn't match. Reference: " << iReference << " , Current: " << iCurrent
        << "\n";
  return iReference == iCurrent;
}

}  // namespace

void Impl::WriteOutputExt(QORVUXStream& ioStream) {
  RecordedMatches types[] = {{"Perfect", _PerfectSF, _PerfectSFSF}, {"Partial", _PartialSF, _PartialSFSF}};
  for (RecordedMatches& matches : types) matches.StreamPairs(ioStream);
  for (RecordedMatches& matches : types) matches.StreamSets(ioStream);
}

unsigned char Impl::ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput&, int) {
  const RecordedMatches types[] = {{"Perfect", _PerfectSF, _PerfectSFSF}, {"Partial", _PartialSF, _PartialSFSF}};
  const QORVUXQWTScaleManager* size = GetTopOperator()->GetVUXQWTScaleManager();
  const QORTransfoManager* copies = size ? size->GetTransfoManager() : nullptr;
  for (const RecordedMatches& current : types) {
    RecordedMatches reference(current.name, {}, {});
    reference.StreamPairs(ioStream);
    if (copies) reference.TranslateTags(GetFactory(), *copies);
    if (!HaveSameCount(current.name, reference.pairs[0].size(), current.pairs[0].size())) return 0;
    if (reference.GetSortedPairs() != current.GetSortedPairs()) return 0;
  }
  for (const RecordedMatches& current : types) {
    RecordedMatches reference(current.name, {}, {});
    reference.StreamSets(ioStream);
    if (copies) reference.TranslateTags(GetFactory(), *copies);
    const std::string name = std::string("Multi-") + current.name;
    if (!HaveSameCount(name, reference.sets[0].sizes.size(), current.sets[0].sizes.size())) return 0;
    if (!current.HasSetsOf(reference)) return 0;
  }
  return 1;
}

// ------------------------------------------------------------------ dumps

void Impl::DumpExt(QORVUXOutput& ioOut) {
  ioOut << "Operator " << *GetDefaultOperatorId() << "\n";
  for (QORBodySide side : {QORBody1, QORBody2})
    ioOut << "- InputBody" << side + 1 << ":  " << _Bodies[side]->GetPersistentTag() << "\n";
  ioOut << "- Nb Samples: " << samples << "\n- Nb Divisions: " << divisions << "\n";
  ioOut << "\nNo. of init face matches: " << _InitMatch.Size() << "\n";
  for (int i = 1; i <= _InitMatch.Size(); i++) {
    ioOut << i << ") ";
    for (QORFace* face : _InitMatch[i].faces[QORBody1]) ioOut << face->GetPersistentTag() << " ";
    ioOut << " -> ";
    for (QORFace* face : _InitMatch[i].faces[QORBody2]) ioOut << face->GetPersistentTag() << " ";
    ioOut << "\n";
  }
  QORExtTopOperator::DumpExt(ioOut);
}

/// Colours the faces by the type of their match, and counts them.
void Impl::DumpOutput(QORVUXOutput& ioOut) {
  const int colours[][3] = {{15, 0, 0}, {0, 15, 0}, {15, 8, 2}};
  int counts[2][3] = {};
  for (QORBodySide side : {QORBody1, QORBody2})
    for (QORFace* face : GetFaces(side)) {
      QORListPtrQORFace partners;
      int type = 0;
      GetSimilarFaces(face, partners, type);
      QORVUXDebug::PutColor(face, colours[type][0], colours[type][1], colours[type][2]);
      counts[side][type]++;
    }
  const char* names[] = {"No", "Perfect", "Partial"};
  for (int type : {1, 2, 0})
    for (QORBodySide side : {QORBody1, QORBody2})
      ioOut << "Nb " << names[type] << " Match Faces in Body" << side + 1 << " = " << counts[side][type] << "\n";
}
