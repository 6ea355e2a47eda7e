/*
 * Covers what a multi-layer offset keeps beside its bodies: the input it was given, the quality of
 * its layers, and the printed and recorded forms of both. GetQualityResult is the hub: it computes
 * the indicators on first demand, keeps them in _quality, and the writing, printing and comparing
 * methods draw on that one copy. The recorded side comes from ReadReferenceOutput, which takes
 * either a text or a structured result from the stream, depending on its version.
 * ValidateTopOutput may add a measured deviation to _quality, so indicators printed or compared
 * after it can hold more than before.
 */
#include <algorithm>
#include <cstdlib>
#include <set>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "Maths/Boxes.h"
#include "Meshes/SkinMesh.h"
#include "MultiLayer/KQIDocument.h"
#include "MultiLayer/OffsetUtilities.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORCheckLayersRecords.h"
#include "QORMSOUtilities.h"
#include "QORMultiLayerOffsetImpl.h"
#include "QORMultiLayerOffsetOpe.h"
#include "Topology/Journal.h"
#include "Topology/RecordFields.h"

// The record of a multi-layer offset, how good its layers were when it was recorded, and what it prints.

// ------------------------------------------------------------------ what it was given

void QORMultiLayerOffsetImpl::Describe(QORRecordFields& ioFields) {
  auto describe = [](QORRecordFields& ioRecord, auto& ioOne) { ioOne.Describe(ioRecord); };
  constexpr short kWithZoneLength = 5;
  // Writing picks the lowest version that holds the data: a zoneLength of -1 gives version 4 and
  // no length field, 2.5 gives version 5 with it. A negative length therefore means that none was
  // given.
  ioFields.Version("iVersion", ioFields.IsReading() || zoneLength >= 0 ? kWithZoneLength : 4);
  ioFields.Each("FaceLayeringInfoNb", faces, describe);
  ioFields.Each("LayerInfoNb", layers, describe);
  // The tests use the version of the record, so an older one leaves connections and zoneLength as
  // they were before reading.
  if (ioFields.GetVersion() >= 4) ioFields.Each("LayerConnectionNb", connections, describe);
  if (ioFields.GetVersion() >= kWithZoneLength) ioFields.Length("ZoneLength", zoneLength);
}

// Under QWT nothing is attached, and just level 3 does anything, by isolating the issue. Elsewhere
// the faces get their layering attributes at any level, and the isolation attributes come on top
// once the level is not 0.
void QORMultiLayerOffsetImpl::PrepareReplay(QORMultiLayerOffsetOpe* iOperator) {
  const int isolation = GetMLOProjectLevel(QORMLOProjectPilot::MLODEBUG_ISSUEISOLATION);
  constexpr int kFromFile = 3;
  if (QORVUXIsUnderQWT::IsUnderQWT()) return isolation == kFromFile ? IsolateIssue() : void();
  // Who looks into a case by hand sees what lies on each face.
  QORMultiLayerOffsetUtilities::CreateFaceLayeringDebugAttributes(layers, faces);
  if (isolation) QORMultiLayerOffsetUtilities::CreateIssueIsolationDebugAttributes(GetInputBody(), iOperator);
}

void QORMultiLayerOffsetImpl::Dump(QORVUXOutput& ioOut) {
  constexpr const char* kRule = "*===============================================*\n";
  ioOut << kRule << "            QORMultiLayerOffset " << (GetVUXMode() == 701 ? " -  ** Warning ON **" : "") << "\n"
        << kRule << "\n";
  if (QORBody* const skin = GetInputBody())
    ioOut << "Input Body: B_" << skin->GetPersistentTag() << "\n\n";
  else
    ioOut << "Input Body: No Input Body\n\n";
  ioOut << "Input Layer Info:\n-----------------\n\nNumber of Input Layer Infos: " << int(layers.size()) << "\n\n";
  for (const QORMLOLayerInfoForMLR& layer : layers) layer.Dump(ioOut), ioOut << "\n";
  ioOut << "Input Layer Connections:\n------------------------\n\nNumber of Input Layer Connections: "
        << int(connections.size()) << "\n\n";
  for (const QORMLOLayerConnection& connection : connections) connection.Dump(ioOut), ioOut << "\n";
}

