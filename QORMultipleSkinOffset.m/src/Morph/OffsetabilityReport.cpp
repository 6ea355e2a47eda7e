/*
 * Checks whether a layer can be offset by its thickness, once as the input body and once as the
 * morphed result, and flags the morphing areas whose faces fail in either state. Both bodies go
 * through one check, so result 0 is the input and result 1 the deformed body from there on. With
 * the project switch on, the same results are also dumped and shown as debug bodies, and an
 * environment variable adds a line to a CSV table.
 */
#include <filesystem>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "MultiLayer/ProjectPilot.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORCheckLayersOpe.h"
#include "QORTopPolyMorphingImpl.h"
#include "QORhvoDebugValueAttr.h"
#include "Topology/Debug.h"
#include "Topology/ShapeUtilities.h"

// Whether a morphed layer can still be offset by its thickness, for who studies many of them.

namespace {

/// A value in a column of its own, whatever it holds.
std::string Cell(const QORUnicodeString& iValue) {
  const std::string value = iValue.CastToCharPtr();
  if (value.find_first_of(",\"\r\n") == std::string::npos) return value;
  // Quotes are doubled inside the quoted text: 5" wide becomes "5"" wide". Unquoted, a comma or
  // line break in a message would shift the columns after it.
  std::string quoted = "\"";
  for (const char character : value) quoted.append(character == '"' ? 2 : 1, character);
  return quoted + "\"";
}

/// Whether the layer can be offset, and the faces and messages that say why not.
void WriteOffsetability(const QORCheckLayersOffsetabilityResult& iResult, QORVUXOutput& ioOut) {
  const bool wasTried = QORGetEnv("QORCheckLayers_ThickPlus") != nullptr;
  const QORListPtrQORFace& faces = iResult._NonOffsetableFaces;
  // The thickness attempt counts only if the environment variable is set; otherwise a layer
  // without bad faces gets 1 whatever _ThickPlusOffsetable holds.
  ioOut << int(!faces.Size() && (!wasTried || iResult._ThickPlusOffsetable)) << "," << faces.Size() << ",";
  // Semicolons keep the tags in one column: faces 12 and 15 give 12;15, no faces an empty cell.
  for (int i = 1; i <= faces.Size(); i++) ioOut << (i > 1 ? ";" : "") << faces[i]->GetPersistentTag();
  ioOut << "," << iResult._ThickPlusErrorId << "," << Cell(iResult._ThickPlusErrorMessage);
}

/// The places of a layer that limit how far it can be offset, each with its value.
void ShowMaxOffsetPoints(const QORCheckLayersOffsetabilityResult& iResult, const QORUnicodeString& iLayer) {
  QORGeoFactory* const factory = iResult._Layer._LayerBody->GetFactory();
  QORListPtrQORBody points;
  const auto add = [&](QORMathPoint* point, double value) {
    QORVertex* vertex = nullptr;
    if (point) points.Append(QORkyvBodyUtil::CreateVertexBody(factory, *point, vertex));
    constexpr short kPrecision = 3;
    if (vertex) vertex->PutAttribute(new QORhvoDebugValueAttr(value, kPrecision));
  };
  for (QORFace* face : iResult._NonOffsetableFaces) {
    QORMathPoint* point = nullptr;
    double value = 0;
    if (iResult.GetPositiveMaxOffsetPoint(face, point, value) == S_OK) add(point, value);
    // The point is cleared first, or a negative query that succeeds without giving one would add
    // the positive point again with another value.
    if (iResult.GetNegativeMaxOffsetPoint(face, point = nullptr, value) == S_OK) add(point, value);
  }
  if (!points.Size()) return;
  QORBodyPutName(QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, points),
                 iLayer + "_DebugMaxOffsetPoints");
  // The merged body is a new one, so the single vertex bodies are no longer needed.
  for (QORBody* point : points) factory->Remove(point);
}

