// What callers say and ask, recorded runs, and dumps. In recordings a face is named by its tag.
#include <algorithm>
#include <climits>
#include <unordered_set>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "BodyPair.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "QORTopFacesMapInSimilarBodies.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "Topology/BodyBuilding.h"

// Takes in the matches a caller already knows, answers which faces match a given one, and records,
// replays, checks and prints a run of the operator. Known matches reach _said through
// AddOneMapping, whether a caller states them or Describe reads them back, so both kinds meet the
// same checks. Answers and recorded results are read from _matches, which keeps pairs apart from
// sets and perfect matches apart from partial ones. Results are stored as tags of faces, and a
// replay at another size translates those tags before it compares. Writing and reading must go
// through the fields in the same order, so the two share their descriptions of them.
QORTopFacesMapInSimilarBodiesImpl::QORTopFacesMapInSimilarBodiesImpl(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                     QORBody* iBody1, QORBody* iBody2)
    : QORExtTopOperator(iFactory, iData), _bodies{iBody1, iBody2}, _similarity(iBody1, iBody2, iData) {
  SetOptions(0x20000, 0x20000);
}

// ------------------------------------------------------------------ known matches

namespace {

/// The faces of a body that have the tags of these: its own, when they belong to a copy.
QORListPtrQORFace FindByTag(const QORListPtrQORFace& iBodyFaces, const QORListPtrQORFace& iFaces) {
  // The result follows the order of the body's faces, not that of iFaces. A tag the body lacks is
  // dropped without notice, so the result may be shorter than the request, or empty.
  std::unordered_set<unsigned> tags;
  for (QORFace* face : iFaces) tags.insert(face->GetPersistentTag());
  QORListPtrQORFace found;
  for (QORFace* face : iBodyFaces)
    if (tags.count(face->GetPersistentTag())) found.Append(face);
  return found;
}

// True for an empty list as well, which is why AddOneMapping tests the sizes separately.
bool AreIn(QORBody* iBody, const QORListPtrQORFace& iFaces) {
  return std::all_of(iFaces.begin(), iFaces.end(), [&](QORFace* face) { return iBody->Contains(face); });
}

}  // namespace

// Stores one known match with the faces of body 1 first, whichever way round the caller gave them.
// A match that can't be placed is ignored silently, and a newer match replaces older ones that
// share a face with it.
void QORTopFacesMapInSimilarBodiesImpl::AddOneMapping(const QORListPtrQORFace& iFaces1,
                                                      const QORListPtrQORFace& iFaces2) {
  // Must come first: the code below reads the first element of iFaces1 and the tags of the faces,
  // which needs filled lists without null.
  if (!iFaces1.Size() || !iFaces2.Size() || iFaces1.Locate(nullptr) || iFaces2.Locate(nullptr)) return;
  QORBody *body1 = _bodies[QORBody1], *body2 = _bodies[QORBody2];
  QORListPtrQORFace set1 = iFaces1, set2 = iFaces2;
  // Swapped only when both lists lie wholly in the opposite bodies. A list that mixes faces of
  // both bodies stays as it is and fails the membership test below.
  if (AreIn(body1, iFaces2) && AreIn(body2, iFaces1)) {
    std::swap(set1, set2);
  } else if (!body1->Contains(iFaces1[1]) && !body2->Contains(iFaces1[1])) {
    // Faces of copies. When both bodies know the first one, it is meant for the second.
    QORListPtrQORFace first;
    first.Append(iFaces1[1]);
    // The first face alone decides the direction for the whole match. If it has tag 7 and body 2
    // has a face with tag 7, iFaces1 is taken as the list for body 2, even if body 1 has that tag
    // too.
    if (FindByTag(_bodies[QORBody2]->GetFaces(), first).Size()) std::swap(set1, set2);
    set1 = FindByTag(_bodies[QORBody1]->GetFaces(), set1);
    set2 = FindByTag(_bodies[QORBody2]->GetFaces(), set2);
  }
  // The sizes are tested again because the search by tag may have found nothing. One face outside
  // its body is enough to refuse the whole match.
  if (!set1.Size() || !set2.Size() || !AreIn(body1, set1) || !AreIn(body2, set2)) return;
  // Keeps each face in one known match at most. The whole former match goes, not just the shared
  // face: after {A} -> {X, Y}, stating {B} -> {Y} also forgets A and X. Ranks start at 1, so 0
  // from Locate ends the loop.
  for (QORFace* face : set1)
    while (const int former = _said.Locate(QORBody1, face)) _said.Remove(former);
  for (QORFace* face : set2)
    while (const int former = _said.Locate(QORBody2, face)) _said.Remove(former);
  _said.Append(set1, set2, {});
  // RequireDefinitionOfInputAndOutputObjects returns early while this flag is set, so without the
  // reset the faces of the new match would not be declared.
  SetFullyDefinedForInputAndOutputObjects(0);  // what was declared for recording has changed
}

