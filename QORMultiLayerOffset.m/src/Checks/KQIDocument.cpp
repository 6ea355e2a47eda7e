/*
 * Counts the topology of a body, writes the metrics of a set of layers as one JSON tree and prints
 * the same metrics as comma separated tables. The JSON methods build nested objects from the
 * inside out through a small writer that remembers the first failure. Their keys and the numbering
 * of entries are what the comparison of two documents looks up, so both sides must change
 * together. The tables read the same data directly, except for cracks while debug tracing is on.
 */
#include "MultiLayer/KQIDocument.h"

#include <memory>
#include <numeric>
#include <string>

#include "Base/Json.h"
#include "Base/Trace.h"
#include "MultiLayer/DebugData.h"
#include "MultiLayer/ProjectPilot.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

// Fills the tag and the topological counts; LayerName and NbCracks are left for the caller. A null
// body changes nothing, but when there is no table of faces the tag has already been set.
bool QORKQITopologyCheckJsonData::Count(QORBody* iBody) {
  if (!iBody) return false;
  BodyTag = iBody->GetPersistentTag();
  // The table is owned here and freed on each way out.
  const std::unique_ptr<QORCellHashTable> faces(iBody->GetCellTable(2));
  if (!faces) return false;
  // Shells are counted as domains of dimension 2 with holder 3, loops as dimension 1 with holder
  // 2.
  auto domains = [&](int dimension, int holder) {
    QORListPtrQORDomain found;
    iBody->GetDomains(found, dimension, holder);
    return found.Size();
  };
  QORCellHashTable borders;
  QORGMTopoUtilities::GetBorders(*faces, borders);
  NbFaces = faces->Size(), NbShells = domains(2, 3), NbLoops = domains(1, 2), NbBorders = borders.Size();
  return true;
}

// The start value is an int64_t because accumulate keeps its sum in that type; a plain 0 would
// narrow each step to int.
int64_t QORKQIOffsetabilityCheckJsonData::CountFaces() const {
  return std::accumulate(Layers.begin(), Layers.end(), int64_t(0),
                         [](int64_t sum, const Layer& layer) { return sum + layer.faces; });
}

// ------------------------------------------------------------------ as JSON

namespace {

/// Adds members until one fails.
class Writer {
 public:
  // Keeps a reference, so the object has to outlive the writer. Calls can be chained, as each
  // returns the writer itself.
  explicit Writer(QORGMJsonObject& ioObject) : _object(ioObject) {}
  template <class Value>
  Writer& operator()(const std::string& iKey, const Value& iValue) {
    if (_status >= 0) _status = _object.Add(iKey.c_str(), iValue);
    return *this;
  }
  /// A section that fills itself.
  template <class Section>
  Writer& Fill(const char* iKey, const Section& iSection) {
    QORGMJsonObject section;
    // If the section fails, its status is kept and the call below adds nothing, so no half-filled
    // section gets into the object.
    if (_status >= 0) _status = iSection.FillJsonObject(section);
    return (*this)(iKey, section);
  }
  long GetStatus() const { return _status; }

 private:
  QORGMJsonObject& _object;
  long _status = S_OK;
};

// Turns a rank from 0 into a number from 1: rank 0 with "Layer #" gives "Layer #1", the first
// entry that ReadLayers asks for.
std::string Numbered(const char* iKey, size_t iRank) { return iKey + std::to_string(iRank + 1); }

}  // namespace

long QORKQIIntersectionCheckJsonData::FillJsonObject(QORGMJsonObject& ioSection) const {
  Writer write(ioSection);
  write("NbIntersection", NbIntersection);
  // The two lists run in parallel: SecondLayers must hold at least as many names as FirstLayers,
  // whose size alone bounds the loop.
  for (size_t i = 0; i < FirstLayers.size(); i++)
    write(Numbered("Intersection #", i), std::vector<QORUnicodeString>{FirstLayers[i], SecondLayers[i]});
  return write.GetStatus();
}

long QORKQIOffsetabilityCheckJsonData::FillJsonObject(QORGMJsonObject& ioSection) const {
  Writer write(ioSection);
  write("NbNonOffsetableLayer", int64_t(Layers.size()))("NbNonOffsetableFace", CountFaces());
  for (size_t i = 0; i < Layers.size(); i++) {
    QORGMJsonObject layer;
    Writer{layer}("LayerName", Layers[i].name)("NonOffsetableFaces", Layers[i].faces);
    write(Numbered("NonOffsetableLayer #", i), layer);
  }
  return write.GetStatus();
}

long QORKQICracksCheckJsonData::FillJsonObject(QORGMJsonObject& ioSection) const {
  return Writer(ioSection)("NbT1Cracks", NbT1Cracks)("NbT2Cracks", NbT2Cracks).GetStatus();
}

