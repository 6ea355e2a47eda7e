/*
 * Compares two JSON texts of layer metrics and turns what differs into lines of a diagnosis. The
 * two entry points at the end differ by one flag, which swaps neutral wording for lines marked as
 * improvement or regression. CompareDocuments settles parsing, version and number of layers first,
 * since the later steps rely on them, and then runs three sections that do not stop one another.
 * Each failing step appends its own lines to one diagnosis, which is created when the first of
 * them needs it. A difference gives E_FAIL in both modes, even when it is an improvement.
 */
#include <map>
#include <string>

#include "Base/Json.h"
#include "Base/Trace.h"
#include "MultiLayer/KQIDocument.h"
#include "QORIPGMLayerRecords.h"
#include "QORMSOUtilities.h"

// Two documents, section by section. Each difference is a line of the diagnosis.

QORVUXImplementMetaClass(QORKQICheckOption, QORVUXVirtual);
QORVUXImplementMetaClass(QORMapKQIDiagnosis, QORVUXVirtual);

QORMapKQIDiagnosis::QORMapKQIDiagnosis() {
  const std::string rule(62, '=');
  // The title line is as wide as the rules around it: 17 blanks, 21 letters and 24 blanks make 62.
  _text =
      ("\n" + rule + "\n" + std::string(17, ' ') + "QORPGMMapKQIDiagnosis" + std::string(24, ' ') + "\n" + rule + "\n")
          .c_str();
}

// The incoming option says what to leave out while the members say what to check, so each answer
// is negated.
QORKQICheckOption::QORKQICheckOption(const QORIPGMKQICheckOption& iOption)
    : _topology(!iOption.NoTopologyCheck()),
      _cracks(!iOption.NoCrackCheck()),
      _intersections(!iOption.NoIntersectionCheck()),
      _offsetability(!iOption.NoOffsetabilityCheck()) {}

QORKQICheckOption* QORCreateKQICheckOption() { return new QORKQICheckOption; }

// Words are separated by '|' and may be in either case; each can only switch a check off.
// "NoCrack|notopology" clears _cracks and _topology and leaves the other two as they were. An
// unknown or empty word between bars gives E_FAIL, but the words before it have already taken
// effect. An empty text is S_OK, and words after the twentieth are not looked at.
long QORKQICheckOption::Parser(const QORUnicodeString& iWords) {
  const std::pair<const char*, bool*> words[] = {{"nocrack", &_cracks},
                                                 {"nooffsetability", &_offsetability},
                                                 {"nointersection", &_intersections},
                                                 {"notopology", &_topology}};
  std::string rest = iWords.CastToCharPtr();
  for (int i = 0; i < 20 && !rest.empty(); i++) {
    const size_t end = rest.find('|');
    QORUnicodeString word = rest.substr(0, end).c_str();
    // The last word has no bar after it. Without this case end + 1 would wrap round to 0 and the
    // same word would be read again until the limit of the loop.
    rest = end == std::string::npos ? "" : rest.substr(end + 1);
    word.ToLower();
    bool isKnown = false;
    for (const auto& [name, check] : words)
      if (word == name) *check = false, isKnown = true;
    if (!isKnown) return E_FAIL;
  }
  return S_OK;
}