void QORMultiLayerOffsetImpl::DumpOutput(QORVUXOutput& ioOut) {
  // May be null when the check fails. The layers are then still listed with their bodies and
  // journals, without indicators.
  const QORMLOKQIResult* const quality = GetQualityResult();
  if (const std::unique_ptr<QORTopOpInError> warning(GetWarning()); warning) {
    QORListPtrQORVUXDiagnosis messages;
    warning->GetDiagnosisList(messages);
    for (QORVUXDiagnosis* message : messages) {
      if (!message->GetMessageText().IsEmpty())
        ioOut << "  [ " << message->GetRequest() << " ]\n  \" " << message->GetMessageText() << "\n     "
              << message->GetAdvice() << " \"\n";
      // Stands outside the test for text, so that messages with an empty text are released too.
      message->Release();
    }
  }
  ioOut << "\n";
  for (const QORMLOLayerInfoForMLR& layer : layers) {
    QORUnicodeString name;
    layer.GetLayerName(name);
    ioOut << "Layer Name: " << name << "\nLayer Id: " << layer.GetLayerID() << "\n";
    const Result* const result = FindResult(layer.GetLayerID());
    // A layer without a result is named all the same, so that the printout accounts for each input
    // layer.
    if (!result) {
      ioOut << "No Result for this Layer.\n\n";
      continue;
    }
    if (result->body)
      ioOut << "Result Body: B_" << result->body->GetPersistentTag() << "\n";
    else
      ioOut << "Result Body: NULL\n";
    if (quality) {
      const QORMLOKQILayerData* const indicators = quality->GetLayer(layer.GetLayerID());
      ioOut << "Key Quality Indicators:\n";
      indicators ? ioOut << *indicators << "\n" : ioOut << " No KQI\n";
    }
    ioOut << "Result Journal: \n";
    // The journal is used without a test, even where the body is null: a Result has to carry one
    // in both cases.
    result->journal->Dump(ioOut, 2);
    ioOut << "\n";
  }
  if (!quality) return;
  quality->DumpForDatabase(ioOut);
  ioOut << "\n";
  quality->DumpIntersections(ioOut);
}

// ------------------------------------------------------------------ how good its layers are

const QORMLOKQIResult* QORMultiLayerOffsetImpl::GetQualityResult() {
  // Only a success is kept. After a failed check _quality stays empty and the next call tries
  // again.
  if (_quality) return _quality.get();
  QORMLOCheckUtilities::Layers made;
  // Layers without a body are left out. The list points into the layers member, which must not
  // change while the check runs.
  for (const QORMLOLayerInfoForMLR& layer : layers)
    if (const Result* const result = FindResult(layer.GetLayerID()); result && result->body)
      made.emplace_back(&layer, result->body);
  // Declared at this level because the check below may use it through a pointer.
  QORSoftwareConfiguration own;  // where the caller has none
  QORSoftwareConfiguration* const given = GetTopData().GetSoftwareConfiguration();
  // Filled as a local and moved into _quality at the end, so that nobody meets a half-built
  // result.
  auto quality = std::make_unique<QORMLOKQIResult>();
  if (QORMLOCheckUtilities::CheckLayersForKQIResult(GetFactory(), given ? given : &own, made, *quality) < 0)
    return nullptr;
  // Adds the cracks found while the offset was made to the layers that the check knows. The filter
  // decides by type: type 3 needs the MissingFaces bit, the others the Cracks bit, so with only
  // MissingFaces set a crack of type 3 is added and one of type 1 is dropped.
  for (const Result& result : _results)
    if (const auto layer = quality->_Layers.find(result.id); layer != quality->_Layers.end())
      for (const QORMLOKQICrack& crack : result.cracks)
        if (quality->_Filter & (crack._CrackType == 3 ? QORMLOKQIResult::MissingFaces : QORMLOKQIResult::Cracks))
          layer->second._Cracks.push_back(crack);
  LeaveOutCommonBorders(*quality);
  _quality = std::move(quality);
  return _quality.get();
}

