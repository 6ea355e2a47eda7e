#include <algorithm>
#include <cmath>
#include <ctime>
#include <filesystem>
#include <functional>
#include <mutex>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Maths/Tolerance.h"
#include "MultiLayer/DebugData.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORTopTransitionZoneOpe.h"

using Store = QORMLOInteractiveDebugData;
using Layer = QORMLOInteractiveDebugLayerDatum;
using Area = QORMLODebugAreaData;
using Pilot = QORMLOProjectPilot;

namespace {

std::unique_ptr<Store> only;
std::mutex guard;  // of the store and its files: runs on several threads tell what they found

/// Sum over the layers of what iOf answers.
template <class Of>
double SumOf(const Store& iStore, Of iOf) {
  double sum = 0;
  for (auto& layer : iStore.layers) sum += double(iOf(*layer));
  return sum;
}

}  // namespace

// ------------------------------------------------------------------ the store

Store* Store::GetInstance() { return only.get(); }
Store& Store::GetOrCreateInstance() {
  if (!only) only = std::make_unique<Store>();
  return *only;
}

Layer& Store::FindOrCreateLayerDatum(const QORUnicodeString& iName, double iThickness) {
  for (auto& layer : layers)
    if (layer->layerName == iName) return *layer;
  layers.push_back(std::make_unique<Layer>());
  layers.back()->layerName = iName, layers.back()->layerThickness = iThickness;
  return *layers.back();
}

int Store::GetTotalNumberOfCracks() const {
  return int(SumOf(*this, [](const Layer& layer) { return layer.cracks; }));
}

void Store::WriteCracks(QORVUXOutput& ioOut) const {
  ioOut << "Number of cracks : " << GetTotalNumberOfCracks() << "\n";
  if (!GetTotalNumberOfCracks()) return;
  ioOut << "Layer name,Nb cracks\n";
  for (auto& layer : layers)
    if (layer->cracks) ioOut << layer->layerName << "," << layer->cracks << "\n";
}

void QORMLODebugAddCrackData(const QORUnicodeString& iLayer, double iThickness, int iCracks) {
  const std::scoped_lock lock(guard);
  Store::GetOrCreateInstance().FindOrCreateLayerDatum(iLayer, iThickness).cracks = iCracks;
}
void QORMLODebugAddIntersectionData(long long iNumber) {
  const std::scoped_lock lock(guard);
  Store::GetOrCreateInstance().intersections = iNumber;
}
void QORMLODebugAddIntersectionTypeData(const QORUnicodeString& iFirst, const QORUnicodeString& iSecond, unsigned iOne,
                                        unsigned iTwo, int iThree) {
  const std::scoped_lock lock(guard);
  Store::GetOrCreateInstance().intersectionTypes.push_back({iFirst, iSecond, iOne, iTwo, iThree});
}
void QORMLODebugAddOffsetabilityData(const QORUnicodeString& iLayer, double iThickness, long long iNumber) {
  const std::scoped_lock lock(guard);
  Store::GetOrCreateInstance().FindOrCreateLayerDatum(iLayer, iThickness).notOffsetable = iNumber;
}
void QORMLODebugAddPolyMorphData(const QORUnicodeString& iLayer, double iThickness, int iCracks,
                                 const std::vector<Area>& iAreas) {
  const std::scoped_lock lock(guard);
  Layer& layer = Store::GetOrCreateInstance().FindOrCreateLayerDatum(iLayer, iThickness);
  layer.areas.insert(layer.areas.end(), iAreas.begin(), iAreas.end());
  layer.cracks = iCracks;
}
void QORMLODebugAddPolyMorphRunStatus(const QORUnicodeString& iLayer, double iThickness,
                                      Layer::QORMLOInteractiveDebugRunStatus iStatus) {
  const std::scoped_lock lock(guard);
  Store::GetOrCreateInstance().FindOrCreateLayerDatum(iLayer, iThickness).runStatus = iStatus;
}

