// What cutting, joining and measuring make of real parts: a line for each part with the seconds that each operation
// takes when its result is right, "-" when it isn't. Below the table stands what is wrong, with its place.
//
//   BenchmarkCuttingCoverage [part of a name]
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>

#include "Base/Diagnosis.h"
#include "Maths/Boxes.h"
#include "Maths/Tolerance.h"
#include "Meshes/Tessellation.h"
#include "Operators/Assemble.h"
#include "Operators/Check.h"
#include "Operators/Domains.h"
#include "Operators/Intersect.h"
#include "Operators/Measure.h"
#include "Operators/Position.h"
#include "Operators/Simplify.h"
#include "Operators/Split.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

// Scales with what is measured: a volume of 5000 may be off by 0.005.
constexpr double kError = 1e-6;  // of the whole

std::string At(const QORMathPoint& iPoint) {
  char text[100];
  std::snprintf(text, sizeof text, " at (%.3f, %.3f, %.3f)", iPoint[0], iPoint[1], iPoint[2]);
  return text;
}

// Text and places are copied into the answer before the flush, and no caller touches the error
// afterwards. Only a QORTopOpInError carries diagnoses, so any other error adds just its own
// message.
std::string Told(QORError* iError) {
  std::string text = iError->GetMessageText().CastToCharPtr();
  if (auto* located = dynamic_cast<QORTopOpInError*>(iError)) {
    QORListPtrQORVUXDiagnosis diagnoses;
    located->GetDiagnosisList(diagnoses);
    for (QORVUXDiagnosis* diagnosis : diagnoses) {
      QORListPtrQORBody places, context;
      diagnosis->GetLocation(places, context);
      text += std::string("; ") + diagnosis->GetMessageText().CastToCharPtr();
      // A diagnosis may come without a place. Of several, the first one, at index 1, is enough to
      // find the spot.
      if (places.Size()) text += At(Measures::Middle(places[1]));
      diagnosis->Release();
    }
  }
  iError->Flush();
  return text;
}

/// A part, three plates through its middle, and a box that has a corner there.
class Trial {
 public:
  explicit Trial(const std::string& iPath) : _part(Parts::Read(&_factory, iPath)) {
    QORMathBox box;
    _part->GetBox(box);
    _size = box.GetDiagonal(), _middle = box.GetBoxCenter();
    _volume = Measures::Volume(_part, &_middle), _area = Measures::Area(_part);
    // Half the box round the part and a fifth more. A half length of 50 gives 60, so a plate spans
    // 120 and stands out by 10 at either end, which makes it cut right through.
    const QORMathVector room = (box.GetHigh() - _middle) * 1.2;
    const QORMathVector x(room[0], 0, 0), y(0, room[1], 0), z(0, 0, room[2]);
    // One plate across each axis. It starts at the middle minus both half sides and has their
    // double length, which centres it there.
    for (const auto& [u, v] : {std::pair(y, z), {z, x}, {x, y}})
      _plates.push_back(Shapes::Plate(&_factory, _middle - u - v, u * 2, v * 2));
    // It reaches from the middle past the high corner of the part, so its outer faces don't
    // coincide with any that lie on the box round the part.
    _box = Shapes::Box(&_factory, room[0], room[1], room[2], _middle);
  }
  int CountFaces() const { return Count(_part, 2); }

  // Each answers what is wrong, nothing when all is right.
  std::string Split();
  std::string Sew();
  std::string Sides();
  std::string Relimit();
  std::string Booleans();
  std::string Assemble();
  std::string Extract();
  std::string Section();
  std::string Simplify();
  std::string Check();
  std::string Measure();
  std::string Distance();
  std::string Position();

 private:
  // Must stay the first member: the part is read into it while the members are initialised, in the
  // order of their declaration.
  QORGeoFactory _factory;
  QORBody* _part;
  QORMathPoint _middle;
  double _size, _volume, _area;
  std::vector<QORBody*> _plates;
  QORBody* _box;