/// Layers that go on in each other touch where their faces of the skin do: that is no fault.
void QORMultiLayerOffsetImpl::LeaveOutCommonBorders(QORMLOKQIResult& ioQuality) const {
  // Goes from a face of a layer back to the skin: the tag finds the face in the layer's body, the
  // journal its origins, and their vertices make the set. The layer must have a result with a
  // body. Vertices are compared by address, which works across two layers because both sets come
  // from the origins and not from the layer bodies.
  const auto cornersOf = [&](int id, unsigned tag) {
    std::set<const QORCell*> corners;  // round the faces from which this one comes
    const Result* const result = FindResult(id);
    QORListPtrQORGeometry origins;
    for (QORFace* face : result->body->GetFaces())
      if (face->GetPersistentTag() == tag) result->journal->FindFirsts(face, origins);
    for (QORGeometry* origin : origins) {
      QORListPtrQORCell vertices;
      // An origin that is no face leaves the list empty and adds nothing.
      if (auto* const face = dynamic_cast<QORFace*>(origin)) face->GetCells(0, vertices);
      corners.insert(vertices.begin(), vertices.end());
    }
    return corners;
  };
  // Only these two kinds of contact can be excused; other intersections stay, even at a border.
  // One shared corner is enough: origins with corners a, b, c, d and c, d, e, f share c and d, so
  // the contact is dropped.
  const auto isCommonBorder = [&](const QORMLOKQIIntersection& place) {
    if (place._IntersectionType != FaceEdgeContact && place._IntersectionType != VertexFaceContact) return false;
    const auto one = cornersOf(place._Layer1ID, place._Face1Tag), other = cornersOf(place._Layer2ID, place._Face2Tag);
    return std::any_of(one.begin(), one.end(), [&](const QORCell* corner) { return other.count(corner); });
  };
  // The order of the ids does not matter: a connection from 2 to 1 also matches the pair (1, 2).
  // Here layers is the key of the map and hides the member of that name.
  for (const QORMLOLayerConnection& connection : connections)
    for (auto& [layers, places] : ioQuality._IntersectingPairs)
      if (std::minmax(layers.first, layers.second) ==
          std::minmax(connection.GetSourceLayerID(), connection.GetTargetLayerID()))
        std::erase_if(places, isCommonBorder);
  // Pairs with no place left go too, so that a pair in the map means at least one intersection.
  std::erase_if(ioQuality._IntersectingPairs, [](const auto& pair) { return pair.second.empty(); });
}

// Makes the text for comparison with older records, which hold the indicators as text. Layers
// without a body or a name are not in it.
QORUnicodeString QORMultiLayerOffsetImpl::BuildQualityText() const {
  std::vector<QORMLOLayerInfo> records;
  for (const QORMLOLayerInfoForMLR& layer : layers) {
    QORUnicodeString name;
    layer.GetLayerName(name);
    if (const Result* const result = FindResult(layer.GetLayerID()); result && result->body && !name.IsEmpty())
      records.emplace_back(result->body, name, 1);
  }
  // The addresses are taken once records is complete, since a growing vector moves its elements.
  std::vector<const QORMLOLayerInfo*> all;
  for (const QORMLOLayerInfo& record : records) all.push_back(&record);
  QORSoftwareConfiguration configuration;
  QORUnicodeString text;
  std::unique_ptr<QORMSOUtilities>(QORCreateMSOUtilities(&configuration))->CreateKQIJsonString(all, text);
  return text;
}

void QORMultiLayerOffsetImpl::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  fields.Block([&] {
    const QORMLOKQIResult* const quality = GetQualityResult();
    bool isThere = quality != nullptr;
    // ReadReferenceOutput reads these two back in the same order, so a change here needs its
    // counterpart there and a new version.
    fields.Version("iVersion", 4), fields("KQIResultExists", isThere);
    // Describe serves reading as well as writing and needs an object it may change, hence the copy
    // of the const result.
    if (isThere) QORMLOKQIResult(*quality).Describe(fields);
  });
}

void QORMultiLayerOffsetImpl::ReadReferenceOutput(QORVUXStream& ioStream) {
  // The flag is set before anything is read, so the stream is consumed once, even if it turns out
  // to hold no output.
  if (std::exchange(_isOutputRead, true)) return;
  long long position = 0;
  short mark = 0, version = -1;
  if (!ioStream.OpenReadStreamHeader(1, "", position, mark)) return;  // recorded without it
  ioStream.ReadShort(version, "iVersion");
  // The preset of -1 is refused as well, should the read leave it in place.
  if (version < 0 || version > 4) ioStream.Refuse("the quality of its layers is told in a way that is not known here");
  // Versions 0 to 2 hold a text after an unnamed flag; 3 and 4 hold the structured result after a
  // named one. So at most one of the two references gets filled.
  constexpr short kLastWithText = 2;
  bool isThere = false;
  ioStream.ReadBoolean(isThere, version <= kLastWithText ? "" : "KQIResultExists");
  if (isThere && version <= kLastWithText) ioStream.ReadString(_referenceQualityText, "qualityKPIsJSON");
  if (isThere && version > kLastWithText) {
    _referenceQuality = std::make_unique<QORMLOKQIResult>();
    QORRecordFields fields(ioStream);
    _referenceQuality->Describe(fields);
  }
  // Needs the position and mark that the opening call gave; the early return above has no open
  // header to close.
  ioStream.CloseReadStreamHeader(position, mark);
}

