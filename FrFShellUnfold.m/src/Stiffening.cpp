// The flat mesh with stiff triangles, and what a developer may set and see of it.
#include <algorithm>
#include <fstream>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"
#include "DistortionReport.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "QORTopFrFShellUnfoldImpl.h"

namespace {

int GetNumber(const char* iSwitch) {
  const char* const value = QORGetEnv(iSwitch);
  return value ? std::atoi(value) : 0;
}

std::string FolderOf(const char* iVariable, const char* iBelow = "") {
  const char* const folder = QORGetEnv(iVariable);
  return folder ? std::string(folder) + QORVUXIsUnderQWT::DirectorySeparator() + iBelow : "";
}
std::string FirstOf(std::initializer_list<std::string> iFolders) {
  return *std::find_if(iFolders.begin(), iFolders.end() - 1, [](const std::string& folder) { return !folder.empty(); });
}

std::ofstream Open(const std::string& iPath) {
  QORVUXOutput::GetOut() << "@@@ File saved in : " << iPath << "\n";
  std::ofstream file(iPath);
  file.precision(16);
  return file;
}

/// The harness's own, or the first that the environment names: there, in a folder below.
std::string GetFolderOfMeshes(const std::string& iBelow) {
  const std::string own = QORVUXIsUnderQWT::GetOutputDirectory();
  return FirstOf({own.empty() ? own : own + QORVUXIsUnderQWT::DirectorySeparator(),
                  FolderOf("VRK_QWT_TMP", iBelow.c_str()), FolderOf("VRK_IMAGE_DOS_DIR", iBelow.c_str()),
                  FolderOf("QORTemp")});
}

void WriteMesh(const std::string& iPath, const UnfoldMesh& iMesh, const FlatMesh* iFlat) {
  std::ofstream file = Open(iPath);
  for (int v = 0; v < iMesh.GetNbVertices(); v++) {
    const QORMathPoint point =
        iFlat ? QORMathPoint(iFlat->uv[size_t(2 * v)], iFlat->uv[size_t(2 * v + 1)], 0) : iMesh.GetPoint(v);
    file << "v " << point[0] << " " << point[1] << " " << point[2] << "\n";
  }
  for (const auto& [a, b, c] : iMesh.triangles) file << "f " << a + 1 << " " << b + 1 << " " << c + 1 << "\n";
}

void SaveMesh(const char* iName, const UnfoldMesh& iMesh, const FlatMesh* iFlat) {
  const std::string below = std::string("LOG") + QORVUXIsUnderQWT::DirectorySeparator();
  WriteMesh(GetFolderOfMeshes(below) + QORVUXIsUnderQWT::GetQWTName() + "_" + iName + ".OBJ", iMesh, iFlat);
}

/// The vertices of the mesh along each edge of the shell, in pairs.
void WriteTopoEdgesMap(QORBody* iShell, const FlatMesh& iFlat) {
  const std::string below = std::string("LOG") + QORVUXIsUnderQWT::DirectorySeparator();
  std::ofstream file =
      Open(FirstOf({FolderOf("VRK_IMAGE_DOS_DIR", below.c_str()), FolderOf("QORTemp")}) + "TopoEdgesMap.txt");
  const char* between = "";
  QORListPtrQORCell edges;
  iShell->GetCells(1, edges);
  for (QORCell* edge : edges) {
    const std::vector<int> way = iFlat.GetVerticesOn(edge->CastToEdge());
    for (size_t i = 1; i < way.size(); i++, between = ", ") file << between << way[i - 1] << ", " << way[i];
  }
  file << "\n";
}

QORListPtrQOREdge ReadConstraintEdgesFile(QORBody* iShell) {
  const char* const path = QORMathDebug::stringGetEnv("QORTopFrFShellUnfold_ConstraintEdgesFile");
  std::ifstream file(path ? path : "");
  if (path && !file) QORVUXOutput::GetOut() << "File Reading Failed : " << path << "\n";
  QORListPtrQOREdge edges;
  for (unsigned tag; file >> tag;) {
    auto* const edge = dynamic_cast<QOREdge*>(iShell->GetFactory()->FindObjectFromTag(tag));
    if (!edge || !iShell->Contains(edge)) {
      QORVUXOutput::GetOut() << (edge ? "Edge Not inside 3D Body  : " : "Edge Tag Invalid : ") << tag << "\n";
      break;
    }
    edges.Append(edge);
  }
  return edges;
}

/// Where one of the edges ends alone: two when they make one wire.
std::vector<QORVertex*> GetWireEndVertices(const QORListPtrQOREdge& iEdges) {
  std::vector<QORVertex*> ends;
  for (QOREdge* edge : iEdges)
    for (QORVertex* vertex : {edge->GetStartVertex(), edge->GetEndVertex()}) {
      const auto known = std::find(ends.begin(), ends.end(), vertex);
      known == ends.end() ? ends.push_back(vertex) : void(ends.erase(known));
    }
  return ends;
}

}  // namespace