// ------------------------------------------------------------------ answers

void QORTopFacesMapInSimilarBodiesImpl::GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces,
                                                        int& oMatchType) const {
  // A null face leaves both outputs as they were, oMatchType included. Otherwise the type is 0 for
  // no match, 1 for perfect and 2 for partial, and partners are appended to whatever the list
  // already holds.
  if (!iFace) return;
  oMatchType = 0;
  for (const QORBodySide side : {QORBody1, QORBody2}) {
    // Looks in the pairs before the sets and reports whether either knew the face. The output type
    // is touched only on a hit, so a miss leaves the 0 set above.
    const auto answer = [&](const SimilarFacesMap& pairs, const SimilarFaceSetsMap& sets, int type) {
      if (QORFace* partner = pairs.GetPartner(side, iFace))
        ioSimilarFaces.Append(partner);
      else if (const int rank = sets.Locate(side, iFace))
        ioSimilarFaces.Append(sets[rank].faces[QOROtherSide(side)]);
      else
        return false;
      oMatchType = type;
      return true;
    };
    if (answer(_matches.perfect, _matches.perfectSets, 1) || answer(_matches.partial, _matches.partialSets, 2)) return;
  }
}

// ------------------------------------------------------------------ recording

void QORTopFacesMapInSimilarBodiesImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  // Starts from nothing, so that a repeated declaration does not list the bodies and faces twice.
  RemoveInputObjects();
  // The bodies have to come before the faces, since a replay takes other inputs 1 and 2 as its two
  // bodies.
  for (QORBody* body : _bodies) AddInputObject(body, QORTopOtherInput);
  // Side is the outer loop, the order in which Describe takes the faces back. For {A} -> {X} and
  // {B, C} -> {Y} the declared order is A, B, C, X, Y.
  for (QORBodySide side : {QORBody1, QORBody2})
    for (int i = 1; i <= _said.Size(); i++)
      for (QORFace* face : _said[i].faces[side]) AddInputObject(face, QORTopOtherInput);
}

/// First the sizes of all matches, then their faces, those of body 1 first.
void QORTopFacesMapInSimilarBodiesImpl::Describe(QORRecordFields& ioFields) {
  // Only the first run carries these settings. They pass through local variables, so values read
  // from a recording change nothing in the operator.
  if (!ioFields.IsFurtherRun()) {
    short hasSettings = 1;
    int samples = FaceSimilarity::kSamples, divisions = FaceSimilarity::kDivisions;  // always the same
    ioFields(nullptr, hasSettings);
    ioFields(nullptr, samples);
    ioFields(nullptr, divisions);
  }
  const auto size = [&](const char* label, int count) {
    // Counts are stored as short, so 32767 is the largest that fits; 40000 would turn into a
    // negative number in the cast below.
    if (count > SHRT_MAX) ioFields.Refuse("too many known matches, or too many faces in one");
    short written = short(count);
    // The variable serves both directions: it is the value to write, or the place where the
    // recorded one arrives. The result is therefore taken from it and not from count.
    ioFields(label, written);
    if (written < 0) ioFields.Refuse("a number of faces is negative");
    return int(written);
  };
  const int count = size("InitMatchFacesSize", _said.Size());
  std::vector<std::array<int, 2>> sizes;
  for (int i = 1; i <= count; i++) {
    // While reading, _said need not hold a match of this rank yet, so it must not be indexed and 0
    // is passed instead.
    const bool isWriting = !ioFields.IsReading();
    const int one = size("CurMatchListSizeRef", isWriting ? _said[i].faces[QORBody1].Size() : 0);
    sizes.push_back({one, size("CurMatchListSizeSim", isWriting ? _said[i].faces[QORBody2].Size() : 0)});
  }
  // Writing ends with the sizes. Only a replay goes on to collect the faces that these sizes
  // divide into matches.
  if (!ioFields.IsReading()) return;
  std::vector<std::array<QORListPtrQORFace, 2>> matches(sizes.size());
  for (int side : {0, 1})
    for (size_t i = 0; i < sizes.size(); i++) ioFields.TakeCells(sizes[i][side], matches[i][side]);
  // Matches are added after all faces have been taken, because the faces of body 2 come only after
  // those of every match of body 1.
  for (const auto& [faces1, faces2] : matches) AddOneMapping(faces1, faces2);
}