void WriteReport(const QORCheckLayersOffsetabilityResult& iInput, const QORCheckLayersOffsetabilityResult& iResult) {
  const bool isTest = QORVUXIsUnderQWT::IsUnderQWT();
  // Both variables may be unset in a test: the folder then falls back to the temporary one, and
  // the log name is checked for null before it is written.
  const char *const folder = isTest ? QORGetEnv("VRK_QWT_OUT") : nullptr, *const log =
                                                                              isTest ? QORGetEnv("QWT_LOG_NAME") : " ";
  const std::filesystem::path path = folder ? folder : std::filesystem::temp_directory_path();
  QORVUXOutput out((path / "Export_Offsetability.csv").c_str(), 2, 1);
  if (!out.HadFile())
    out << "\"QWT name\",\"Use case name\",\"[Layer] Name\",\"[Layer] Body tag\",\"[Layer] Nb of domains\",\"[Layer] "
           "Nb of faces\",\"[Layer] Is manifold\",\"[Layer] Thickness\",\"[Layer] Is offsetable\",\"[Layer] Nb of non "
           "offsetable faces\",\"[Layer] Tag of non offsetable faces\",\"[Layer] Offset error Id\",\"[Layer] Error "
           "message\",\"[Input] Is offsetable\",\"[Input] Nb of non offsetable faces\",\"[Input] Tag of non offsetable "
           "faces\",\"[Input] Offset error Id\",\"[Input] Error message\"\n";
  QORBody* const layer = iResult._Layer._LayerBody;
  short dimension = 0;
  unsigned char areAlike = 0, isManifold = 0;
  layer->GetManifoldState(dimension, areAlike, isManifold);
  // The values must keep the order of the titles above. The manifold column is 0 only for
  // dimension 2 with areAlike set and isManifold not set; any other combination gives 1.
  out << (log ? log : "") << "," << (isTest ? Cell(QORVUXIsUnderQWT::GetQWTName()) : "") << ","
      << Cell(iResult._Layer._LayerName) << "," << layer->GetPersistentTag() << "," << layer->GetNbDomains() << ","
      << layer->GetFaces().Size() << "," << int(!(dimension == 2 && areAlike && !isManifold)) << ","
      << iResult._Layer._MaterialThickness << ",";
  WriteOffsetability(iResult, out);
  out << ",";
  // The five columns of the input come after the same five of the result, as in the titles.
  WriteOffsetability(iInput, out);
  out << "\n";
}

}  // namespace

void QORTopPolyMorphingImpl::CheckDeformedOffsetability() {
  const std::unique_ptr<QORCheckLayersOpe> check(QORCreateCheckLayersOpe(GetFactory(), Data()));
  // The order of the two bodies fixes the indices of the results below. If either is refused, the
  // areas keep their flags as they are.
  for (QORBody* layer : {GetInputBody(), GetResult()})
    if (check->AddLayerOffsetability(layer, layerName, layerThickness) != S_OK) return;  // no thickness
  check->Run();
  const auto results = check->GetOffsetabilityResults();
  const QORListPtrQORFace &before = results[0]->_NonOffsetableFaces, &after = results[1]->_NonOffsetableFaces;
  QORListPtrQORGeometry origins;
  const std::unique_ptr<QORVUXJournalList> journal(CreateResultJournal(GetPersistentResultBody()));
  // The failing faces belong to the result, while the areas are compared by the faces they came
  // from, so the journal leads each one back to its origins first.
  for (QORFace* face : after) journal->FindFirsts(face, origins);
  for (QORMorphingArea& area : _areas)
    for (QORCell* face : area.faces) {
      // The flags are only ever raised here: one failing face is enough for the whole area, and an
      // earlier mark stays.
      area.quality.isInputNotOffsetable |= before.Locate(face) > 0;
      area.quality.isDeformedNotOffsetable |= origins.Locate(face) > 0;
    }
  if (!GetMLOProjectStatus(QORMLOProjectPilot::CHECKLAYERS_OFFSETABILITY)) return;
  results[1]->Dump(QORVUXOutput::GetOut());
  ShowMaxOffsetPoints(*results[1], layerName);
  if (after.Size()) QORkyvUtilDebugCheck::CreateDebugBody(GetFactory(), after, layerName, "DebugNonOffsetableFaces");
  if (QORGetEnv("QORMLOPolyMorphing_Export_Offsetability")) WriteReport(*results[0], *results[1]);
}