  // A missing body has no cells. Dimension 0 counts vertices, 1 edges and 2 faces.
  static int Count(QORBody* iBody, int iDimension) {
    QORListPtrQORCell cells;
    if (iBody) iBody->GetCells(iDimension, cells);
    return cells.Size();
  }
  // The maker has to hand the data that it gets to its operator, or the journal stays empty.
  // Faults are appended to ioWrong. The answer is null after an error or without a result, but an
  // unsound body, or one with an incomplete journal, is still returned, so that the caller can
  // measure it and report more.
  QORBody* Run(const std::function<QORTopOperator*(const QORTopData&)>& iMake, const std::vector<QORBody*>& iInputs,
               std::string& ioWrong, const std::vector<QORBody*>& iOthers = {});
  // Null means that there is no border: Assemble takes this for a closed body, Extract for a
  // length of 0.
  QORBody* BorderOf(QORBody* iBody) {
    std::unique_ptr<QORTopOperator> boundary(QORCreateTopBoundary(&_factory, QORTopData(), iBody));
    boundary->Run();
    return boundary->GetResult();
  }
  // Of a missing body it is 0, so a failed operation also shows up in the sum that it belongs to.
  double VolumeOf(QORBody* iBody) const { return iBody ? Measures::Volume(iBody, &_middle) : 0; }
  static double AreaOf(QORBody* iBody) { return iBody ? Measures::Area(iBody) : 0; }
  // Empty when the values agree, so that callers can append it without a test. The tolerance comes
  // from iWhole, not from iExpected: with a whole of 1000, 1000.0005 passes and 1000.002 is
  // reported. A value that is not a number fails the comparison and is reported as well.
  static std::string Compared(const char* iWhat, double iFound, double iExpected, double iWhole) {
    if (std::abs(iFound - iExpected) <= kError * iWhole) return "";
    char text[200];
    std::snprintf(text, sizeof text, "%s %.9g instead of %.9g; ", iWhat, iFound, iExpected);
    return text;
  }
};

/// Runs an operator; its result must be sound and its journal complete.
QORBody* Trial::Run(const std::function<QORTopOperator*(const QORTopData&)>& iMake,
                    const std::vector<QORBody*>& iInputs, std::string& ioWrong, const std::vector<QORBody*>& iOthers) {
  // Each run gets a journal of its own, declared before the operator so that it outlives it.
  QORVUXJournalList journal;
  std::unique_ptr<QORTopOperator> operation(iMake(QORTopData(nullptr, &journal)));
  if (QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); })) {
    ioWrong += Told(error) + "; ";
    return nullptr;
  }
  QORBody* const result = operation->GetResult();
  if (!result) {
    ioWrong += "no result; ";
    return nullptr;
  }
  // From here on faults are only noted, so one run can report both an unsound body and a gap in
  // its journal.
  if (!Measures::IsValid(result)) ioWrong += "unsound result; ";
  if (const auto complete = JournalIsComplete(iInputs, result, &journal, iOthers); !complete)
    ioWrong += std::string("journal: ") + complete.message() + "; ";
  return result;
}

std::string Trial::Split() {
  std::string wrong;
  for (QORBody* plate : _plates) {
    double sum = 0;
    for (const bool behind : {true, false}) {
      auto make = [&](const QORTopData& data) {
        auto* split = QORCreateSplitBySkin(&_factory, data, _part, plate);
        split->SetKeepBehind(behind);
        return split;
      };
      // The plate is only the tool: it goes to the journal check among the others, not as an
      // input. Halves of 400 and 600 make up a part of 1000; one that is missing leaves the sum
      // short.
      sum += VolumeOf(Run(make, {_part}, wrong, {plate}));
    }
    wrong += Compared("volume of the halves", sum, _volume, _volume);
  }
  return wrong;
}

