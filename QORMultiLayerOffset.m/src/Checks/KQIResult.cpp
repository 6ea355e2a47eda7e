/*
 * Gives the result of a quality check its filter, its status text, its dumps for people and for a
 * database, and its stored form. The dumps only read the layers and the intersecting pairs. The
 * stored form is one description that serves reading and writing alike, so the order of its calls
 * is the layout of the record. When reading, layers come before pairs, because older records refer
 * to layers by names that have to be looked up.
 */
#include "MultiLayer/KQIResult.h"

#include <algorithm>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"
#include "QORCheckLayersRecords.h"
#include "Topology/RecordFields.h"

// -1 has all bits set and so selects every check; it is the value that the conversion may replace.
QORMLOKQIResult::QORMLOKQIResult() : _Filter(-1) {
  // Being static, the variable is read once, at the first construction. Changing it later in the
  // same process has no effect on new results.
  static const QORUnicodeString filter(QORGetEnv("QORMLOKQIResult_mlotstKQIFilter"));
  filter.ConvertToNum("%d", _Filter);
}

// Null when no layer has this ID. The pointer leads into _Layers, so it must not be used after the
// result is gone.
const QORMLOKQILayerData* QORMLOKQIResult::GetLayer(int iLayerID) const {
  const auto layer = _Layers.find(iLayerID);
  return layer == _Layers.end() ? nullptr : &layer->second;
}

// The status is a set of bits and the tests run from the strongest to the weakest. Unknown
// together with Regression reads "KO - Unknown", because it is tested first, and both directions
// at once read "KO - Mixed". Progression counts as KO too; what sets none of these bits is "OK".
QORUnicodeString QORMLOKQIResult::GetStatusText(int iStatus) {
  if (iStatus & CannotCompare) return "KO - Cannot Compare";
  if (iStatus & Unknown) return "KO - Unknown";
  if ((iStatus & Progression) && (iStatus & Regression)) return "KO - Mixed";
  if (iStatus & Progression) return "KO - Progression";
  return iStatus & Regression ? "KO - Regression" : "OK";
}

// ------------------------------------------------------------------ dumps

namespace {

constexpr const char* kRule = "*===============================================*\n";

void WriteTags(const std::vector<int>& iTags, const char* iBefore, QORVUXOutput& ioOut) {
  for (const int tag : iTags) ioOut << iBefore << tag;
}

/// Cracks of one type, and before them their number.
template <class Line>
void WriteCracks(const QORMLOKQILayerData& iLayer, int iType, const char* iTitle, QORVUXOutput& ioOut, Line iLine) {
  int count = 0;
  // The lines are gathered apart because the number that goes before them is known only after the
  // loop.
  QORVUXOutput lines("", 3);
  for (const QORMLOKQICrack& crack : iLayer._Cracks)
    if (crack._CrackType == iType) iLine(lines, crack, ++count);
  ioOut << "    " << iTitle << count << "\n" << lines.Get();
}

}  // namespace

// A crack of type 1 with edges 4 and 7 is written as "Type: 1 [ E_4 E_7 ]".
QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMLOKQICrack& iCrack) {
  ioOut << "Type: " << iCrack._CrackType << " [";
  WriteTags(iCrack._EdgeTags, " E_", ioOut);
  return ioOut << " ]";
}

QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMLOKQIIntersection& iIntersection) {
  return ioOut << "Type: " << QORGetIntersectionTypeName(iIntersection._IntersectionType);
}

QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORMLOKQILayerData& iLayer) {
  ioOut << "Layer: " << iLayer._LayerName << "(B_" << unsigned(iLayer._BodyTag) << ")\n  Topological Data\n"
        << "    Number of faces: " << iLayer._NumberOfFaces << "\n    Number of shells: " << iLayer._NumberOfShells
        << "\n    Number of loops: " << iLayer._NumberOfLoops
        << "\n    Number of border edges: " << iLayer._NumberOfBorders << "\n  Offsetability Data\n"
        << "    Is layer offsetable: " << (iLayer._IsOffsetable ? "YES" : "NO")
        << "\n    Non offsetable faces: " << iLayer._NonOffsetableFaces.size() << "\n";
  for (const int tag : iLayer._NonOffsetableFaces) ioOut << "      F_" << tag << "\n";
  ioOut << "  Cracks Data\n";
  auto line = [](QORVUXOutput& lines, const QORMLOKQICrack& crack, int) { lines << "    " << crack << "\n"; };
  // Each call picks one type out of the same list, so a crack of a type other than 1, 2 and 3 does
  // not show up in this dump.
  WriteCracks(iLayer, 1, "Number of type 1 cracks: ", ioOut, line);
  WriteCracks(iLayer, 2, "Number of type 2 cracks: ", ioOut, line);
  ioOut << "  Missing Faces Data\n";
  // Missing faces are kept among the cracks as type 3. They are numbered from 1 within their type,
  // not by their place in the list.
  WriteCracks(iLayer, 3, "Number of Missing Faces: ", ioOut,
              [](QORVUXOutput& lines, const QORMLOKQICrack& crack, int number) {
                lines << "    Missing Face #" << number << " Edge tags [";
                WriteTags(crack._EdgeTags, " ", lines);
                lines << " ]\n";
              });
  return ioOut;
}

void QORMLOKQIResult::DumpLayers(QORVUXOutput& ioOut) const {
  ioOut << "========== LAYERS KQI ==========\n";
  for (const auto& [id, layer] : _Layers) ioOut << "ID " << id << " " << layer << "\n";
}

void QORMLOKQIResult::DumpIntersections(QORVUXOutput& ioOut) const {
  ioOut << "========== INTERSECTIONS ==========\n";
  if (_IntersectingPairs.empty()) ioOut << "  no intersections\n";
  for (const auto& [pair, intersections] : _IntersectingPairs) {
    ioOut << "  Intersections between layer [ " << pair.first << " ] and [ " << pair.second << " ]\n";
    for (const QORMLOKQIIntersection& one : intersections)
      ioOut << "    " << one << " \tFace tags [ " << one._Face1Tag << " " << one._Face2Tag << " ]\n";
  }
}

void QORMLOKQIResult::Dump(QORVUXOutput& ioOut) const {
  ioOut << kRule << "               QORMLOKQIResult                   \n" << kRule << "\n";
  DumpLayers(ioOut);
  ioOut << "\n";
  DumpIntersections(ioOut);
  ioOut << "\n";
}

void QORMLOKQIResult::DumpForDatabase(QORVUXOutput& ioOut) const {
  // These totals ignore the filter. Intersections of type 1 are told apart from all others, and
  // cracks of type 3 are missing faces while all others are cracks. Three intersections of types
  // 1, 1 and 3 give Intersections[ 2 ] and Penetrations[ 1 ].
  int crossings = 0, others = 0, cracks = 0, missing = 0;
  for (const auto& [pair, intersections] : _IntersectingPairs)
    for (const QORMLOKQIIntersection& one : intersections) (one._IntersectionType == 1 ? crossings : others)++;
  for (const auto& [id, layer] : _Layers)
    for (const QORMLOKQICrack& crack : layer._Cracks) (crack._CrackType == 3 ? missing : cracks)++;
  ioOut << "KQI for MLO Database: Intersections[ " << crossings << " ] Penetrations[ " << others << " ] Cracks[ "
        << cracks << " ] MissingFaces[ " << missing << " ] \n";
}

// ------------------------------------------------------------------ record

namespace {

void DescribeTags(QORRecordFields& ioFields, const char* iLabel, const char* iOne, std::vector<int>& ioTags) {
  ioFields.Each(iLabel, ioTags, [iOne](QORRecordFields& ioTag, int& ioValue) { ioTag(iOne, ioValue); });
}

// The record holds the type as a short while the field is an int. Copying there and back makes the
// one function work for reading and writing; a type beyond the range of short would not survive
// it.
void DescribeType(QORRecordFields& ioFields, const char* iLabel, int& ioType) {
  short type = short(ioType);
  ioFields(iLabel, type);
  ioType = type;
}

}  // namespace