void QORTopFacesMapInSimilarBodies::Describe(QORRecordFields& ioFields) { Implementation().Describe(ioFields); }

QORImplementRecord(QORTopFacesMapInSimilarBodies, QORTopFacesMapInSimilarBodies, .header = "", .version = 1,
                   .hasFurtherRuns = true) {
  return QORCreateTopFacesMapInSimilarBodies(iFactory, &iData, iInputs.Other(1), iInputs.Other(2));
}

QORVUXOperator* QORTopFacesMapInSimilarBodiesImpl::CreateOrUpdate(QORVUXStream& ioStream, short, short iVersion) {
  return QORTopFacesMapInSimilarBodies::recordFrame.Update(ioStream, iVersion, *GetTopOperator());
}

// ------------------------------------------------------------------ results

namespace {

/// What a recording holds of the matches of one type: tags of faces.
struct RecordedMatches {
  const char* name;  // Perfect, Partial
  // Parallel lists: entry i of side 0 is matched with entry i of side 1, so both have the same
  // length.
  std::vector<int> pairs[2];
  struct Sets {
    // Sizes {2, 1} with tags {5, 6, 9} mean a first set of 5 and 6 and a second set of 9 alone.
    std::vector<int> sizes, tags;  // set after set
  } sets[2];

  // Given empty maps, it makes an empty object that the Stream methods can read a recording into.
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
    StreamCount(ioStream, pairs[0], std::string(kCount) + name + "SF");
    // The count is stored once for both sides. When reading, it has sized only the first list, and
    // StreamValues fills a list to the size it already has.
    pairs[1].resize(pairs[0].size());
    for (int side : {0, 1}) StreamValues(ioStream, pairs[side], "Tags" + std::to_string(side + 1) + name + "[i]");
  }
  void StreamSets(QORVUXStream& ioStream) {
    // A copy, because reading a count overwrites the list with zeros. The sizes themselves follow
    // below with a count of their own.
    std::vector<int> all = sets[0].sizes;
    StreamCount(ioStream, all, std::string(kCount) + name + "SFSF");
    // Without sets the total is the only field, so writer and reader must both stop here.
    if (all.empty()) {
      for (Sets& side : sets) side = {};
      return;
    }
    const char* sides[] = {"Ref", "Sim"};
    for (int side : {0, 1})
      StreamArray(ioStream, sets[side].sizes, std::string(name) + sides[side] + "FaceList", "Sizes");
    for (int side : {0, 1}) StreamArray(ioStream, sets[side].tags, std::string(name) + sides[side] + "Face", "Tags");
  }

  /// In a replay of another size the faces are copies with other tags.
  void TranslateTags(QORGeoFactory* iFactory, const QORTransfoManager& iCopies) {
    // A tag for which the factory finds no object stays unchanged. Lists that have not been
    // streamed yet are empty and pass through untouched.
    for (int side : {0, 1})
      for (std::vector<int>* tags : {&pairs[side], &sets[side].tags})
        for (int& tag : *tags)
          if (QORGeometry* original = iFactory->FindObjectFromTag(unsigned(tag)))
            tag = int(iCopies.ReadImage(original)->GetPersistentTag());
  }

  // The same pairs in any order; the same sets in the same order, their faces in any.
  std::vector<std::array<int, 2>> GetSortedPairs() const {
    // Face and partner are joined before sorting so that they stay together: 7 -> 3 and 2 -> 9
    // become (2, 9), (7, 3).
    std::vector<std::array<int, 2>> sorted;
    for (size_t i = 0; i < pairs[0].size(); i++) sorted.push_back({pairs[0][i], pairs[1][i]});
    std::sort(sorted.begin(), sorted.end());
    return sorted;
  }
  bool HasSetsOf(const RecordedMatches& iOther) const {
    for (int side : {0, 1}) {
      // Equal sizes let one walk cut both tag lists at the same places, and equal totals keep the
      // second iterator within its list.
      if (sets[side].sizes != iOther.sets[side].sizes || sets[side].tags.size() != iOther.sets[side].tags.size())
        return false;
      auto one = sets[side].tags.begin(), other = iOther.sets[side].tags.begin();
      for (int size : sets[side].sizes) {
        // Recorded sizes need not add up to the number of tags, so the rest is measured before it
        // is compared. With sizes {2, 1}, tags {5, 6, 9} equal {6, 5, 9} but not {5, 9, 6}.
        if (size < 0 || size > sets[side].tags.end() - one || !std::is_permutation(one, one + size, other))
          return false;
        one += size, other += size;
      }
    }
    return true;
  }