/// A plate that replaces what it cuts off gives the half in front of it.
std::string Trial::Sew() {
  std::string wrong;
  const QORListPtrQORFace faces = _part->GetFaces();
  for (QORBody* plate : _plates) {
    auto split = [&](const QORTopData& data) {
      auto* half = QORCreateSplitBySkin(&_factory, data, _part, plate);
      half->SetKeepBehind(false);
      return half;
    };
    // The plate is an input here, beside the part, because its faces go into the result. In the
    // plain split, which gives the expected volume, it is only a tool.
    auto sew = [&](const QORTopData& data) {
      auto* sewing = QORCreateDynTrimSew(&_factory, data, _part);
      sewing->SetFacesToTrim(faces, _part, QORTopTools::GetShell(_part, faces[1]), plate,
                             plate->GetDomain(1)->CastToShell());
      return sewing;
    };
    // The right side is evaluated before the append, so faults from both runs stand in the text
    // ahead of the comparison.
    wrong += Compared("volume", VolumeOf(Run(sew, {_part, plate}, wrong)),
                      VolumeOf(Run(split, {_part}, wrong, {plate})), _volume);
  }
  return wrong;
}

/// The skin of the part, cut by a plate: both sides make up the whole.
std::string Trial::Sides() {
  std::string wrong;
  QORListPtrQORCell faces;
  _part->GetCells(2, faces);
  // All faces without the volume between them, so that the cuts below work on a shell and areas
  // can be compared instead of volumes.
  QORBody* const skin =
      Run([&](auto& data) { return QORCreateExtractCellsOpe(&_factory, data, _part, faces); }, {_part}, wrong);
  for (QORBody* plate : _plates) {
    double sum = 0;
    for (const int side : {QORHybKeepPlusPlus, QORHybKeepMinusPlus})
      sum += AreaOf(Run([&](auto& data) { return QORCreateTopSplitShell(&_factory, data, skin, plate, side); }, {skin},
                        wrong, {plate}));
    wrong += Compared("area of both sides", sum, _area, _area);
  }
  return wrong;
}

/// A plate cut by the part: inside and outside make up the whole.
std::string Trial::Relimit() {
  std::string wrong;
  for (QORBody* plate : _plates) {
    double sum = 0;
    // Only the sum counts, so it doesn't matter here which of the two values stands for the
    // inside.
    for (const int side : {1, 6}) {
      auto make = [&](const QORTopData& data) {
        auto* relimit = QORCreateRelimitByVolume(&_factory, data, plate, _part);
        relimit->SetSideToKeep(side);
        return relimit;
      };
      sum += AreaOf(Run(make, {plate}, wrong, {_part}));
    }
    // The plate's own area is expected, but the tolerance comes from the area of the part.
    wrong += Compared("area inside and outside", sum, AreaOf(plate), _area);
  }
  return wrong;
}

std::string Trial::Booleans() {
  // The values are passed on as the type of the operation and also index the volumes, hence the
  // start at 1 and an array of four.
  enum { Union = 1, Common, Difference };
  std::string wrong;
  double volumes[4];
  for (const int type : {Union, Common, Difference})
    volumes[type] = VolumeOf(Run([&](auto& data) { return QORPGMCreateDynBoolean(&_factory, data, type, _part, _box); },
                                 {_part, _box}, wrong));
  // A part of 1000 and a box of 300 that share 200 leave a difference of 800 and a union of 1100:
  // 800 + 200 is the part, and 1100 + 200 is both bodies together.
  return wrong + Compared("difference and common part", volumes[Difference] + volumes[Common], _volume, _volume) +
         Compared("union and common part", volumes[Union] + volumes[Common], _volume + VolumeOf(_box), _volume);
}