void QORMultiLayerOffsetImpl::DumpReferenceOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut) {
  ReadReferenceOutput(ioStream);
  if (!_referenceQualityText.IsEmpty())
    ioOut << _referenceQualityText << "\n";
  else if (_referenceQuality)
    _referenceQuality->Dump(ioOut), ioOut << "\n";
}

// How far the layers lie from the recorded ones, where somebody asks: it takes longer than all other checks.
unsigned char QORMultiLayerOffsetImpl::ValidateTopOutput(QORTopCheckJournal* iReference, QORVUXOutput& ioOut) {
  // The conditions run from cheap to costly. GetQualityResult comes last and also fills _quality,
  // which MeasureDeviationFrom writes to. The validation of the base class follows in either case.
  const char* const isAsked = QORGetEnv("MLO_COMPUTEDEVIATION");
  QORBody* const recorded = QORTopOperator::GetOutputBody(iReference);
  if (isAsked && std::atoi(isAsked) && recorded && GetResult() && GetQualityResult()) MeasureDeviationFrom(recorded);
  return QORPersistentExtTopMultiResult::ValidateTopOutput(iReference, ioOut);
}

void QORMultiLayerOffsetImpl::MeasureDeviationFrom(QORBody* iRecorded) {
  QORMathBox box;
  iRecorded->GetBox(box);
  // Meshes of one surface may differ by twice their distance from it.
  const double sag = 1e-5 * box.GetDiagonal(), farthest = 0.01 * box.GetDiagonal();
  // With a diagonal of 1000 the sag is 0.01, points are searched up to 10 away, and a deviation
  // counts above 0.02.
  const QORSkinMesh recorded(iRecorded, sag), made(GetResult(), sag);
  double most = 0;
  bool areSomeLost = false;
  QORSkinMesh::Near near;
  // Runs from the new points to the recorded mesh. A point with nothing within reach sets the flag
  // and does not enter the maximum.
  for (const QORMathPoint& place : made.GetPoints())
    if (recorded.GetNearest(place, near, farthest))
      most = std::max(most, place.DistanceTo(near.point));
    else
      areSomeLost = true;
  // Without a deviation above the limit, -1 is passed: a maximum of 0.015 with lost points gives
  // -1 and true, while 0.5 with none lost gives 0.5 and false.
  if (most > 2 * sag || areSomeLost) _quality->SetUnmappedFacesInfo(most > 2 * sag ? most : -1, areSomeLost);
}

// The report tells what is better or worse. It fails no replay: the bodies are compared already.
unsigned char QORMultiLayerOffsetImpl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  ReadReferenceOutput(ioStream);
  if (!_referenceQualityText.IsEmpty()) {
    QORPGMMapKQIDiagnosis* differences = nullptr;
    // The differences come back through a raw pointer, which the unique_ptr below takes over; null
    // means there is nothing to print.
    QORMapKQIWithJsonStringForRegression(_referenceQualityText, BuildQualityText(), differences, nullptr);
    if (const std::unique_ptr<QORPGMMapKQIDiagnosis> owner(differences); owner) ioOut << owner->Dump() << "\n";
  } else if (const QORMLOKQIResult* const quality = _referenceQuality ? GetQualityResult() : nullptr) {
    // GetQualityResult is asked only if a structured reference was read, so a record without one
    // starts no check here.
    QORMLOKQIResult::CompareWithReference(*_referenceQuality, *quality, ioOut);
    constexpr int kToFiles = 2;
    if (GetMLOProjectLevel(QORMLOProjectPilot::MLODEBUG_ISSUEISOLATION) == kToFiles) WriteIssueIsolationFiles(*quality);
  }
  return 1;
}