 private:
  static constexpr char kCount[] = "(QORLONG32 &)nb";
  // Reading replaces the list with that many zeros, ready for StreamValues; writing leaves it
  // alone.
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
  static void StreamArray(QORVUXStream& ioStream, std::vector<int>& ioValues, const std::string& iOf,
                          const std::string& iWhat) {
    // The count label shortens "Sizes" to "s": "PerfectRefFaceList" gives a name ending in
    // "nbPerfectRefFaceLists", while its values are labelled "PerfectRefFaceListSizes[i]".
    StreamCount(ioStream, ioValues, kCount + iOf + (iWhat == "Sizes" ? "s" : iWhat));
    StreamValues(ioStream, ioValues, iOf + iWhat + "[i]");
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

void QORTopFacesMapInSimilarBodiesImpl::WriteOutputExt(QORVUXStream& ioStream) {
  RecordedMatches types[] = {{"Perfect", _matches.perfect, _matches.perfectSets},
                             {"Partial", _matches.partial, _matches.partialSets}};
  // The pairs of both types precede the sets of both types. ValidateOutputExt reads with the same
  // two loops, so a change of order here needs the same change there.
  for (RecordedMatches& matches : types) matches.StreamPairs(ioStream);
  for (RecordedMatches& matches : types) matches.StreamSets(ioStream);
}

// Returns 1 when the recorded matches equal the current ones and 0 at the first difference,
// leaving the remaining fields unread.
unsigned char QORTopFacesMapInSimilarBodiesImpl::ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput&, int) {
  const RecordedMatches types[] = {{"Perfect", _matches.perfect, _matches.perfectSets},
                                   {"Partial", _matches.partial, _matches.partialSets}};
  const QORVUXQWTScaleManager* size = GetTopOperator()->GetVUXQWTScaleManager();
  // Without a scale manager this stays null, and the recorded tags are compared as they are.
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
    // The order of the sets counts here, unlike that of the pairs, which are sorted before they
    // are compared.
    if (!current.HasSetsOf(reference)) return 0;
  }
  return 1;
}

// ------------------------------------------------------------------ dumps

void QORTopFacesMapInSimilarBodiesImpl::DumpExt(QORVUXOutput& ioOut) {
  ioOut << "Operator "
        << "QORTopFacesMapInSimilarBodies"
        << "\n";
  for (QORBodySide side : {QORBody1, QORBody2})
    ioOut << "- InputBody" << side + 1 << ":  " << _bodies[side]->GetPersistentTag() << "\n";
  ioOut << "- Nb Samples: " << FaceSimilarity::kSamples << "\n- Nb Divisions: " << FaceSimilarity::kDivisions << "\n";
  ioOut << "\nNo. of init face matches: " << _said.Size() << "\n";
  for (int i = 1; i <= _said.Size(); i++) {
    ioOut << i << ") ";
    for (QORFace* face : _said[i].faces[QORBody1]) ioOut << face->GetPersistentTag() << " ";
    ioOut << " -> ";
    for (QORFace* face : _said[i].faces[QORBody2]) ioOut << face->GetPersistentTag() << " ";
    ioOut << "\n";
  }
  QORExtTopOperator::DumpExt(ioOut);
}

/// Colours the faces by the type of their match, and counts them.
void QORTopFacesMapInSimilarBodiesImpl::DumpOutput(QORVUXOutput& ioOut) {
  // Indexed by match type: 0 none, 1 perfect, 2 partial. The names and counts below use the same
  // index, so the three must stay in step.
  const int colours[][3] = {{15, 0, 0}, {0, 15, 0}, {15, 8, 2}};
  int counts[2][3] = {};
  for (QORBodySide side : {QORBody1, QORBody2})
    for (QORFace* face : _bodies[side]->GetFaces()) {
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