// Adding, removing or moving a call changes what existing records mean, because nothing here
// depends on a version. Each list carries its own label for the count and, for the edges of
// cracks, one for the single tag.
void QORMLOKQILayerData::Describe(QORRecordFields& ioFields) {
  ioFields.Block([&] {
    ioFields("LayerName", _LayerName), ioFields("BodyTag", _BodyTag);
    ioFields("NumberOfFaces", _NumberOfFaces), ioFields("NumberOfShells", _NumberOfShells);
    ioFields("NumberOfLoops", _NumberOfLoops), ioFields("NumberOfBorders", _NumberOfBorders);
    ioFields("IsOffsetable", _IsOffsetable);
    DescribeTags(ioFields, "NumberOfNonOffsetableFaces", "", _NonOffsetableFaces);
    ioFields.Each("NumberOfCracks", _Cracks, [](QORRecordFields& ioCrack, QORMLOKQICrack& ioOne) {
      DescribeType(ioCrack, "CrackType", ioOne._CrackType);
      DescribeTags(ioCrack, "NumberOfEdges", "CrackEdgeTag", ioOne._EdgeTags);
    });
  });
}

void QORMLOKQIResult::Describe(QORRecordFields& ioFields) {
  bool hasNumbers = true;  // once layers were told by their names
  // Works on copies because the description assigns to the IDs when it reads, and the keys of a
  // map are const.
  std::vector<std::pair<int, QORMLOKQILayerData>> layers(_Layers.begin(), _Layers.end());
  std::vector<std::pair<Pair, Intersections>> pairs(_IntersectingPairs.begin(), _IntersectingPairs.end());
  // Before version 2 a name stands where the ID is now. It is looked up in the local list, which
  // is why the layers have to be described before the pairs. If two layers share the name, the
  // first wins; a name that is not found gives -1.
  const auto describeID = [&](const char* label, int& id) {
    if (hasNumbers) return ioFields(label, id);
    QORUnicodeString name;
    ioFields(label, name);
    const auto layer =
        std::find_if(layers.begin(), layers.end(), [&](const auto& one) { return one.second._LayerName == name; });
    id = layer == layers.end() ? -1 : layer->first;
  };
  ioFields.Block([&] {
    // Has to come before the pairs, as describeID takes its way by this flag.
    hasNumbers = ioFields.Version("iVersion", 2) >= 2;
    ioFields.Each("NumberOfLayers", layers, [](QORRecordFields& ioLayer, auto& ioOne) {
      ioLayer("LayerID", ioOne.first);
      ioOne.second.Describe(ioLayer);
    });
    ioFields.Each("NumberOfIntersectingLayerPairs", pairs, [&](QORRecordFields& ioPair, auto& ioOne) {
      describeID("LayerPairID1", ioOne.first.first), describeID("LayerPairID2", ioOne.first.second);
      ioPair.Each("NumberOfIntersections", ioOne.second, [&](QORRecordFields& ioFace, QORMLOKQIIntersection& ioPlace) {
        describeID("Layer1ID", ioPlace._Layer1ID), describeID("Layer2ID", ioPlace._Layer2ID);
        DescribeType(ioFace, "IntersectionType", ioPlace._IntersectionType);
        // The tags are unsigned in memory but int in the record. They pass through these two
        // copies and are written back, so that a value just read reaches the fields.
        int tags[] = {int(ioPlace._Face1Tag), int(ioPlace._Face2Tag)};
        ioFace("Face1Tag", tags[0]), ioFace("Face2Tag", tags[1]);
        ioPlace._Face1Tag = unsigned(tags[0]), ioPlace._Face2Tag = unsigned(tags[1]);
      });
    });
  });
  // When writing, the work is done and the copies are dropped. When reading, the entries go in
  // through the two Add methods instead of being assigned to the maps.
  if (!ioFields.IsReading()) return;
  for (const auto& [id, layer] : layers) AddLayer(id, layer);
  for (const auto& [pair, intersections] : pairs)
    for (const QORMLOKQIIntersection& one : intersections) AddIntersection(pair.first, pair.second, one);
}