void QORMLODebugAddTrZData(const QORUnicodeString& iLayer, double iThickness,
                           const QORTopTransitionZoneOpe* iOperator) {
  if (!iOperator) return;
  const std::scoped_lock lock(guard);
  Layer& layer = Store::GetOrCreateInstance().FindOrCreateLayerDatum(iLayer, iThickness);
  QORListPtrQORMultiLayerTransitionZone zones;
  iOperator->GetTransitionZones(zones);
  for (const QORMultiLayerTransitionZone* zone : zones)
    if (zone->GetType() != QORMLHorizontalZone)
      layer.zones[zone->GetNumber()] = {zone->GetNbLimitPoints(), zone->GetNbInsideVertices(),
                                        zone->GetNbAdditionalPoints(), zone->GetSize()};
}

void QORMLODebugDelete() {
  const std::scoped_lock lock(guard);
  only.reset();
}

bool QORMLODebugPolyMorphIsAllFastRun(QORUnicodeString& ioMessage) {
  const std::scoped_lock lock(guard);
  bool areAllFast = true;
  if (only)
    for (auto& layer : only->layers)
      if (layer->runStatus != Layer::Fast)
        ioMessage += QORUnicodeString("No Fast Run on Polymorphing of ") + layer->layerName + "/", areAllFast = false;
  return areAllFast;
}

void QORMLODebugResetAllPolyMorphRunStatus() {
  const std::scoped_lock lock(guard);
  for (auto& layer : Store::GetOrCreateInstance().layers) layer->runStatus = Layer::None;
}

// ------------------------------------------------------------------ files

namespace {

std::string TestName() {
  const char* const name = QORVUXIsUnderQWT::GetQWTName();
  return name ? name : "";
}

/// Folder, test and what the file holds.
std::string PathOf(const QORUnicodeString& iFolder, const char* iFile) {
  const char* const preset = QORGetEnv("VRK_QWT_OUT");
  std::string path = iFolder.IsEmpty() ? (preset ? preset : ".") : iFolder.CastToCharPtr();
  path += "/";
  if (!TestName().empty()) path += TestName() + "_";
  return path + iFile;
}

/// A file of the store; null when there is nothing to write.
std::unique_ptr<QORVUXOutput> Open(const QORUnicodeString& iFolder, const char* iFile, bool iNeedsLayers = false) {
  if (!only || (iNeedsLayers && only->layers.empty())) return nullptr;
  return std::make_unique<QORVUXOutput>(PathOf(iFolder, iFile).c_str(), 2);
}

}  // namespace

void QORMLODebugDumpIntersectionsStudyInACSVFile(QORGeoFactory*) {
  const std::scoped_lock lock(guard);
  const auto file = Open("", "CheckLayers_InteractiveDebugData_Intersections.csv");
  if (!file) return;
  for (const Store::Intersection& one : only->intersectionTypes)
    *file << TestName() << "," << one.first << "," << one.second << "," << one.one << "," << one.two << "," << one.three
          << "\n";
}

void QORMLODebugDumpKPIsInACSVFile(QORGeoFactory*) {
  const std::scoped_lock lock(guard);
  const auto file = Open("", "RQE_InteractiveDebugData_KPIs.csv");
  if (!file) return;
  const auto bumps = [](const Layer& layer) { return layer.Sum([](const Area& area) { return area.hasBumps; }); };
  *file << TestName() << "," << int(only->intersections) << "," << only->GetTotalNumberOfCracks() << ","
        << int(SumOf(*only, bumps)) << "," << int(SumOf(*only, [](const Layer& layer) { return layer.notOffsetable; }));
}

void QORMLODebugDumpOffsetStudyInACSVFile(QORGeoFactory*) {
  const std::scoped_lock lock(guard);
  const auto file = Open("", "RQE_InteractiveDebugData_OffsetStudy.csv");
  if (!file) return;
  *file << TestName() << "\nNb faces,No Change,Offset,Var Offset,Quasi Offset,No Offset\n";
  for (int kind = 0; kind <= 5; kind++) {  // 0: all
    int areas = 0, bumps = 0;
    for (auto& layer : only->layers)
      for (const Area& area : layer->areas)
        if (!kind || area.offsetKind == kind) areas++, bumps += area.hasBumps;
    *file << (kind ? "," : "") << areas << " (" << bumps << " Bumps)";
  }
}