namespace {

using Layer = QORKQITopologyCheckJsonData;

// The pointer must be null or valid on entry. It is taken by reference so that the object made for
// the first failure is the one that later failures add to.
void QORAddKQIDiagnosis(const QORVUXOutput& iLines, QORMapKQIDiagnosis*& ioDiagnosis) {
  if (!ioDiagnosis) ioDiagnosis = new QORMapKQIDiagnosis;
  ioDiagnosis->AddDiagnosisString(iLines.Get());
}

// ------------------------------------------------------------------ one layer

struct Count {
  // The blanks belong to the text of the line: they stand between its opening and "LayerName" and
  // differ from count to count. The pointer to member lets one comparison serve whichever count it
  // is given.
  const char *key, *blanks;
  int64_t Layer::*value;
};
constexpr Count kCounts[] = {{"NbFaces", "  ", &Layer::NbFaces},
                             {"NbShells", "  ", &Layer::NbShells},
                             {"NbLoops", "  ", &Layer::NbLoops},
                             {"NbBorders", "   ", &Layer::NbBorders}};
// Kept out of the table because cracks have an option of their own and are compared even when the
// topology check is off.
constexpr Count kCracks = {"NbCracks", " ", &Layer::NbCracks};

// What differs, as a line that begins like this.
void TellCount(const Count& iCount, const QORUnicodeString& iBegin, const Layer& iRef, const Layer& iRes,
               QORVUXOutput& ioLines) {
  ioLines << iBegin << iCount.blanks << "LayerName : " << iRef.LayerName << " , " << iCount.key
          << "_reference = " << iRef.*iCount.value << ", " << iCount.key << "_result = " << iRes.*iCount.value << "\n";
}

// Compares one layer without judging the direction. With 12 faces in the reference and 10 in the
// result, the line says that NbFaces is different and ends in "NbFaces_reference = 12,
// NbFaces_result = 10". The comparison goes on after a difference, so one layer can give several
// lines.
long QORMapKQILayerTopology(const Layer& iRef, const Layer& iRes, const QORUnicodeString& iPrefix,
                            const QORKQICheckOption& iOption, QORVUXOutput& ioLines) {
  long status = S_OK;
  auto compare = [&](const Count& count) {
    if (iRef.*count.value == iRes.*count.value) return;
    TellCount(count, iPrefix + " " + count.key + " is different.", iRef, iRes, ioLines);
    status = E_FAIL;
  };
  if (!iOption.NoTopologyCheck())
    for (const Count& count : kCounts) compare(count);
  if (!iOption.NoCrackCheck()) compare(kCracks);
  return status;
}

// More faces are better, more cracks worse; more or fewer shells, loops and borders are neither.
long QORMapKQILayerTopologyForRegression(const Layer& iRef, const Layer& iRes, const QORUnicodeString& iPrefix,
                                         const QORKQICheckOption& iOption, QORVUXOutput& ioLines) {
  long status = S_OK;
  // The caller passes both wordings because the same direction is good for one count and bad for
  // another.
  auto compare = [&](const Count& count, const char* more, const char* fewer) {
    const int64_t ref = iRef.*count.value, res = iRes.*count.value;
    if (ref != res) TellCount(count, iPrefix + (ref < res ? more : fewer), iRef, iRes, ioLines), status = E_FAIL;
  };
  if (!iOption.NoTopologyCheck()) {
    // Relies on the faces being the first entry of kCounts; a new entry must go behind it.
    compare(kCounts[0], "##Impr NbFaces has increased.", "##REG NbFaces has decreased.");
    // A differing number of shells, loops or borders still fails the layer, but without a line.
    // The faces come by again here, which changes nothing since compare has set the status for
    // them.
    for (const Count& count : kCounts)
      if (iRef.*count.value != iRes.*count.value) status = E_FAIL;
  }
  if (!iOption.NoCrackCheck()) compare(kCracks, "##REG NbCracks has increased.", "##IMPR NbCracks has decreased.");
  return status;
}

// ------------------------------------------------------------------ all layers

// By their names, those of one name in their order. The number of layers comes from the text: the first entry that is
// missing ends the loop.
using Layers = std::map<std::pair<QORUnicodeString, int>, Layer>;
// The second half of the key is the rank among layers of the same name: two layers "A" are stored
// as ("A", 0) and ("A", 1). Entries are numbered from 1, as the writer of the document numbers
// them.
Layers ReadLayers(const QORGMJsonParser& iSection, int iCount) {
  Layers layers;
  for (int i = 1; i <= iCount; i++) {
    QORGMJsonParser entry;
    Layer one;
    if (iSection.ReadObject(("Layer #" + std::to_string(i)).c_str(), entry) < 0) break;
    // The chain stops at the first value that cannot be read. Such an entry is left out while the
    // loop goes on to the next, so the map can end up with fewer than iCount layers.
    const bool isWhole =
        entry.ReadString("LayerName", one.LayerName) >= 0 && entry.ReadInt64("BodyTag", one.BodyTag) >= 0 &&
        entry.ReadInt64("NbFaces", one.NbFaces) >= 0 && entry.ReadInt64("NbShells", one.NbShells) >= 0 &&
        entry.ReadInt64("NbLoops", one.NbLoops) >= 0 && entry.ReadInt64("NbBorders", one.NbBorders) >= 0 &&
        entry.ReadInt64("NbCracks", one.NbCracks) >= 0;
    // try_emplace inserts nothing when the key is taken, so the rank rises until it is free. The
    // second "A" of one document is thereby compared with the second "A" of the other.
    int before = 0;
    while (isWhole && !layers.try_emplace({one.LayerName, before}, one).second) before++;
  }
  return layers;
}

using Parser = const QORGMJsonParser&;

// The function that compares one layer is passed in, and both candidates must keep the same
// signature. iCount is used for both documents, so the caller has to make sure first that their
// numbers of layers agree.
long CompareLayers(Parser iReference, Parser iResult, int iCount, QORMapKQIDiagnosis*& ioDiagnosis,
                   const QORKQICheckOption& iOption, decltype(QORMapKQILayerTopology)* iCompare,
                   const char* iUnreadable) {
  constexpr const char* kPrefix = "MapKQI_TopologyCheck KO : ";
  const auto ref = ReadLayers(iReference, iCount), res = ReadLayers(iResult, iCount);
  QORVUXOutput lines("", 3);
  long status = S_OK;
  if (int(ref.size()) != iCount && int(res.size()) != iCount) {
    lines << iUnreadable;
    status = E_FAIL;
  } else {
    for (const auto& [name, layer] : ref) {
      // Layers are matched by name and rank, so layers of different names may stand in another
      // order in the result.
      const auto found = res.find(name);
      if (found == res.end())
        lines << kPrefix << "Reference layer ( " << layer.LayerName << " ) not found in result \n", status = E_FAIL;
      else if (iCompare(layer, found->second, kPrefix, iOption, lines) != S_OK)
        status = E_FAIL;
    }
  }
  if (status != S_OK) QORAddKQIDiagnosis(lines, ioDiagnosis);
  return status;
}

long QORMapKQITopologyCheck(Parser iReference, Parser iResult, int iCount, QORMapKQIDiagnosis*& ioDiagnosis,
                            const QORKQICheckOption& iOption) {
  return CompareLayers(iReference, iResult, iCount, ioDiagnosis, iOption, QORMapKQILayerTopology,
                       "MapKQI_TopologyCheck KO : JsonParser.ReadObject(Layer) failed. \n");
}
// What cannot be read at all has no trend.
long QORMapKQITopologyCheckForRegression(Parser iReference, Parser iResult, int iCount,
                                         QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption& iOption) {
  return CompareLayers(iReference, iResult, iCount, ioDiagnosis, iOption, QORMapKQILayerTopologyForRegression, "");
}

// ------------------------------------------------------------------ the other sections

long CompareIntersections(Parser iReference, Parser iResult, QORMapKQIDiagnosis*& ioDiagnosis,
                          const QORKQICheckOption& iOption, bool iTellsTrend) {
  if (iOption.NoIntersectionCheck()) return S_OK;
  int64_t ref = 0, res = 0;
  QORVUXOutput lines("", 3);
  // Both numbers are needed. If the reference cannot be read, the result is not tried and the
  // whole check fails.
  const bool isRead = iReference.ReadInt64("NbIntersection", ref) >= 0 && iResult.ReadInt64("NbIntersection", res) >= 0;
  if (isRead && ref == res) return S_OK;
  if (isRead)
    lines << (!iTellsTrend ? "MapKQI_IntersectionCheck KO : NbIntersection is different."
              : ref < res  ? "##REG NbIntersection has inscreased."
                           : "##IMPR NbIntersection has decreased.")
          << " NbIntersection_ref = " << ref << " , NbIntersection_res = " << res << "\n";
  else if (!iTellsTrend)
    lines << "MapKQI_IntersectionCheck KO : JsonParser.ReadInt64(NbIntersection) failed. \n";
  // Reached for a difference and for an unreadable number. In the second case a comparison with
  // trend adds an empty text, yet the diagnosis object still comes into being.
  QORAddKQIDiagnosis(lines, ioDiagnosis);
  return E_FAIL;
}

// Serves both modes with the same wording, as it tells no trend. Both keys are compared even if
// the first one fails.
long QORMapKQIOffsetabilityCheck(Parser iReference, Parser iResult, QORMapKQIDiagnosis*& ioDiagnosis,
                                 const QORKQICheckOption& iOption) {
  if (iOption.NoOffsetabilityCheck()) return S_OK;
  constexpr const char* kPrefix = "MapKQI_OffsetabilityCheck KO : ";
  QORVUXOutput lines("", 3);
  long status = S_OK;
  auto compare = [&](const char* key, const char* result) {
    int64_t ref = 0, res = 0;
    if (iReference.ReadInt64(key, ref) < 0 || iResult.ReadInt64(key, res) < 0)
      lines << kPrefix << "JsonParser.ReadInt64(" << key << ") failed. \n", status = E_FAIL;
    else if (ref != res)
      lines << kPrefix << key << " is different. " << key << "_ref = " << ref << " , " << key << result << res << "\n",
          status = E_FAIL;
  };
  // The label of the result is passed along because the two lines do not share it: 3 faces against
  // 5 end in "_ref = 3" and "_toMap = 5".
  compare("NbNonOffsetableLayer", "_res = ");
  compare("NbNonOffsetableFace", "_toMap = ");
  if (status != S_OK) QORAddKQIDiagnosis(lines, ioDiagnosis);
  return status;
}

// ------------------------------------------------------------------ the whole

long CompareDocuments(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                      QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption& iOption, bool iTellsTrend,
                      QORVUXOutput& ioLines) {
  QORGMJsonParser ref, res;
  // With a trend wanted, a document that cannot be read fails without a line; otherwise the reason
  // is written first.
  auto fail = [&](const char* line) { return iTellsTrend ? E_FAIL : (ioLines << line << "\n", E_FAIL); };
  if (ref.Parse(iReference) < 0 || res.Parse(iResult) < 0)
    return fail("MapKQI_LayerCheck KO : Create Json parser failed. ");
  // In both arrays index 0 is the reference and 1 the result.
  int version[2], layers[2];
  if (ref.ReadInt("Version", version[0]) < 0 || res.ReadInt("Version", version[1]) < 0)
    return fail("MapKQI_LayerCheck KO : JsonParser.ReadInt(Version) failed. ");
  // Does not touch the status. Compare passes these lines on only after a failure, so a different
  // version by itself leaves nothing in the diagnosis.
  if (version[0] != version[1])
    ioLines << "MapKQI_LayerCheck Warining : different JSON version. Version_ref = " << version[0]
            << " , Version_res = " << version[1] << "\n";
  if (ref.ReadInt("NbLayers", layers[0]) < 0 || res.ReadInt("NbLayers", layers[1]) < 0)
    return fail("MapKQI_LayerCheck KO : JsonParser.ReadInt(NbLayers) failed.");
  // Ends the comparison here, because from now on layers[0] stands for the number of layers in
  // both documents.
  if (layers[0] != layers[1]) {
    ioLines << (!iTellsTrend            ? "MapKQI_LayerCheck KO : NbLayers is different."
                : layers[0] < layers[1] ? "##IMPR NbLayers has increased."
                                        : "##REG NbLayers has decreased.")
            << " NbLayers_ref = " << layers[0] << " , NbLayers_res = " << layers[1] << "\n";
    return E_FAIL;
  }
  long status = S_OK;
  // A section must be present in both documents even if its check is switched off, since it is
  // read before the method looks at the options. A section that cannot be read fails without a
  // line, and the sections after it still run.
  auto compare = [&](const char* section, auto&& method) {
    QORGMJsonParser one, other;
    if (ref.ReadObject(section, one) < 0 || res.ReadObject(section, other) < 0 || method(one, other) != S_OK)
      status = E_FAIL;
  };
  compare("KQI_TopologyCheck", [&](Parser one, Parser other) {
    return (iTellsTrend ? QORMapKQITopologyCheckForRegression : QORMapKQITopologyCheck)(one, other, layers[0],
                                                                                        ioDiagnosis, iOption);
  });
  compare("KQI_IntersectionCheck", [&](Parser one, Parser other) {
    return CompareIntersections(one, other, ioDiagnosis, iOption, iTellsTrend);
  });
  compare("KQI_OffsetabilityCheck",
          [&](Parser one, Parser other) { return QORMapKQIOffsetabilityCheck(one, other, ioDiagnosis, iOption); });
  return status;
}

// Without an option the default one is used. The lines gathered here are added after those of the
// sections, because the sections write to the diagnosis while CompareDocuments is still running.
long Compare(const QORUnicodeString& iReference, const QORUnicodeString& iResult, QORMapKQIDiagnosis*& ioDiagnosis,
             const QORKQICheckOption* iOption, bool iTellsTrend) {
  QORVUXOutput lines("", 3);
  const long status =
      CompareDocuments(iReference, iResult, ioDiagnosis, iOption ? *iOption : QORKQICheckOption(), iTellsTrend, lines);
  if (status != S_OK) QORAddKQIDiagnosis(lines, ioDiagnosis);
  return status;
}

}  // namespace

// On S_OK ioDiagnosis is left exactly as it came, so null stays null. On failure it points to an
// object with at least one addition.
long QORMapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                             QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption) {
  return Compare(iReference, iResult, ioDiagnosis, iOption, false);
}
long QORMapKQIWithJsonStringForRegression(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                                          QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption) {
  return Compare(iReference, iResult, ioDiagnosis, iOption, true);
}
