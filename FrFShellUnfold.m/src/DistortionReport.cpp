#include "DistortionReport.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <memory>
#include <string>

#include "Base/System.h"
#include "Base/Trace.h"
#include "FlatMesh.h"
#include "Harness/Queries.h"
#include "ShellQueries.h"
#include "Topology/Queries.h"
#include "UnfoldMesh.h"

namespace {

bool WantsLines() { return QORMathDebug::integerGetEnv("_GenerateGlobalDistortionReport"); }
bool WantsTables() { return QORMathDebug::integerGetEnv("_GenerateDetailedDistortionReport"); }

/// In the folder of the harness' logs; not open when there is none.
void OpenLog(std::ofstream& oFile, const char* iName) {
  const char *const images = QORGetEnv("VRK_IMAGE_DOS_DIR"), *const other = QORGetEnv("VRK_QWT_TMP");
  const std::string separator = QORVUXIsUnderQWT::DirectorySeparator();
  if (images || other)
    oFile.open((images ? images + separator + "LOG" : other) + separator + iName, std::ios::app);
  else
    QORVUXOutput::GetOut() << "Error, expects that VRK_QWT_TMP has been valuated to a directory \n";
}

/// Where the report goes. What nobody asked for is not opened, and takes no text.
struct Files {
  std::ofstream line, tables;
  Files() {
    line.precision(20), tables.precision(20);
    if (WantsTables()) tables.open(QORVUXIsUnderQWT::GetFileComputed("csv").CastToCharPtr(), std::ios::app);
    if (WantsLines()) OpenLog(line, "DistortionReport.csv");
  }
};

std::string NameOf(QORCell* iCell) {
  return (iCell->GetDimension() == 1 ? "Edge_" : "Face_") + std::to_string(iCell->GetPersistentTag());
}

double Percent(double iPart, double iWhole) { return iWhole ? 100 * iPart / iWhole : 0; }

// What the mesh tells.

struct Strained {
  std::string name;
  double folded = 0, flat = 0, stiffened = 0;
};

/// A table, and for the line its sums and its largest change.
void Tell(Files& ioFiles, const char* iTitle, const char* iMoreTitle, const char* iTotal,
          const std::vector<Strained>& iAll, bool iHasStiffened) {
  Strained total{iTotal};
  double worst = 0, worstStiffened = 0;
  auto change = [](std::ostream& ioOut, double iFolded, double iFlat) {
    ioOut << ", " << iFlat << ", " << iFolded - iFlat << ", " << Percent(iFolded - iFlat, iFolded);
  };
  auto row = [&](const Strained& iOne) {
    ioFiles.tables << iOne.name << ", " << iOne.folded;
    change(ioFiles.tables, iOne.folded, iOne.flat);
    if (iHasStiffened) change(ioFiles.tables, iOne.folded, iOne.stiffened);
    ioFiles.tables << "\n";
  };
  ioFiles.tables << iTitle << (iHasStiffened ? iMoreTitle : "") << "\n";
  for (const Strained& one : iAll) {
    row(one);
    total.folded += one.folded, total.flat += one.flat, total.stiffened += one.stiffened;
    worst = std::max(worst, std::abs(Percent(one.folded - one.flat, one.folded)));
    worstStiffened = std::max(worstStiffened, std::abs(Percent(one.folded - one.stiffened, one.folded)));
  }
  row(total);
  ioFiles.tables << "\n";
  ioFiles.line << ", " << total.folded;
  change(ioFiles.line, total.folded, total.flat);
  ioFiles.line << ", " << worst;
  if (iHasStiffened) change(ioFiles.line, total.folded, total.stiffened), ioFiles.line << ", " << worstStiffened;
}

QORMathPoint PlaceOf(const std::vector<double>& iPlaces, int iVertex) {
  return {iPlaces[2 * size_t(iVertex)], iPlaces[2 * size_t(iVertex) + 1], 0};
}

template <class PointOf>
double GetArea(const UnfoldMesh::Triangle& iCorners, const PointOf& iPointOf) {
  const QORMathPoint a = iPointOf(iCorners[0]);
  return ((iPointOf(iCorners[1]) - a) ^ (iPointOf(iCorners[2]) - a)).Norm() / 2;
}

template <class PointOf>
double GetLength(const std::vector<int>& iWay, const PointOf& iPointOf) {
  double length = 0;
  for (size_t i = 1; i < iWay.size(); i++) length += iPointOf(iWay[i]).DistanceTo(iPointOf(iWay[i - 1]));
  return length;
}

// The border between its corners.

/// Places in the list of free edges, for each smooth piece of the border that holds the first of them. All of them are
/// one piece when it has no corner.
std::vector<std::vector<int>> GetSmoothPieces(const QORListPtrQORCell& iFree, bool& oHasCorners) {
  std::vector<int> way;  // along the border
  std::vector<bool> isCornerAfter, isMet(size_t(iFree.Size()) + 1);
  oHasCorners = false;
  if (!iFree.Size()) return {};
  QORVertex* vertex = iFree[1]->CastToEdge()->GetEndVertex();
  for (int at = 1; at && !isMet[size_t(at)];) {
    isMet[size_t(at)] = true;
    way.push_back(at);
    int next = 0;
    for (int i = 1; i <= iFree.Size() && !next; i++) {
      QOREdge* const edge = iFree[i]->CastToEdge();
      const bool ends = edge->GetStartVertex() == vertex || edge->GetEndVertex() == vertex;
      if (ends && i != at && (!isMet[size_t(i)] || (i == 1 && way.size() > 1))) next = i;
    }
    double angle;
    short status;
    QOREdge* const edge = iFree[at]->CastToEdge();
    const bool isCorner =
        next && TopologicalBasic::CheckTangencyContinuity(edge, iFree[next]->CastToEdge(), vertex, angle, status) == 1;
    isCornerAfter.push_back(isCorner);
    if (next) {
      QOREdge* const other = iFree[next]->CastToEdge();
      vertex = other->GetStartVertex() == vertex ? other->GetEndVertex() : other->GetStartVertex();
    }
    at = next;
  }
  const size_t count = way.size();
  const size_t corner = size_t(std::find(isCornerAfter.begin(), isCornerAfter.end(), true) - isCornerAfter.begin());
  oHasCorners = corner < count;
  std::vector<std::vector<int>> pieces(1);
  if (!oHasCorners)
    for (int i = 1; i <= iFree.Size(); i++) pieces[0].push_back(i);
  for (size_t i = 1; oHasCorners && i <= count; i++) {
    const size_t at = (corner + i) % count;
    pieces.back().push_back(way[at]);
    if (isCornerAfter[at] && i < count) pieces.emplace_back();
  }
  return pieces;
}

}  // namespace