long QORKQILayerCheckJsonData::FillJsonObject(QORGMJsonObject& ioRoot) const {
  QORGMJsonObject topology;
  Writer writeLayer(topology);
  // The order of Layers becomes part of the document, since layers that share a name are later
  // told apart by their order.
  for (size_t i = 0; i < Layers.size(); i++) {
    const QORKQITopologyCheckJsonData& one = Layers[i];
    QORGMJsonObject layer;
    Writer{layer}("LayerName", one.LayerName)("BodyTag", one.BodyTag)("NbFaces", one.NbFaces)("NbShells", one.NbShells)(
        "NbLoops", one.NbLoops)("NbBorders", one.NbBorders)("NbCracks", one.NbCracks);
    writeLayer(Numbered("Layer #", i), layer);
  }
  Writer write(ioRoot);
  // NbLayers is written as int and the counts of a layer as int64_t, matching the ReadInt and
  // ReadInt64 calls that fetch them back.
  write("Description", "Key Quality Indicator For Test")("Version", 1)("NbLayers", int(Layers.size()));
  write("KQI_TopologyCheck", topology).Fill("KQI_IntersectionCheck", Intersections);
  return write.Fill("KQI_OffsetabilityCheck", Offsetability).Fill("KQI_CracksCheck", Cracks).GetStatus();
}

// oText is assigned only on success; after a failure it keeps its old content.
long QORKQILayerCheckJsonData::ToJsonString(QORUnicodeString& oText) const {
  QORGMJsonObject root;
  const long status = FillJsonObject(root);
  if (status >= 0) oText = root.PrettyStringify();
  return status;
}

// ------------------------------------------------------------------ as tables

namespace {

/// A name in a column of its own, whatever it holds.
std::string Cell(const QORUnicodeString& iName) {
  // A comma, quote or line break would split the row, so such a name is put in quotes and its own
  // quotes are doubled: A"B becomes "A""B". Other names are returned as they are.
  const std::string name = iName.CastToCharPtr();
  if (name.find_first_of(",\"\r\n") == std::string::npos) return name;
  std::string quoted = "\"";
  for (const char character : name) quoted.append(character == '"' ? 2 : 1, character);
  return quoted + "\"";
}

int64_t Sum(const QORKQILayerCheckJsonData& iDocument, int64_t QORKQITopologyCheckJsonData::*iCount) {
  int64_t sum = 0;
  for (const QORKQITopologyCheckJsonData& layer : iDocument.Layers) sum += layer.*iCount;
  return sum;
}

void DumpLayers(const QORKQILayerCheckJsonData& iDocument, int64_t QORKQITopologyCheckJsonData::*iCount,
                const char* iColumn, QORVUXOutput& ioOut) {
  ioOut << "Layer name," << iColumn << "\n";
  // Layers whose count is zero get no row, so the table may be shorter than the list of layers.
  for (const QORKQITopologyCheckJsonData& layer : iDocument.Layers)
    if (layer.*iCount) ioOut << Cell(layer.LayerName) << "," << layer.*iCount << "\n";
}

}  // namespace

// While a campaign is traced, cracks are those that the runs have told.

void QORMLODumpCracksForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut) {
  // With tracing on, the document is not consulted at all, and nothing is written if there is no
  // debug data.
  if (GetMLOProjectStatus(QORMLOProjectPilot::RQE_INTERACTIVEDEBUGTRACE)) {
    if (const auto* const told = QORMLOInteractiveDebugData::GetInstance()) told->WriteCracks(ioOut);
    return;
  }
  const int64_t cracks = Sum(iDocument, &QORKQITopologyCheckJsonData::NbCracks);
  ioOut << "Number of cracks : " << cracks << "\n";
  // The heading would have no rows under it without cracks, so the table is left out. The table of
  // faces further down has no such test and writes its heading in any case.
  if (cracks) DumpLayers(iDocument, &QORKQITopologyCheckJsonData::NbCracks, "Nb cracks", ioOut);
}

void QORMLODumpIntersectionsForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut) {
  const QORKQIIntersectionCheckJsonData& pairs = iDocument.Intersections;
  ioOut << "Number of intersections : " << pairs.FirstLayers.size() << "\n";
  if (pairs.FirstLayers.empty()) return;
  ioOut << "ID,First Layer name,Second Layer name\n";
  for (size_t i = 0; i < pairs.FirstLayers.size(); i++)
    ioOut << i + 1 << "," << Cell(pairs.FirstLayers[i]) << "," << Cell(pairs.SecondLayers[i]) << "\n";
}

void QORMLODumpTopologyForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut) {
  ioOut << "Number of faces : " << Sum(iDocument, &QORKQITopologyCheckJsonData::NbFaces) << "\n";
  DumpLayers(iDocument, &QORKQITopologyCheckJsonData::NbFaces, "Nb faces", ioOut);
}

void QORMLODumpAllMetricsForAssessment(const QORKQILayerCheckJsonData& iDocument, QORVUXOutput& ioOut) {
  // Here missing debug data falls back to the sum from the document, unlike the dump of cracks, so
  // the row keeps its three columns.
  const auto* const told = GetMLOProjectStatus(QORMLOProjectPilot::RQE_INTERACTIVEDEBUGTRACE)
                               ? QORMLOInteractiveDebugData::GetInstance()
                               : nullptr;
  // One row without a heading: intersections, cracks, faces. Two pairs, 5 cracks and 120 faces
  // give "2,5,120".
  ioOut << iDocument.Intersections.FirstLayers.size() << ","
        << (told ? told->GetTotalNumberOfCracks() : Sum(iDocument, &QORKQITopologyCheckJsonData::NbCracks)) << ","
        << Sum(iDocument, &QORKQITopologyCheckJsonData::NbFaces) << "\n";
}