namespace {

constexpr double kUntold = -1;  // a thickness that nobody knew

double MeanThickness() {
  double sum = 0;
  int count = 0;
  for (auto& layer : only->layers)
    if (std::abs(layer->layerThickness - kUntold) > QORResolution) sum += layer->layerThickness, count++;
  return count ? sum / count : 0;
}

struct Zones {
  int all = 0, withLimits = 0, limits = 0;
  double sizes = 0;
  Zones() {
    for (auto& layer : only->layers)
      for (auto& [number, zone] : layer->zones)
        all++, withLimits += zone.limitPoints > 0, limits += zone.limitPoints, sizes += zone.size;
  }
};

}  // namespace

void QORMLODebugDumpSummaryInACSVFile(QORGeoFactory*, const QORUnicodeString& iFolder) {
  const std::scoped_lock lock(guard);
  const auto file = Open(iFolder, "RQE_InteractiveDebugData_Summary.csv", true);
  if (!file) return;
  const Zones zones;
  *file << "QWT name,Average thickness,Nb layers,Cracks,Intersections,Non offsetable faces,TrZone success\n"
        << TestName() << "," << MeanThickness() << "," << int(only->layers.size()) << ","
        << only->GetTotalNumberOfCracks() << "," << int(only->intersections) << ","
        << int(SumOf(*only, [](const Layer& layer) { return layer.notOffsetable; })) << ",";
  zones.all ? *file << 100. * zones.withLimits / zones.all << "%" : *file << "No TrZone";
  *file << "\n";
}

void QORMLODebugDumpSummaryInAFile(QORGeoFactory*, const QORUnicodeString& iFolder) {
  const std::scoped_lock lock(guard);
  const auto file = Open(iFolder, "RQE_InteractiveDebugData_Summary.txt", true);
  if (!file) return;
  double least = QORMathInfinite, most = 0;
  for (auto& layer : only->layers)
    if (std::abs(layer->layerThickness - kUntold) > QORResolution)
      least = std::min(least, layer->layerThickness), most = std::max(most, layer->layerThickness);
  const Zones zones;
  *file << "Min layer thickness : " << least << "\nMax layer thickness : " << most
        << "\nAverage TrZone size : " << (zones.all ? zones.sizes / zones.all : 0)
        << "\nNumber of Limit Point : " << zones.limits << "\nNumber of TrZone with Limit Point : " << zones.withLimits
        << "/" << zones.all << "\nNumber of Cracks : " << only->GetTotalNumberOfCracks()
        << "\nNumber of non offsetable faces : "
        << int(SumOf(*only, [](const Layer& layer) { return layer.notOffsetable; })) << "\n";
}

