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
  _text =
      ("\n" + rule + "\n" + std::string(17, ' ') + "QORPGMMapKQIDiagnosis" + std::string(24, ' ') + "\n" + rule + "\n")
          .c_str();
}

QORKQICheckOption::QORKQICheckOption(const QORIPGMKQICheckOption& iOption)
    : _topology(!iOption.NoTopologyCheck()),
      _cracks(!iOption.NoCrackCheck()),
      _intersections(!iOption.NoIntersectionCheck()),
      _offsetability(!iOption.NoOffsetabilityCheck()) {}

QORKQICheckOption* QORCreateKQICheckOption() { return new QORKQICheckOption; }

long QORKQICheckOption::Parser(const QORUnicodeString& iWords) {
  const std::pair<const char*, bool*> words[] = {{"nocrack", &_cracks},
                                                 {"nooffsetability", &_offsetability},
                                                 {"nointersection", &_intersections},
                                                 {"notopology", &_topology}};
  std::string rest = iWords.CastToCharPtr();
  for (int i = 0; i < 20 && !rest.empty(); i++) {
    const size_t end = rest.find('|');
    QORUnicodeString word = rest.substr(0, end).c_str();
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

class Comparison {
 public:
  Comparison(QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption, bool iTellsTrend)
      : _diagnosis(ioDiagnosis), _tellsTrend(iTellsTrend) {
    if (iOption) _option = *iOption;
  }

  long Run(const QORUnicodeString& iReference, const QORUnicodeString& iResult) {
    QORVUXOutput lines("", 3);
    const long status = CompareDocuments(iReference, iResult, lines);
    if (status != S_OK) Add(lines);
    return status;
  }

 private:
  void Add(const QORVUXOutput& iLines) {
    if (!_diagnosis) _diagnosis = new QORMapKQIDiagnosis;
    _diagnosis->AddDiagnosisString(iLines.Get());
  }

  long CompareDocuments(const QORUnicodeString& iReference, const QORUnicodeString& iResult, QORVUXOutput& ioLines) {
    QORGMJsonParser ref, res;
    // What cannot be read at all has no trend.
    auto fail = [&](const char* line) { return _tellsTrend ? E_FAIL : (ioLines << line << "\n", E_FAIL); };
    if (ref.Parse(iReference) < 0 || res.Parse(iResult) < 0)
      return fail("MapKQI_LayerCheck KO : Create Json parser failed. ");
    int version[2], layers[2];
    if (ref.ReadInt("Version", version[0]) < 0 || res.ReadInt("Version", version[1]) < 0)
      return fail("MapKQI_LayerCheck KO : JsonParser.ReadInt(Version) failed. ");
    if (version[0] != version[1])
      ioLines << "MapKQI_LayerCheck Warining : different JSON version. Version_ref = " << version[0]
              << " , Version_res = " << version[1] << "\n";
    if (ref.ReadInt("NbLayers", layers[0]) < 0 || res.ReadInt("NbLayers", layers[1]) < 0)
      return fail("MapKQI_LayerCheck KO : JsonParser.ReadInt(NbLayers) failed.");
    if (layers[0] != layers[1]) {
      ioLines << (!_tellsTrend            ? "MapKQI_LayerCheck KO : NbLayers is different."
                  : layers[0] < layers[1] ? "##IMPR NbLayers has increased."
                                          : "##REG NbLayers has decreased.")
              << " NbLayers_ref = " << layers[0] << " , NbLayers_res = " << layers[1] << "\n";
      return E_FAIL;
    }
    bool isSame = true;
    auto compare = [&](const char* section, auto&& method) {
      QORGMJsonParser one, other;
      isSame &= ref.ReadObject(section, one) >= 0 && res.ReadObject(section, other) >= 0 && method(one, other);
    };
    using Parser = const QORGMJsonParser&;
    compare("KQI_TopologyCheck", [&](Parser one, Parser other) { return CompareLayers(one, other, layers[0]); });
    compare("KQI_IntersectionCheck", [&](Parser one, Parser other) { return CompareIntersections(one, other); });
    compare("KQI_OffsetabilityCheck", [&](Parser one, Parser other) { return CompareOffsetability(one, other); });
    return isSame ? S_OK : E_FAIL;
  }

  // The number of layers comes from the text: the first entry that is missing ends the loop.
  static std::map<QORUnicodeString, Layer> ReadLayers(const QORGMJsonParser& iSection, int iCount) {
    std::map<QORUnicodeString, Layer> layers;
    for (int i = 1; i <= iCount; i++) {
      QORGMJsonParser entry;
      Layer one;
      if (iSection.ReadObject(("Layer #" + std::to_string(i)).c_str(), entry) < 0) break;
      const bool isWhole =
          entry.ReadString("LayerName", one.LayerName) >= 0 && entry.ReadInt64("BodyTag", one.BodyTag) >= 0 &&
          entry.ReadInt64("NbFaces", one.NbFaces) >= 0 && entry.ReadInt64("NbShells", one.NbShells) >= 0 &&
          entry.ReadInt64("NbLoops", one.NbLoops) >= 0 && entry.ReadInt64("NbBorders", one.NbBorders) >= 0 &&
          entry.ReadInt64("NbCracks", one.NbCracks) >= 0;
      if (isWhole) layers[one.LayerName] = one;
    }
    return layers;
  }

  bool CompareLayers(const QORGMJsonParser& iReference, const QORGMJsonParser& iResult, int iCount) {
    const auto ref = ReadLayers(iReference, iCount), res = ReadLayers(iResult, iCount);
    QORVUXOutput lines("", 3);
    bool isSame = int(ref.size()) == iCount || int(res.size()) == iCount;
    if (!isSame && !_tellsTrend) lines << "MapKQI_TopologyCheck KO : JsonParser.ReadObject(Layer) failed. \n";
    if (isSame)
      for (const auto& [name, layer] : ref) {
        const auto found = res.find(name);
        if (found == res.end())
          lines << kTopology << "Reference layer ( " << name << " ) not found in result \n", isSame = false;
        else
          isSame &= CompareLayer(layer, found->second, lines);
      }
    if (!isSame) Add(lines);
    return isSame;
  }

  bool CompareLayer(const Layer& iRef, const Layer& iRes, QORVUXOutput& ioLines) const {
    struct Count {
      const char *key, *blanks;
      int64_t Layer::*value;
    };
    static constexpr Count kCounts[] = {{"NbFaces", "  ", &Layer::NbFaces},
                                        {"NbShells", "  ", &Layer::NbShells},
                                        {"NbLoops", "  ", &Layer::NbLoops},
                                        {"NbBorders", "   ", &Layer::NbBorders}};
    static constexpr Count kCracks = {"NbCracks", " ", &Layer::NbCracks};
    bool isSame = true;
    auto compare = [&](const Count& count, const char* more, const char* fewer) {
      const int64_t ref = iRef.*count.value, res = iRes.*count.value;
      if (ref == res) return;
      isSame = false;
      if (_tellsTrend && !more) return;  // more or fewer of these is neither better nor worse
      ioLines << kTopology << (_tellsTrend ? (ref < res ? more : fewer) : "") << (_tellsTrend ? "" : " ") << count.key
              << (!_tellsTrend ? " is different."
                  : ref < res  ? " has increased."
                               : " has decreased.")
              << count.blanks << "LayerName : " << iRef.LayerName << " , " << count.key << "_reference = " << ref
              << ", " << count.key << "_result = " << res << "\n";
    };
    if (!_option.NoTopologyCheck())
      for (const Count& count : kCounts)
        compare(count, &count == kCounts ? "##Impr " : nullptr, &count == kCounts ? "##REG " : nullptr);
    if (!_option.NoCrackCheck()) compare(kCracks, "##REG ", "##IMPR ");
    return isSame;
  }

  bool CompareIntersections(const QORGMJsonParser& iReference, const QORGMJsonParser& iResult) {
    if (_option.NoIntersectionCheck()) return true;
    int64_t ref = 0, res = 0;
    QORVUXOutput lines("", 3);
    const bool isRead =
        iReference.ReadInt64("NbIntersection", ref) >= 0 && iResult.ReadInt64("NbIntersection", res) >= 0;
    if (isRead && ref == res) return true;
    if (isRead)
      lines << (!_tellsTrend ? "MapKQI_IntersectionCheck KO : NbIntersection is different."
                : ref < res  ? "##REG NbIntersection has inscreased."
                             : "##IMPR NbIntersection has decreased.")
            << " NbIntersection_ref = " << ref << " , NbIntersection_res = " << res << "\n";
    else if (!_tellsTrend)
      lines << "MapKQI_IntersectionCheck KO : JsonParser.ReadInt64(NbIntersection) failed. \n";
    Add(lines);
    return false;
  }

  bool CompareOffsetability(const QORGMJsonParser& iReference, const QORGMJsonParser& iResult) {
    if (_option.NoOffsetabilityCheck()) return true;
    constexpr const char* kPrefix = "MapKQI_OffsetabilityCheck KO : ";
    QORVUXOutput lines("", 3);
    bool isSame = true;
    auto compare = [&](const char* key, const char* result) {
      int64_t ref = 0, res = 0;
      if (iReference.ReadInt64(key, ref) < 0 || iResult.ReadInt64(key, res) < 0)
        lines << kPrefix << "JsonParser.ReadInt64(" << key << ") failed. \n", isSame = false;
      else if (ref != res)
        lines << kPrefix << key << " is different. " << key << "_ref = " << ref << " , " << key << result << res
              << "\n",
            isSame = false;
    };
    compare("NbNonOffsetableLayer", "_res = ");
    compare("NbNonOffsetableFace", "_toMap = ");
    if (!isSame) Add(lines);
    return isSame;
  }

  static constexpr const char* kTopology = "MapKQI_TopologyCheck KO : ";
  QORMapKQIDiagnosis*& _diagnosis;
  QORKQICheckOption _option;
  bool _tellsTrend;
};

}  // namespace

long QORMapKQIWithJsonString(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                             QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption) {
  return Comparison(ioDiagnosis, iOption, false).Run(iReference, iResult);
}
long QORMapKQIWithJsonStringForRegression(const QORUnicodeString& iReference, const QORUnicodeString& iResult,
                                          QORMapKQIDiagnosis*& ioDiagnosis, const QORKQICheckOption* iOption) {
  return Comparison(ioDiagnosis, iOption, true).Run(iReference, iResult);
}