/// Those inside a wire of the border whose edges a file names by their tags.
std::vector<int> QORTopFrFShellUnfoldImpl::GetVerticesToStraighten() const {
  const QORListPtrQOREdge edges = ReadConstraintEdgesFile(_WorkBody);
  const std::vector<QORVertex*> ends = GetWireEndVertices(edges);
  std::vector<int> vertices;
  if (ends.size() != 2) {
    QORVUXOutput::GetOut() << "Angle Constraint will not be set in ARAP \n";
    return vertices;
  }
  for (int v = 0; v < _Mesh->GetNbVertices(); v++) {
    bool isOn = false, isEnd = false;
    _Mesh->ForEachEdge(v, [&](QOREdge* edge, double) { isOn = isOn || edges.Locate(edge); });
    for (QORCldAttribute* record = _Mesh->GetRecords(v); record; record = record->GetNext())
      isEnd = isEnd || std::count(ends.begin(), ends.end(), record->GetCell());
    if (isOn && !isEnd) vertices.push_back(v);
  }
  return vertices;
}

void QORTopFrFShellUnfoldImpl::SaveFlattening() const {
  if (!QORGetEnv("QORTopFrFShellUnfold_SaveObj")) return;
  WriteMesh(GetFolderOfMeshes("") + "Mesh_BeforeFlatten.OBJ", *_Mesh, nullptr);
  WriteMesh(GetFolderOfMeshes("") + "Mesh_AfterFlatten.OBJ", *_Mesh, _flat.get());
}

void QORTopFrFShellUnfoldImpl::RunARAP() {
  const bool isFree = !_ConstraintManager && !_torn && !_hull && !_ComputeMappingFunction && !_FittingWithAddedPoints;
  if (!isFree || !(_ARAPMode || QORMathDebug::integerGetEnv("QORTopFrFShellUnfold_ARAP"))) return;
  constexpr double kBorder = 1000, kLastingBorder = 1e5, kStraight = 1e5;  // in mode 3 the border keeps its length
  FlatMesh::Wishes wishes;
  wishes.borderLength = QORMathDebug::doubleGetEnv("QORTopFrFShellUnfold_LengthConstraintsOnBorder");
  if (!wishes.borderLength && _ARAPMode == 1) wishes.borderLength = kBorder;
  if (!wishes.borderLength && _ARAPMode == 3) wishes.borderLength = kLastingBorder;
  wishes.borderPlace = QORMathDebug::doubleGetEnv("QORTopFrFShellUnfold_FixConstraintsOnBorder");
  wishes.area = QORMathDebug::doubleGetEnv("QORTopFrFShellUnfold_AreaConstraints");
  if (QORMathDebug::integerGetEnv("QORTopFrFShellUnfold_RectitudeContraintsARAP"))
    wishes.straight = GetVerticesToStraighten(), wishes.straightness = kStraight;
  const bool saves = GetNumber("QORTopFrFShellUnfold_SaveObj");
  if (saves) SaveMesh("Mesh3D", *_Mesh, nullptr), SaveMesh("Mesh2D_BeforeARAP", *_Mesh, _flat.get());
  if (DistortionReport::IsWanted()) _leastStrained = std::make_unique<FlatMesh>(*_flat);
  const bool isDone = _flat->SolveARAP(wishes);
  if (isDone) dynamic_cast<QORFlattenerParamStrategy&>(*_Flattener).SetUV(_flat->uv);
  if (saves) SaveMesh("Mesh2D_AfterARAP", *_Mesh, _flat.get());
  if (saves && GetNumber("QORTopFrFShellUnfold_SaveTopoEdgesMap")) WriteTopoEdgesMap(_WorkBody, *_flat);
  if (DistortionReport::IsWanted()) DistortionReport::TellOfStiffening(isDone);
}