namespace {

/// The columns that layers and the whole have in common.
struct Column {
  const char* name;
  double (*of)(const Area&);
  const char *ofLayers = name, *inText = nullptr;  // what the files for single layers and the text call it
};
const Column columns[] = {
    {"Number of non-offsetable input faces", [](const Area& area) -> double { return area.isInputNotOffsetable; }},
    {"Number of non-offsetable deformed faces",
     [](const Area& area) -> double { return area.isDeformedNotOffsetable; }},
    {"Number of uncoherent input faces", [](const Area& area) -> double { return area.isUncoherent; },
     "Number of uncoherent faces", "Number of uncoherent faces :"},
    {"Number of frozen faces", [](const Area& area) -> double { return area.isFrozen; }, "Number of frozen area",
     "Number of frozen area : "},
    {"Number of missing deformed faces", [](const Area& area) -> double { return area.isMissing; },
     "Number of missing deformed faces", "Number of missing deformed faces : "},
    {"Number of deformed faces",
     [](const Area& area) -> double { return !area.isMissing && !area.isFrozen && !area.isUncoherent; },
     "Number of deformed faces", "Number of deformed faces : "},
    {"Number of deformation vectors", [](const Area& area) -> double { return area.vectors; },
     "Number of deformation vectors", "Number of deformation vectors : "},
    {"Number of crossed vectors", [](const Area& area) -> double { return area.crossedVectors; },
     "Number of crossed vectors", "Number of crossed vectors : "},
    {"Number of big slope vectors", [](const Area& area) -> double { return area.bigSlopeVectors; },
     "Number of big slope vectors", "Number of big slope vectors : "},
};

double MillisecondsOf(const Layer& iLayer) {
  return iLayer.Sum([](const Area& area) { return area.milliseconds; });
}

void WriteSums(QORVUXOutput& ioFile, const std::vector<const Layer*>& iLayers) {
  double milliseconds = 0;
  for (const Column& column : columns) {
    double sum = 0;
    for (const Layer* layer : iLayers) sum += layer->Sum(column.of);
    ioFile << int(sum) << ",";
  }
  for (const Layer* layer : iLayers) milliseconds += MillisecondsOf(*layer);
  ioFile << "," << milliseconds / 1000 << "\n";
}

void WriteHead(QORVUXOutput& ioFile, const char* iFirst, const char* Column::*iName) {
  ioFile << iFirst;
  for (const Column& column : columns) ioFile << column.*iName << ",";
  ioFile << "Sampling CPU Time (s),Deform CPU Time (s)\n";
}

/// Appends; the head stands in new files only.
void Append(const std::string& iPath, const std::function<void(QORVUXOutput&, bool)>& iWrite) {
  std::filesystem::create_directories(std::filesystem::path(iPath).parent_path());
  QORVUXOutput file(iPath.c_str(), 2, 1);
  iWrite(file, !file.HadFile());
}

void WriteAreas(const std::string& iFolder, const Layer& iLayer) {
  Append(iFolder + "/" + iLayer.layerName.CastToCharPtr() + "/RQE_PolyMorphKPISummary_AreaDetails.csv",
         [&](QORVUXOutput& file, bool isNew) {
           if (isNew)
             file << "NumArea,Number of faces,Is Input Offsetable,Is Deformed Offsetable,Is Uncoherent for Adaptive "
                     "Sampling,Is Frozen,Is Missing deformed,Number of deformation vectors,Number of crossed "
                     "vectors,Number of big slope vectors,Sampling CPU Time (ms),Deform CPU Time (ms)\n";
           for (const Area& area : iLayer.areas)
             file << area.number << "," << area.faces << "," << !area.isInputNotOffsetable << ","
                  << !area.isDeformedNotOffsetable << "," << area.isUncoherent << "," << area.isFrozen << ","
                  << area.isMissing << "," << area.vectors << "," << area.crossedVectors << "," << area.bigSlopeVectors
                  << ",," << area.milliseconds << "\n";
         });
}

void WriteArea(QORVUXOutput& ioFile, const Area& iArea) {
  auto text = [](bool yes) { return yes ? "TRUE" : "FALSE"; };
  ioFile << "\t\tNum Area : " << iArea.number << "\n\t\tIs frozen face : " << text(iArea.isFrozen)
         << "\n\t\tIs uncoherent face : " << text(iArea.isUncoherent)
         << "\n\t\tIs missing deformed face : " << text(iArea.isMissing)
         << "\n\t\tNumber of deformation vectors : " << iArea.vectors
         << "\n\t\tNumber of crossed vectors: " << iArea.crossedVectors
         << "\n\t\tNumber of big slope vectors : " << iArea.bigSlopeVectors
         << "\n\t\tDeform CPU Time (ms) : " << iArea.milliseconds << "\n\n";
}

void WriteText(const Store& iStore, const std::string& iPath, int iDetail) {
  QORVUXOutput file(iPath.c_str(), 2);
  auto write = [&](const char* indent, auto sumOf) {
    for (const Column& column : columns)
      if (column.inText)
        file << indent << column.inText << int(sumOf([&](const Layer& layer) { return layer.Sum(column.of); })) << "\n";
    file << indent << "Deform CPU Time (ms) : " << sumOf(MillisecondsOf) << "\n";
  };
  file << "Number of layers : " << int(iStore.layers.size())
       << "\nNumber of cracks :" << iStore.GetTotalNumberOfCracks() << "\nNumber of non-offsetable faces : "
       << int(SumOf(iStore, [](const Layer& layer) { return layer.notOffsetable; }))
       << "\nNumber of intersecting layers : -1\n";
  write("", [&](auto of) { return SumOf(iStore, of); });
  for (auto& layer : iStore.layers) {
    if (iDetail < 1) return;
    file << "\tLayer name : " << layer->layerName << "\n\tLayer thickness : " << layer->layerThickness
         << "\n\tNumber of cracks :" << layer->cracks << "\n\tNumber of non-offsetable faces : " << layer->notOffsetable
         << "\n";
    write("\t", [&](auto of) { return double(of(*layer)); });
    if (iDetail >= 2)
      for (const Area& area : layer->areas) WriteArea(file, area);
  }
}

void WritePolyMorphSummary(const Store& iStore, const QORUnicodeString& iFolder) {
  if (iStore.layers.empty()) return;
  const std::string folder =
      std::filesystem::path(PathOf(iFolder, "")).parent_path().string() + "/RQE_InteractiveDebugData_PolyMorph";
  const std::string base = folder + "/RQE_PolyMorphKPISummary";
  std::filesystem::create_directories(folder);
  const char* const given = QORGetEnv("QORPolyMorph_CustomQwtName");
  const std::string name = given ? given : !TestName().empty() ? TestName() : "InteractiveModel";
  const int format = GetMLOProjectLevel(Pilot::POLYMORPH_QUALITY_FILEFORMAT),
            detail = GetMLOProjectLevel(Pilot::POLYMORPH_QUALITY_DETAIL);
  if (format == 1 || format == 10) WriteText(iStore, base + ".txt", detail);
  if (format != 0 && format != 10) return;
  std::vector<const Layer*> all;
  for (auto& layer : iStore.layers) all.push_back(layer.get());
  const auto faces = [](const Area& area) { return area.faces; };
  Append(base + ".csv", [&](QORVUXOutput& file, bool isNew) {
    if (isNew)
      WriteHead(file, "QWT Name,Number of layers,Number of cracks,Number of intersecting layers,Number of total faces,",
                &Column::name);
    file << name << "," << int(all.size()) << "," << iStore.GetTotalNumberOfCracks() << ",0,"
         << int(SumOf(iStore, [&](const Layer& layer) { return layer.Sum(faces); })) << ",";
    WriteSums(file, all);
  });
  if (detail < 1) return;
  Append(folder + "/" + name + "/RQE_PolyMorphKPISummary_LayerDetails.csv", [&](QORVUXOutput& file, bool isNew) {
    if (isNew) WriteHead(file, "Layer name,Layer thickness,Number of cracks,Number of total faces,", &Column::ofLayers);
    for (const Layer* layer : all) {
      file << layer->layerName << "," << layer->layerThickness << "," << layer->cracks << "," << int(layer->Sum(faces))
           << ",";
      WriteSums(file, {layer});
    }
  });
  if (detail >= 2)
    for (const Layer* layer : all) WriteAreas(folder + "/" + name, *layer);
}

}  // namespace