/// All faces, each a body that shares nothing, put together again.
std::string Trial::Assemble() {
  std::string wrong;
  QORListPtrQORCell faces;
  QORListPtrQORBody bodies;
  _part->GetCells(2, faces);
  // Without copies neighbours would still share their edges, and nothing would be left for the
  // operator to match.
  for (QORCell* face : faces) bodies.Append(Shapes::Copy(&_factory, face));
  QORBody* const whole = Run([&](auto& data) { return QORCreateTopAssemble(&_factory, data, bodies); },
                             {bodies.begin(), bodies.end()}, wrong);
  if (!whole) return wrong;
  QORListPtrQORDomain shells;
  whole->GetDomains(shells, 2, 3);
  QORListPtrQORDomain before;
  _part->GetDomains(before, 2, 3);
  // Faces that were not joined leave more shells than before, and voids that were lost leave
  // fewer.
  if (shells.Size() != before.Size()) wrong += std::to_string(shells.Size()) + " shells; ";
  if (QORBody* gap = BorderOf(whole)) wrong += "open" + At(Measures::Middle(gap)) + "; ";
  return wrong + Compared("area", AreaOf(whole), _area, _area);
}

/// Every other face and the rest: both have the same border.
std::string Trial::Extract() {
  std::string wrong;
  QORListPtrQORCell faces, some;
  _part->GetCells(2, faces);
  // Lists count from 1: of seven faces this takes 1, 3, 5 and 7, and the complementary mode takes
  // 2, 4 and 6.
  for (int i = 1; i <= faces.Size(); i += 2) some.Append(faces[i]);
  double area = 0, borders[2];
  for (const int rest : {0, 1}) {
    auto make = [&](const QORTopData& data) {
      auto* extraction = QORCreateExtractCellsOpe(&_factory, data, _part, some);
      extraction->SetComplementaryMode(short(rest));
      return extraction;
    };
    QORBody* const half = Run(make, {_part}, wrong);
    if (!half) return wrong;
    area += AreaOf(half);
    QORBody* const border = BorderOf(half);
    borders[rest] = border ? Measures::Length(border) : 0;
  }
  // Where more than two faces meet in an edge, it may be a border of one half alone.
  QORListPtrQORCell edges;
  // Of three faces at one edge, two may fall into one half, where the edge lies inside, and one
  // into the other, where it is border. The lengths then differ although both halves are right, so
  // only the areas are compared.
  _part->GetCells(1, edges);
  if (std::ranges::none_of(edges, [&](QORCell* edge) { return edge->GetNbBoundedCells(_part) > 2; }))
    wrong += Compared("border", borders[0], borders[1], borders[1]);
  return wrong + Compared("area", area, _area, _area);
}

std::string Trial::Section() {
  std::string wrong;
  for (QORBody* plate : _plates) {
    // Neither body counts as an input whose cells the journal must follow; both are given as
    // others.
    QORBody* const wires = Run([&](auto& data) { return QORCreateTopIntersect(&_factory, data, _part, plate); }, {},
                               wrong, {_part, plate});
    const auto isFace = [&](int i) { return wires->GetDomain(i)->GetDimension() == 2; };  // of the part, in the plate
    // An open wire is right where it runs into a face that lies in the plate, since the outline
    // goes on along that face. Both helpers use the wires unchecked, so they may only be called
    // inside the loop below, which tests for null.
    const auto endsAtFace = [&](int i) {
      for (int k = 1; k <= wires->GetNbDomains(); k++)
        if (isFace(k) && Measures::Distance(wires->GetDomain(i), wires->GetDomain(k)) < QORResolution) return true;
      return false;
    };
    for (int i = 1; wires && i <= wires->GetNbDomains(); i++) {
      if (isFace(i) || wires->GetDomain(i)->IsClosed() || endsAtFace(i)) continue;
      QORMathPoint place;
      wires->GetDomain(i)->GetCell(1)->GetReferencePoint(place);
      wrong += "not a closed wire" + At(place) + "; ";
    }
  }
  return wrong;
}