bool DistortionReport::IsWanted() { return QORVUXIsUnderQWT::IsUnderQWT() && (WantsLines() || WantsTables()); }

void DistortionReport::TellOfStiffening(bool iIsDone) {
  std::ofstream file;
  OpenLog(file, "ARAPMeshStatus_Report.csv");
  const char* const name = QORVUXIsUnderQWT::GetQWTName();
  file << name << ", " << name << ", " << iIsDone << "\n";
}

void DistortionReport::TellThatNone(const char* iReason, bool iIsNewLine) const {
  Files files;
  const char* const name = QORVUXIsUnderQWT::GetQWTName();
  if (iIsNewLine) files.line << "\n" << name << ", " << name;
  files.line << ", " << iReason;
}

void DistortionReport::GenerateDistortionReport(const UnfoldMesh& iMesh, const FlatMesh& iFlat,
                                                const FlatMesh* iStiffened, const ImageOf& iImageOf) const {
  Files files;
  const char* const name = QORVUXIsUnderQWT::GetQWTName();
  files.tables << "\n" << name << "\n\n";
  files.line << "\n" << name << ", " << name;
  auto folded = [&](int vertex) { return iMesh.GetPoint(vertex); };
  auto flat = [&](int vertex) { return PlaceOf(iFlat.uv, vertex); };
  auto stiffened = [&](int vertex) { return PlaceOf(iStiffened->uv, vertex); };

  const QORListPtrQORCell faces = GetFaces(_folded);
  std::vector<Strained> all;
  for (QORCell* face : faces) all.push_back({NameOf(face)});
  for (int t = 0; t < iMesh.GetNbTriangles(); t++) {
    const int at = faces.Locate(iMesh.GetFace(t));
    if (!at) continue;
    Strained& one = all[size_t(at) - 1];
    const UnfoldMesh::Triangle& corners = iMesh.triangles[size_t(t)];
    one.folded += GetArea(corners, folded), one.flat += GetArea(corners, flat);
    if (iStiffened) one.stiffened += GetArea(corners, stiffened);
  }
  files.tables << "Mesh Distortion Details\n";
  Tell(files, "Input Face, Folded Area, Flat Area, Abs Distortion, Per Distortion",
       ", Flat Area ARAP, Abs Dis ARAP, Per Dist ARAP", "Total Area", all, iStiffened != nullptr);

  const QORListPtrQORCell edges = GetFreeEdges(_folded);
  all.clear();
  for (QORCell* edge : edges) {
    const std::vector<int> way = iFlat.GetVerticesOn(edge->CastToEdge());
    all.push_back(
        {NameOf(edge), GetLength(way, folded), GetLength(way, flat), iStiffened ? GetLength(way, stiffened) : 0});
  }
  Tell(files, "Edge, Folded Length, Flat Length, Abs Distortion, Per Distortion",
       ", Flat Length ARAP, Abs Dist ARAP, Per Dist ARAP", "Total Length", all, iStiffened != nullptr);

  files.tables << "G1EdgeSet, ExactFoldLen, FoldLen, FlatLenABF" << (iStiffened ? ", FlatLenARAP" : "")
               << (iImageOf ? ", Exact2DLen" : "") << ", %Dist3DMesh, %DistABF" << (iStiffened ? ", %DistARAP" : "")
               << (iImageOf ? ", %Dist2DExact, %3d2dExact" : "") << "\n";
  bool hasCorners;
  int number = 0;
  for (const std::vector<int>& piece : GetSmoothPieces(edges, hasCorners)) {
    double exact = 0, exactFlat = 0;
    Strained sum;
    for (const int i : piece) {
      const Strained& one = all[size_t(i) - 1];
      sum.folded += one.folded, sum.flat += one.flat, sum.stiffened += one.stiffened;
      exact += edges[i]->CastToEdge()->GetLength();
      if (QORCell* const image = iImageOf ? iImageOf(edges[i]) : nullptr) exactFlat += image->CastToEdge()->GetLength();
    }
    files.tables << number++ << ", " << exact << ", " << sum.folded << ", " << sum.flat;
    if (iStiffened) files.tables << ", " << sum.stiffened;
    if (iImageOf) files.tables << ", " << exactFlat;
    files.tables << ", " << Percent(sum.folded - exact, exact) << ", " << Percent(sum.flat - sum.folded, sum.folded);
    if (iStiffened) files.tables << ", " << Percent(sum.stiffened - sum.folded, sum.folded);
    const double last = iStiffened ? sum.stiffened : sum.flat;
    if (iImageOf) files.tables << ", " << Percent(exactFlat - last, last) << ", " << Percent(exactFlat - exact, exact);
    files.tables << "\n";
  }
}