void QORMLODebugDumpPolyMorphSummaryInAFile(QORGeoFactory*, const QORUnicodeString& iFolder) {
  const std::scoped_lock lock(guard);
  if (only) WritePolyMorphSummary(*only, iFolder);
}

void QORMLODebugDumpPolyMorphSummaryOf(const Store& iOwn, const QORUnicodeString& iFolder) {
  const std::scoped_lock lock(guard);
  WritePolyMorphSummary(iOwn, iFolder);
}

QORMLODebugAssessment QORMLODebugDumpForAssessment() {
  const std::time_t now = std::time(nullptr);
  char date[32];
  std::strftime(date, sizeof date, "%Y-%m-%d", std::localtime(&now));
  auto open = [](const char* part) {
    return std::make_unique<QORVUXOutput>(PathOf("", (std::string("RQE_ForAssessment") + part).c_str()).c_str(), 2);
  };
  QORMLODebugAssessment files{open("_Cracks.csv"), open("_Intersections.csv"), open("_Topology.csv"),
                              open("_AllMetrics.csv")};
  for (QORVUXOutput* file : {files.cracks.get(), files.intersections.get(), files.topology.get()})
    *file << date << "," << TestName() << ",NEW_MFL_TOPO = " << (QORGetEnv("NEW_MFL_TOPO") ? 1 : 0) << "\n";
  *files.allMetrics << TestName() << ",";
  return files;
}