/// Cut by all plates and fused again, the part has the faces, edges and vertices that it has when it is simplified.
std::string Trial::Simplify() {
  std::string wrong;
  QORBody* whole = _part;
  for (QORBody* plate : _plates) {
    // Indexed by the flag: 0 is the half in front, 1 the one behind.
    QORBody* halves[2];
    for (const bool behind : {true, false}) {
      auto make = [&](const QORTopData& data) {
        auto* split = QORCreateSplitBySkin(&_factory, data, whole, plate);
        split->SetKeepBehind(behind);
        return split;
      };
      halves[behind] = Run(make, {whole}, wrong, {plate});
    }
    if (!halves[0] || !halves[1]) return wrong;
    // Type 1 is the union, as in Booleans. The fused body is what the next plate cuts, so traces
    // of earlier cuts are cut again.
    whole = Run([&](auto& data) { return QORPGMCreateDynBoolean(&_factory, data, 1, halves[0], halves[1]); },
                {halves[0], halves[1]}, wrong);
    if (!whole) return wrong;
  }
  // The part is simplified too, because it may itself have edges that simplifying removes; its raw
  // counts would be no fair measure.
  QORBody* simple[2];
  for (const int i : {0, 1}) {
    QORBody* const body = i ? whole : _part;
    simple[i] = Run([&](auto& data) { return QORCreateTopSimplify(&_factory, data, body); }, {body}, wrong);
  }
  const char* const names[] = {"vertices", "edges", "faces"};
  // A whole of 1 puts the tolerance far below one cell, so the counts must be equal.
  for (int dimension = 0; dimension < 3; dimension++)
    wrong += Compared(names[dimension], Count(simple[1], dimension), Count(simple[0], dimension), 1);
  return wrong + Compared("volume", VolumeOf(simple[1]), _volume, _volume);
}

std::string Trial::Check() {
  std::string wrong;
  std::unique_ptr<QORCheckerBody> checker(QORCreateBodyChecker(&_factory, QORTopData(), _part));
  if (QORError* error = VUXTkCompatCtx::Run([&] { checker->Run(); })) return Told(error);
  // Diagnoses count from 0, unlike the lists.
  for (int i = 0; i < checker->GetNbDiagnoses(); i++) {
    QORCell *first, *second;
    checker->GetDiagnosis(i)->GetCells(first, second);
    QORMathPoint place;
    first->GetReferencePoint(place);
    wrong += "fault " + std::to_string(checker->GetDiagnosis(i)->GetType()) + At(place) + "; ";
  }
  // Both answers are needed: a body can be judged invalid without any diagnosis, and a diagnosis
  // is reported even if the verdict is good.
  return checker->GetLogicalResult() ? wrong : wrong + "not valid";
}

/// Beside the volume that its triangles enclose.
std::string Trial::Measure() {
  const double sag = 1e-4 * _size;
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  // Gives back the reference that comes with New; the variable holds its own.
  mesh->Release();
  const QORTessSettings settings(sag, 0, QORPI / 4, 0, 2, 3, "coverage");
  if (QORTessPolyMeshTessellator().Compute(_part, settings, mesh, nullptr, "coverage") > 1) return "no mesh";
  double volume = 0;
  for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
    QORMathPoint p[3];
    mesh->GetTriangle(t, corners);
    for (int k = 0; k < 3; k++) mesh->GetPosition(corners[k], p[k]);
    // The signed volume of the tetrahedron between the triangle and the middle: for unit vectors
    // along the axes it is 1/6. Over a closed mesh the parts outside cancel out, wherever the
    // middle lies, and a point near the triangles keeps rounding small.
    volume += (p[0] - _middle) * ((p[1] - _middle) ^ (p[2] - _middle)) / 6;
  }
  std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), _part));
  // Triangles may lie off the surface by the sag, so the volumes may differ by up to the sag times
  // the area. A cube of side 100 has a sag of about 0.0173 and an area of 60000, which allows some
  // 1040 in 1000000.
  if (std::abs(mass->GetVolume() - volume) <= sag * mass->GetArea()) return "";
  return "volume " + std::to_string(mass->GetVolume()) + ", of the triangles " + std::to_string(volume);
}