void DistortionReport::GenerateExactDistortionReport(const ImageOf& iImageOf) const {
  Files files;
  struct Sizes {
    double folded = 0, flat = 0, worst = 0;
  };
  auto tell = [&](const QORListPtrQORCell& cells, const char* title, const char* total, const char* totalFlat) {
    Sizes sum;
    files.tables << title << "\n";
    for (QORCell* cell : cells) {
      QORCell* const image = iImageOf(cell);
      auto sizeOf = [](QORCell* measured) {
        if (measured->GetDimension() == 1) return measured->CastToEdge()->GetLength();
        const std::unique_ptr<QORDynMassProperties3D> size(QORDynCreateMassProperties3D({}, measured));
        return size ? size->GetArea() : 0.0;
      };
      const double folded = sizeOf(cell), flat = image ? sizeOf(image) : 0, change = Percent(flat - folded, folded);
      sum.folded += folded;
      if (!image) continue;
      sum.flat += flat, sum.worst = std::max(sum.worst, std::abs(change));
      files.tables << NameOf(cell) << ", " << folded << ", " << NameOf(image) << ", " << flat << ", " << flat - folded
                   << ", " << change << "\n";
    }
    files.tables << total << ", " << sum.folded << ", " << totalFlat << ", " << sum.flat << ", "
                 << sum.flat - sum.folded << ", " << Percent(sum.flat - sum.folded, sum.folded) << "\n\n";
    return sum;
  };
  files.tables << "\nExact Distortion Details\n\n\n";
  const Sizes areas = tell(GetFaces(_folded), "FoldedFace, Fold_Area, FlatFace, Flat_Area, Difference, Percent_Diff",
                           "Total Area Folded", "Total Area Flat");
  const QORListPtrQORCell edges = GetFreeEdges(_folded);
  const Sizes lengths = tell(edges, "FoldedEdge, Fold_Length, FlatEdge, Flat_Length, Difference, Percent_Diff",
                             "Total Input Len", "Total Output Len");
  bool hasCorners;
  const std::vector<std::vector<int>> pieces = GetSmoothPieces(edges, hasCorners);
  double worst = 0;
  if (hasCorners) files.tables << "\nConnectedBoundaryEdge, FoldedLength, FlatLength, PercDistortion\n";
  for (size_t i = 0; hasCorners && i < pieces.size(); i++) {
    double folded = 0, flat = 0;
    for (const int edge : pieces[i]) {
      folded += edges[edge]->CastToEdge()->GetLength();
      if (QORCell* const image = iImageOf(edges[edge])) flat += image->CastToEdge()->GetLength();
    }
    const double change = Percent(std::abs(flat - folded), folded);
    worst = std::max(worst, change);
    files.tables << i << ", " << folded << ", " << flat << ", " << change << "\n";
  }
  const double area = areas.flat - areas.folded, length = std::abs(lengths.flat - lengths.folded);
  files.line << ", " << areas.folded << ", " << area << ", " << Percent(area, areas.folded) << ", " << areas.worst
             << ", " << lengths.folded << ", " << length << ", " << Percent(length, lengths.folded) << ", "
             << lengths.worst << ", " << worst;
}