/// To a box that stands a fifth of the part's size beside the box round it.
std::string Trial::Distance() {
  QORMathBox box;
  _part->GetBox(box);
  const QORMathPoint low = box.GetLow(), high = box.GetHigh();
  const double gap = _size / 5;
  // It covers the whole width and height of the part, so the shortest way from the part's highest
  // x runs straight across the gap. With a size of 100 the answer must be 20.
  QORBody* const other = Shapes::Box(&_factory, 1, high[1] - low[1], high[2] - low[2], {high[0] + gap, low[1], low[2]});
  std::unique_ptr<QORDistanceMinBodyBody> distance(QORCreateDistanceMinTopo(&_factory, QORTopData(), _part, other));
  if (QORError* error = VUXTkCompatCtx::Run([&] { distance->Run(); })) return Told(error);
  return Compared("distance", distance->GetDistance(), gap, _size);
}

/// Points on the faces, and a little in front of them and behind.
std::string Trial::Position() {
  const double step = 0.005;  // five times the model resolution
  QORPositionPtClientVol position;
  QORListPtrQORCell volumes, faces;
  _part->GetCells(3, volumes), _part->GetCells(2, faces);
  position.SetVolume(volumes[1]->CastToVolume());
  std::string wrong;
  for (QORCell* cell : faces) {
    QORMathPoint place;
    QORMathVector inwards;
    cell->GetReferencePoint(place);
    // The test of the boxes comes first, as it spares the exact distance for faces that are far
    // away.
    const auto isNear = [&](QORCell* other) {
      QORMathBox box;
      other->GetBox(box);
      return other != cell && box.IsContaining(place, 2 * step) && Measures::Distance(other, place) < 2 * step;
    };
    if (std::ranges::any_of(faces, isNear)) continue;  // what lies behind it is no thicker
    QORTopTools::EvalNormalOnShell(cell->CastToFace(), inwards, nullptr, QORTopTools::GetShell(_part, cell));
    // The answers expected are 2 on the face, -1 within the part and 1 outside. A positive depth
    // goes inwards.
    for (const auto& [depth, expected] : {std::pair(0.0, 2), {step, -1}, {-step, 1}}) {
      position.SetPoint(place + inwards * depth);
      position.Run();
      if (position.GetPosition() != expected)
        wrong += std::to_string(position.GetPosition()) + " instead of " + std::to_string(expected) + At(place) + "; ";
    }
  }
  return wrong;
}

}  // namespace

int main(int iCount, char** iArguments) {
  // The order here is that of the columns and of the runs.
  const std::pair<const char*, std::string (Trial::*)()> operations[] = {
      {"split", &Trial::Split},      {"sew", &Trial::Sew},           {"sides", &Trial::Sides},
      {"relimit", &Trial::Relimit},  {"booleans", &Trial::Booleans}, {"assemble", &Trial::Assemble},
      {"extract", &Trial::Extract},  {"section", &Trial::Section},   {"simplify", &Trial::Simplify},
      {"check", &Trial::Check},      {"measure", &Trial::Measure},   {"distance", &Trial::Distance},
      {"position", &Trial::Position}};
  std::printf("%-10s%8s", "part", "faces");
  for (const auto& [name, operation] : operations) std::printf("%9s", name);
  std::string faults;
  for (const std::string& path : Parts::List()) {
    const std::string part = std::filesystem::path(path).stem();
    if (iCount > 1 && part.find(iArguments[1]) == std::string::npos) continue;
    // All operations on a part share this trial and its factory. Reading the part and building the
    // plates is not timed.
    Trial trial(path);
    std::printf("\n%-10s%8d", part.c_str(), trial.CountFaces());
    for (const auto& [name, operation] : operations) {
      // Written out before each operation, so that after a crash or a hang the row shows how far
      // it got.
      std::fflush(stdout);
      const auto start = std::chrono::steady_clock::now();
      const std::string wrong = (trial.*operation)();
      // This includes the checks and measurements of the results, not the operator alone.
      const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
      if (wrong.empty())
        std::printf("%9.2f", time.count());
      else
        std::printf("%9s", "-"), faults += part + ", " + name + ": " + wrong + "\n";
    }
  }
  std::printf("\n%s", faults.c_str());
  // The exit code is 1 as soon as one operation on one part went wrong.
  return !faults.empty();
}
