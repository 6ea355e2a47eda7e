// What the shaping operators make of real parts. A line for each part: how many of its trials came out right, and the
// seconds that all of them took. Below the table stands what is wrong, with its places.
//
// The parts are those of ../shared/parts and its neighbour more-parts, or of the folder HALVO_PARTS. Each operation on
// each part has a process of its own, which ends after two minutes; three run at once.
//
//   BenchmarkShapingCoverage [part of a name, or ""] [names of operations] [distance of offsets in % of the diagonal]
//
// out, in   the solid offset by 0.5 % of its diagonal, sharp corners
// thick     all faces but the largest plane made a solid of that thickness
// grow      8 skins of 2 to 5 faces grown over all their borders by 1 % of the diagonal
// lay       4 plane sections of the part laid down on such skins, which carry a part of them
// blend     up to 6 fillets taken away and blended again between their two smooth borders
// fill      up to 6 curved faces of 3 to 6 sides taken away and filled again
#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRepLib.hxx>
#include <BRepMesh_IncrementalMesh.hxx>
#include <BRepTools.hxx>
#include <BRepTools_WireExplorer.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <ShapeAnalysis_Surface.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <future>
#include <gp_Pln.hxx>
#include <map>
#include <memory>
#include <thread>

#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Blend.h"
#include "Operators/Domains.h"
#include "Operators/Fill.h"
#include "Operators/Intersect.h"
#include "Operators/Offset.h"
#include "Operators/Position.h"
#include "Operators/Projection.h"
#include "Operators/SkinExtrapolation.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/OcctBridge.h"

namespace {

// The limit serves twice: it ends a process, and it is booked as the time of one that gave no
// tally.
constexpr int kProcesses = 3, kMostSeconds = 120;

// The format has to take exactly one double; text beyond 99 characters is cut off.
std::string Text(const char* iFormat, double iValue) {
  char text[100];
  std::snprintf(text, sizeof text, iFormat, iValue);
  return text;
}

// Each diagnosis with the number of cells it names and the place of the first one.
std::string Told(const QORTopOpInError* iFailure) {
  std::string text;
  QORListPtrQORVUXDiagnosis diagnoses;
  // Without a failure the list stays empty and so does the text, so callers may pass the result of
  // a failed cast.
  if (iFailure) iFailure->GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    text += std::string("\n    ") + diagnosis->GetMessageText().CastToCharPtr();
    QORListPtrQORCell cells;
    // Looks for faces first, then edges, then vertices, and stops at the first kind that the first
    // body has. These lists count from 1.
    for (int dimension = 2; dimension >= 0 && places.Size() && !cells.Size(); dimension--)
      places[1]->GetCells(dimension, cells);
    if (cells.Size()) {
      const QORMathPoint place = Measures::Middle(cells[1]);
      text += ": " + std::to_string(cells.Size()) + (cells[1]->GetDimension() == 2 ? " faces" : " edges") +
              Text(" at (%.3f", place[0]) + Text(", %.3f", place[1]) + Text(", %.3f)", place[2]);
    } else {
      text += ": NO PLACE";
    }
    diagnosis->Release();
  }
  return text;
}

// The order of the members matters: RunInProcess fills a tally from a braced list. An operation's
// process adds up its trials in one, and the parent reads it back from the printed text.
struct Tally {
  int trials = 0, right = 0;
  double seconds = 0;
  std::string faults;
};

using Judge = std::function<std::string(QORBody*)>;  // says what is wrong with a result

// Holds one part with the lengths that follow from its bounding box. An operation prepares its
// inputs, hands an operator and a judge to Run, and Run books the outcome in the tally. The judge
// returns an empty text for a right result.
class Trial {
 public:
  Trial(const std::string& iPath, double iPercent) : _part(Parts::Read(&_factory, iPath)) {
    QORMathBox box;
    _part->GetBox(box);
    // With a diagonal of 200 and 0.5 percent the distance is 1.
    _size = box.GetDiagonal(), _distance = iPercent / 100 * _size, _middle = box.GetBoxCenter();
    _part->GetCells(2, _faces);
  }
  int CountFaces() const { return _faces.Size(); }

  void Out(Tally& ioTally) { Offset(ioTally, -_distance); }  // normals point into the matter
  void In(Tally& ioTally) { Offset(ioTally, _distance); }
  void Thick(Tally& ioTally);
  void Grow(Tally& ioTally);
  void Lay(Tally& ioTally);
  void Blend(Tally& ioTally);
  void Fill(Tally& ioTally);

 private:
  // Has to stand before the part: members are initialised in the order of their declaration, and
  // the part is read with this factory.
  QORGeoFactory _factory;
  QORBody* _part;
  double _size, _distance;
  QORMathPoint _middle;
  QORListPtrQORCell _faces;

  // The judge also gets a null result and has to cope with it. The other bodies go to the check of
  // the journal alone; the last function is asked only when the operator says that nothing is
  // left.
  void Run(Tally& ioTally, const std::string& iName, QORTopOperator& ioOperator, const std::vector<QORBody*>& iInputs,
           const Judge& iJudge, const std::vector<QORBody*>& iOthers = {},
           const std::function<bool()>& iMayRefuse = {});
  void Offset(Tally& ioTally, double iDistance);
  std::string Misplaced(QORBody* iMoved, double iOutwards);
  bool IsNowhereDeeperThan(double iDepth);
  std::pair<TopoDS_Shell, std::vector<gp_Ax1>> Samples();
  QORBody* Extract(const QORListPtrQORCell& iCells);
  QORBody* Without(QORCell* iFace);
  QORBody* Skin(int iRank);

  // One edge of a face, the face across it in the part, and whether the two meet there without a
  // crease.
  struct Side {
    QOREdge* edge;
    QORFace* beyond;
    bool smooth;
  };
  std::vector<Side> SidesOf(QORCell* iFace);
  void TakeAway(Tally& ioTally, const std::function<bool(QORCell*, const std::vector<Side>&)>& iTrial);
  static std::string AreaWrong(double iArea, double iExpected) {
    // An area of 212 where 200 is expected is off by 0.06 and gets reported as 6.0 %; below 5 %
    // either way the text stays empty.
    const double off = iArea / iExpected - 1;
    return std::abs(off) < 0.05 ? "" : Text("the area is off by %.1f %%", 100 * off);
  }
};

/// OCCT's check turns down some faces in one of their two orientations. Where an input has such faces, those that are
/// new must be sound.
static bool IsSound(QORBody* iResult, const std::vector<QORBody*>& iInputs) {
  if (Measures::IsValid(iResult)) return true;
  // With sound inputs there is no excuse for an unsound result. Otherwise the faces are looked at
  // one by one, and a faulty one passes if an input has it already.
  if (std::ranges::all_of(iInputs, Measures::IsValid)) return false;
  QORListPtrQORCell faces;
  iResult->GetCells(2, faces);
  return std::ranges::all_of(faces, [&](QORCell* face) {
    return Measures::IsValid(face) || std::ranges::any_of(iInputs, [&](QORBody* body) { return body->Contains(face); });
  });
}

/// Runs an operator that records its journal; the result must be sound, and right.
void Trial::Run(Tally& ioTally, const std::string& iName, QORTopOperator& ioOperator,
                const std::vector<QORBody*>& iInputs, const Judge& iJudge, const std::vector<QORBody*>& iOthers,
                const std::function<bool()>& iMayRefuse) {
  ioTally.trials++;
  // The clock covers the operator alone; preparing the inputs and judging the result, which may
  // take much longer, stay out of the seconds.
  const auto start = std::chrono::steady_clock::now();
  QORError* const error = VUXTkCompatCtx::Run([&] { ioOperator.Run(); });
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  ioTally.seconds += time.count();

  std::string wrong;
  if (error) {
    // The text has to be read before the error is flushed. An error of another class yields a null
    // pointer, for which Told adds nothing, so the next line says that it names no place.
    wrong = std::string(error->GetMessageText().CastToCharPtr()) + Told(dynamic_cast<QORTopOpInError*>(error));
    if (!dynamic_cast<QORTopOpInError*>(error)) wrong += ": NO PLACE";
    error->Flush();
    // The costly look at the depth of the part comes last, after the cheap test of the message. If
    // it confirms that nothing can be left, the refusal counts as right.
    if (iMayRefuse && wrong.starts_with("Nothing of the shape is left") && iMayRefuse()) wrong.clear();
  } else {
    QORBody* const result = ioOperator.GetResult();
    if (result && !IsSound(result, iInputs)) wrong = "unsound result; ";
    wrong += iJudge(result);
    if (result) {
      const auto complete = JournalIsComplete(iInputs, result, ioOperator.GetJournal(), iOthers);
      if (!complete) wrong += std::string("; journal: ") + complete.message();
    }
    // A warning does not make a right result wrong; it is told beside other faults only, but
    // flushed in both cases.
    if (QORTopOpInError* warning = ioOperator.GetWarning()) {
      if (!wrong.empty()) wrong += Told(warning);
      warning->Flush();
    }
  }
  if (wrong.empty())
    ioTally.right++;
  else
    ioTally.faults += "  " + iName + Text(" (%.2f s): ", time.count()) + wrong + "\n";
}

// A positive distance goes into the matter, while Misplaced takes the way outwards as positive,
// hence the changed sign. Only an inward offset may use up the whole part, so only there may the
// operator refuse.
void Trial::Offset(Tally& ioTally, double iDistance) {
  QORVUXJournalList journal;
  QORThickPlus offset(QORTopData(nullptr, &journal), _part, iDistance);
  offset.SetLocalRegularization(1);
  const auto judge = [&](QORBody* moved) -> std::string { return moved ? Misplaced(moved, -iDistance) : "no result"; };
  Run(ioTally, "solid", offset, {_part}, judge, {}, [&] { return iDistance > 0 && IsNowhereDeeperThan(iDistance); });
}

// A point counts as inside if at least one volume has it in its interior; points on the border do
// not count. A body without volumes has none inside.
std::vector<bool> AreInside(QORBody* iBody, const std::vector<QORMathPoint>& iPoints) {
  std::vector<bool> inside(iPoints.size());
  QORListPtrQORCell volumes;
  iBody->GetCells(3, volumes);
  for (QORCell* volume : volumes) {
    QORPositionPtClientVol position;
    position.SetVolume(volume->CastToVolume());
    position.SetXYZTolerance(1e-7);  // of parts smaller than a millimetre, too
    for (size_t i = 0; i < iPoints.size(); i++) {
      position.SetPoint(iPoints[i]);
      position.Run();
      if (position.GetPosition() == QORLocationInner) inside[i] = true;
    }
  }
  return inside;
}

/// Below each triangle of the part its distance is looked at all the way down.
bool Trial::IsNowhereDeeperThan(double iDepth) {
  // The step keeps the number of places below 300: with 1000 triangles it is 1 + 3 = 4, which
  // leaves 250.
  constexpr size_t kPlaces = 300;
  const auto [skin, places] = Samples();
  std::vector<QORMathPoint> points;
  BRepExtrema_DistShapeShape nearest;
  nearest.LoadS1(skin);
  for (size_t i = 0; i < places.size(); i += 1 + places.size() / kPlaces)
    for (const double share : {1.02, 1.1, 1.3, 1.6, 2., 3.}) {
      // The normals of the samples point outwards, so the minus leads into the matter.
      const gp_Pnt point = places[i].Location().Translated(gp_Vec(places[i].Direction()) * (-share * iDepth));
      nearest.LoadS2(BRepBuilderAPI_MakeVertex(point).Vertex());
      nearest.Perform();
      // Far from the skin may also mean out on the other side, which AreInside sorts out below. In
      // a plate 1.5 thick and for a depth of 1, the share 1.1 ends 0.4 from the far side and is
      // dropped; the share 3 ends 1.5 beyond it, is kept here, and turns out to lie outside.
      if (nearest.Value() > 1.01 * iDepth) points.push_back({point.X(), point.Y(), point.Z()});
    }
  const std::vector<bool> found = AreInside(_part, points);
  return std::ranges::count(found, true) == 0;
}

/// The part's skin, for inside a solid every distance is 0, and its triangles with their normals.
std::pair<TopoDS_Shell, std::vector<gp_Ax1>> Trial::Samples() {
  // Meshing stores the triangles in the shape, so it is done on a copy and the part that the
  // operators get stays as it was.
  const TopoDS_Shape solid = BRepBuilderAPI_Copy(QOROcctBridge::ToOcct(_part)).Shape();
  BRepMesh_IncrementalMesh(solid, 0.01 * _size);
  std::vector<gp_Ax1> places;
  BRep_Builder make;
  TopoDS_Shell skin;
  make.MakeShell(skin);
  for (TopExp_Explorer it(solid, TopAbs_FACE); it.More(); it.Next()) {
    make.Add(skin, it.Current());
    TopLoc_Location location;
    const Handle(Poly_Triangulation) mesh = BRep_Tool::Triangulation(TopoDS::Face(it.Current()), location);
    // A face that could not be meshed gives no places, but it is in the skin and still counts for
    // distances.
    for (int i = 1; !mesh.IsNull() && i <= mesh->NbTriangles(); i++) {
      gp_Pnt p[3];
      for (int k = 0; k < 3; k++) p[k] = mesh->Node(mesh->Triangle(i)(k + 1));
      const gp_Vec normal = gp_Vec(p[0], p[1]) ^ gp_Vec(p[0], p[2]);
      // A triangle without area has no direction, and making one from a null vector would throw.
      if (normal.Magnitude() < 1e-9) continue;
      const gp_Pnt middle((p[0].XYZ() + p[1].XYZ() + p[2].XYZ()) / 3);
      // The triangles are wound after the surface, not after the face; turning the normal of
      // reversed faces makes it point out of the solid.
      places.push_back({middle, it.Current().Orientation() == TopAbs_REVERSED ? -normal : normal});
    }
  }
  return {skin, places};
}

/// Points above and below the triangles of the part, where its distance tells on which side of the offset they must be.
std::string Trial::Misplaced(QORBody* iMoved, double iOutwards) {
  constexpr int kPoints = 500;
  const auto [skin, places] = Samples();
  const double distance = std::abs(iOutwards);
  BRepExtrema_DistShapeShape nearest;
  nearest.LoadS1(skin);
  std::vector<QORMathPoint> points;
  std::vector<bool> areNear;
  for (size_t i = 0; i < places.size(); i += 1 + places.size() / kPoints)
    for (const double share : {0.7, 1.3}) {
      // At a distance of 1 the two points lie 0.7 and 1.3 from the triangle, one on either side of
      // the wanted offset.
      const gp_Pnt point = places[i].Location().Translated(gp_Vec(places[i].Direction()) * (share * iOutwards));
      nearest.LoadS2(BRepBuilderAPI_MakeVertex(point).Vertex());
      nearest.Perform();
      // The distance to the whole skin decides, not the share: in a narrow slot the point at 1.3
      // may be close to the opposite wall and then counts as near.
      const bool isNear = nearest.Value() < 0.98 * distance;
      // Points within 2 % of the offset could fall on either side and are dropped. Far points must
      // have their nearest place within a face, since beside an edge or a corner a sharp offset
      // reaches farther than the distance.
      if (!isNear && (nearest.Value() < 1.02 * distance || nearest.SupportTypeShape1(1) != BRepExtrema_IsInFace))
        continue;
      points.push_back({point.X(), point.Y(), point.Z()});
      areNear.push_back(isNear);
    }
  // Across a crevice or a thin wall the way comes out on the other side of the border.
  const std::vector<bool> found = AreInside(iMoved, points), before = AreInside(_part, points);
  // A single near point is a fault, but one far point in a hundred is let pass: 5 of 500 are
  // right, 6 are not.
  int near = 0, far = 0;
  // Outwards, only points outside the part count, and the near ones must be inside the moved body,
  // the far ones outside it. Inwards, only points inside the part count and the expectation is the
  // reverse.
  for (size_t i = 0; i < found.size(); i++)
    if (before[i] == (iOutwards < 0) && found[i] != (areNear[i] == (iOutwards > 0))) (areNear[i] ? near : far)++;
  // A sharp corner reaches farther than the distance; more than a few such points are none.
  if (!near && far * 100 <= int(found.size())) return "";
  return std::to_string(near) + " points are too near, " + std::to_string(far) + " too far";
}

void Trial::Thick(Tally& ioTally) {
  // The largest plane face becomes the opening; faces on other surfaces are passed over, however
  // large they are.
  QORCell* largest = nullptr;
  double most = 0;
  for (QORCell* face : _faces)
    if (double area = Measures::Area(face); dynamic_cast<QORPlane*>(face->CastToFace()->GetSurface()) && area > most)
      most = area, largest = face;
  QORBody* const skin = Without(largest);
  QORVUXJournalList journal;
  QORThickSurfacePlus thick(QORTopData(nullptr, &journal), skin, 0, -_distance);
  thick.SetLocalRegularization(1);
  // A solid may come back although faces are missing, so the judge asks for those before it
  // measures.
  thick.SetPartialResultMode(1);
  Run(ioTally, "skin", thick, {skin}, [&](QORBody* solid) -> std::string {
    if (!solid) return "no result";
    QORListPtrQORFace tricky;
    thick.GetTrickyFaces(tricky);
    if (tricky.Size()) return std::to_string(tricky.Size()) + " faces are left out";
    // Over the skin itself, or over the mean of both sides: round a thin rod the outer one is much larger.
    const double volume = Measures::Volume(solid, &_middle), thickness = volume / Measures::Area(skin);
    // Round a rod of radius 1, a layer 1 thick has the volume 3 pi for each unit of length. Over
    // the skin's 2 pi that makes 1.5, but twice the volume over both sides, 6 pi, makes 1. One of
    // the two within 15 % is enough.
    auto isRight = [&](double found) { return std::abs(found / _distance - 1) < 0.15; };
    if (isRight(thickness) || isRight(2 * volume / Measures::Area(solid))) return "";
    return Text("the thickness is %.4f", thickness);
  });
}

// This and Without prepare inputs: they run their operators directly, outside Run, and so add
// neither a trial nor seconds to the tally.
QORBody* Trial::Extract(const QORListPtrQORCell& iCells) {
  std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&_factory, QORTopData(), _part, iCells));
  extract->Run();
  return extract->GetResult();
}

QORBody* Trial::Without(QORCell* iFace) {
  QORListPtrQORCell gone;
  gone.Append(iFace);
  std::unique_ptr<QORTopOperator> remove(QORCreateRemoveFacesInShell(&_factory, QORTopData(), _part, gone));
  remove->Run();
  return remove->GetResult();
}

/// One of eight skins of neighbouring faces, from 0.
QORBody* Trial::Skin(int iRank) {
  QORListPtrQORCell chosen;
  // Spreads the starts over the part: with 80 faces they are the faces 1, 11, 21 and so on to 71.
  // With fewer than 8 faces some skins start from the same one.
  chosen.Append(_faces[1 + iRank * _faces.Size() / 8]);
  // The ranks 0 to 7 ask for 2, 3, 4, 5, 2, 3, 4 and 5 faces.
  const int count = 2 + iRank % 4;
  // The list grows while it is walked, so the neighbours of the first face come before those of
  // later ones. If no new neighbours turn up, the skin stays smaller than asked for.
  for (int i = 1; i <= chosen.Size() && chosen.Size() < count; i++) {
    QORListPtrQORFace neighbours;
    chosen[i]->CastToFace()->GetNeighbours(_part, neighbours);
    for (QORFace* face : neighbours)
      if (chosen.Size() < count) chosen.AppendUnique(face);
  }
  return Extract(chosen);
}

void Trial::Grow(Tally& ioTally) {
  for (int k = 0; k < 8; k++) {
    QORBody* const skin = Skin(k);
    QORVUXJournalList journal;
    QORSkinExtrapol extrapol(&_factory, QORTopData(nullptr, &journal), skin);
    // This length hangs on the diagonal alone; the percentage from the command line does not
    // change it.
    extrapol.SetDefaultExtrapolationValue(0.01 * _size);
    extrapol.SetPartialExtrapolationAllowed(1);
    Run(ioTally, "skin " + std::to_string(k), extrapol, {skin}, [&](QORBody* grown) -> std::string {
      if (!grown) return "no result";
      QORListPtrQOREdge tricky;
      extrapol.GetTrickyEdges(tricky);
      if (tricky.Size()) return std::to_string(tricky.Size()) + " borders do not grow";
      // Asks for growth of some amount, not for how much: borders that stay behind are caught by
      // the list above.
      return Measures::Area(grown) > Measures::Area(skin) ? "" : "the skin does not grow";
    });
  }
}

void Trial::Lay(Tally& ioTally) {
  for (int k = 0; k < 8; k += 2) {
    QORBody* const skin = Skin(k);
    // The plane goes through the middle of the part's box, and its slant changes with the skin, so
    // the four cuts differ.
    const gp_Pln cut(gp_Pnt(_middle[0], _middle[1], _middle[2]), gp_Dir(1 + k, 2, 0.3));
    QORBody* const wire = Shapes::FromOcct(&_factory, BRepAlgoAPI_Section(QOROcctBridge::ToOcct(_part), cut).Shape());
    // The same plane through the skin alone shows what should be left of the wire: where the
    // part's section already lies on the skin, laying it down must keep its length.
    QORBody* const covered = Shapes::FromOcct(&_factory, BRepAlgoAPI_Section(QOROcctBridge::ToOcct(skin), cut).Shape());
    const double expected = covered ? Measures::Length(covered) : 0;
    QORVUXJournalList journal;
    QORLayDownOperator lay(&_factory, QORTopData(nullptr, &journal), wire, skin);
    Run(ioTally, "skin " + std::to_string(k), lay, {wire},
        [&](QORBody* laid) -> std::string {
          const double length = laid ? Measures::Length(laid) : 0;
          // For an expected length of 50 the result may differ by less than 0.1. If the plane
          // misses the skin, 0 is expected, and no result is right as well.
          if (std::abs(length - expected) < 0.002 * std::max(1., expected)) return "";
          return Text("%.4f", length) + Text(" of %.4f", expected) + " is laid";
        },
        {skin});
  }
}

/// In cyclic order; empty when the face has holes or edges that are no side of it.
std::vector<Trial::Side> Trial::SidesOf(QORCell* iFace) {
  std::vector<Side> sides;
  const TopoDS_Face face = TopoDS::Face(QOROcctBridge::ToOcct(iFace));
  if (iFace->GetNbDomains() > 1) return {};
  // This explorer follows the edges as they join, which a plain one does not promise. Blend relies
  // on it when it takes the sides two apart as opposite.
  for (BRepTools_WireExplorer it(BRepTools::OuterWire(face), face); it.More(); it.Next()) {
    QORCell* const edge = QOROcctBridge::FindCell(it.Current());
    QORFace* const beyond = edge ? iFace->CastToFace()->GetNeighbour(edge->CastToEdge(), _part) : nullptr;
    if (!beyond) return {};
    const TopoDS_Face other = TopoDS::Face(QOROcctBridge::ToOcct(beyond));
    // Smooth means more than mere contact, with 0.01 radians, about half a degree, allowed between
    // the normals.
    sides.push_back(
        {edge->CastToEdge(), beyond, BRepLib::ContinuityOfFaces(it.Current(), face, other, 0.01) > GeomAbs_C0});
  }
  return sides;
}

/// Up to six curved faces that the trial takes.
void Trial::TakeAway(Tally& ioTally, const std::function<bool(QORCell*, const std::vector<Side>&)>& iTrial) {
  // Counts by the tally: a face that the trial turns down before it calls Run uses up none of the
  // six.
  const int before = ioTally.trials;
  for (QORCell* face : _faces) {
    if (ioTally.trials == before + 6) return;
    if (dynamic_cast<QORPlane*>(face->CastToFace()->GetSurface())) continue;
    const std::vector<Side> sides = SidesOf(face);
    // This also drops faces for which SidesOf gave up, as their list is empty.
    if (sides.size() >= 3 && sides.size() <= 6) iTrial(face, sides);
  }
}

/// The largest one from the surface of the old face.
double DistanceFrom(QORCell* iOld, QORBody* iStrip) {
  ShapeAnalysis_Surface old(BRep_Tool::Surface(TopoDS::Face(QOROcctBridge::ToOcct(iOld))));
  double distance = 0;
  for (TopExp_Explorer it(QOROcctBridge::ToOcct(iStrip), TopAbs_FACE); it.More(); it.Next()) {
    const BRepAdaptor_Surface strip(TopoDS::Face(it.Current()));
    // Takes 9 by 9 points over the parameter range of each face. The step 0.125 is exact in
    // binary, so the last one falls right on the end of the range.
    for (double u = 0; u <= 1; u += 0.125)
      for (double v = 0; v <= 1; v += 0.125) {
        // The projection has to come first: Gap tells the distance that it found. It goes to the
        // whole surface of the old face, not just to the piece within its borders.
        old.ValueOfUV(strip.Value(std::lerp(strip.FirstUParameter(), strip.LastUParameter(), u),
                                  std::lerp(strip.FirstVParameter(), strip.LastVParameter(), v)),
                      1e-7);
        distance = std::max(distance, old.Gap());
      }
  }
  return distance;
}

void Trial::Blend(Tally& ioTally) {
  TakeAway(ioTally, [&](QORCell* face, const std::vector<Side>& sides) {
    if (sides.size() != 4 || sides[0].smooth + sides[1].smooth + sides[2].smooth + sides[3].smooth != 2) return false;
    // The two smooth sides must be opposite, so 0 and 2 or 1 and 3. With 0 and 1 smooth, first is
    // 0, but side 2 is not smooth and the face is turned down.
    const int first = sides[0].smooth ? 0 : 1;
    if (!sides[first].smooth || !sides[first + 2].smooth) return false;
    QORBody *wires[2], *supports[2];
    for (int i : {0, 1}) {
      QORListPtrQORCell edge, beyond;
      edge.Append(sides[first + 2 * i].edge), beyond.Append(sides[first + 2 * i].beyond);
      // The wire and the support of one index belong together: an edge of the fillet and the face
      // beyond it.
      wires[i] = Extract(edge), supports[i] = Extract(beyond);
    }
    QORVUXJournalList journal;
    QORTopBlend blend(&_factory, QORTopData(nullptr, &journal), wires[0], wires[1], supports[0], supports[1]);
    blend.SetMode(1);
    Run(ioTally, "face " + std::to_string(face->GetPersistentTag()), blend, {wires[0], wires[1]},
        [&](QORBody* strip) -> std::string {
          if (!strip) return "no result";
          // Measured against the first border: a miss of 0.6 on a length of 50 is 1.2 % and too
          // much, 0.3 is not.
          const double off = DistanceFrom(face, strip) / Measures::Length(wires[0]);
          return off < 0.01 ? "" : Text("it misses the old face by %.1f %% of its length", 100 * off);
        });
    return true;
  });
}

void Trial::Fill(Tally& ioTally) {
  TakeAway(ioTally, [&](QORCell* face, const std::vector<Side>& sides) {
    QORBody* const open = Without(face);
    QORVUXJournalList journal;
    QORAutoSkinFillerOpe fill(&_factory, QORTopData(nullptr, &journal), open);
    QORListPtrQOREdge border;
    // The sides of the face taken away are the border of the hole, handed over in their order
    // round it.
    for (const Side& side : sides) border.Append(side.edge);
    fill.SetBorderEdges(border);
    Run(ioTally, "face " + std::to_string(face->GetPersistentTag()), fill, {open}, [&](QORBody* closed) -> std::string {
      if (!closed) return "no result";
      if (const int left = fill.GetUnfilledBorderEdges().Size()) return std::to_string(left) + " borders stay open";
      // What the shell gained in area is compared with the old face; the surface within the border
      // may differ as long as that agrees.
      return AreaWrong(Measures::Area(closed) - Measures::Area(open), Measures::Area(face));
    });
    return true;
  });
}

using Operation = std::pair<std::string, void (Trial::*)(Tally&)>;
// The names are those of the command line and the headings of the columns, and the order here is
// that of the columns.
const Operation kOperations[] = {{"out", &Trial::Out},   {"in", &Trial::In},   {"thick", &Trial::Thick},
                                 {"grow", &Trial::Grow}, {"lay", &Trial::Lay}, {"blend", &Trial::Blend},
                                 {"fill", &Trial::Fill}};

/// The work of one process: prints its tally, then what is wrong.
void RunOne(const std::string& iPath, const std::string& iOperation, double iPercent) {
  Trial trial(iPath, iPercent);
  Tally tally;
  for (const auto& [name, operation] : kOperations)
    if (name == iOperation) (trial.*operation)(tally);
  // RunInProcess reads this line back, so both formats have to change together. What is wrong
  // starts on the line after it.
  std::printf("tally %d %d %d %.2f\n%s", trial.CountFaces(), tally.right, tally.trials, tally.seconds,
              tally.faults.c_str());
}

// One worker fills a job and the main thread reads it. The promise cannot be copied, and it keeps
// the two apart: faces and tally may be read only once it is fulfilled.
struct Job {
  Job(const std::string& iPath, const std::string& iOperation, const std::string& iPercent)
      : path(iPath), operation(iOperation), percent(iPercent) {}
  std::string path, operation, percent;
  int faces = 0;
  Tally tally;
  std::promise<void> done;
};

void RunInProcess(Job& ioJob) {
  // The program starts itself again, so a crash or an endless loop costs one operation on one part
  // and not the whole table.
  static const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  const std::string limit = std::to_string(kMostSeconds);
  const std::string command =
      "timeout " + limit + " '" + self + "' -one '" + ioJob.path + "' " + ioJob.operation + " " + ioJob.percent;
  FILE* const pipe = popen(command.c_str(), "r");
  std::string text;
  // Reads until the process closes its output, so that it cannot block on a full pipe.
  for (int c; (c = std::fgetc(pipe)) != EOF;) text.push_back(char(c));
  pclose(pipe);
  // Other output may come before the tally, so its start is searched for.
  const size_t start = text.find("tally ");
  Tally& tally = ioJob.tally;
  if (start != std::string::npos && std::sscanf(text.c_str() + start, "tally %d %d %d %lf", &ioJob.faces, &tally.right,
                                                &tally.trials, &tally.seconds) == 4) {
    tally.faults = text.substr(text.find('\n', start) + 1);
  } else {
    // Without a full tally the operation counts as one failed trial that took all of the time
    // allowed; the number of faces stays 0.
    tally = {1, 0, double(kMostSeconds), "  a crash, or no end within " + limit + " s\n"};
  }
  // Comes last, since from here on the main thread reads the job.
  ioJob.done.set_value();
}

std::vector<std::string> ListParts() {
  std::vector<std::string> parts = Parts::List();
  if (parts.empty() || std::getenv("HALVO_PARTS")) return parts;
  const std::string more = std::filesystem::path(parts[0]).parent_path() / "../more-parts";
  // The second listing finds the neighbouring folder through this variable. It is set before the
  // workers start, as changing the environment while other threads read it is not safe.
  setenv("HALVO_PARTS", more.c_str(), 1);
  const std::vector<std::string> others = Parts::List();
  parts.insert(parts.end(), others.begin(), others.end());
  return parts;
}

}  // namespace

int main(int iCount, char** iArguments) {
  // This is the call that RunInProcess makes: it does a single operation and leaves before any
  // table is printed.
  if (iCount == 5 && !std::strcmp(iArguments[1], "-one"))
    return RunOne(iArguments[2], iArguments[3], std::atof(iArguments[4])), 0;
  std::vector<std::string> wanted(iArguments + std::min(iCount, 2), iArguments + iCount);
  std::string percent = "0.5";
  // A last argument that reads as a positive number is the distance and leaves the list. From ""
  // out in 1 come the operations out and in, and 1 percent.
  if (!wanted.empty() && std::atof(wanted.back().c_str()) > 0) percent = wanted.back(), wanted.pop_back();
  std::vector<Job> jobs;
  for (const std::string& path : ListParts()) {
    const std::string part = std::filesystem::path(path).stem();
    if (iCount > 1 && part.find(iArguments[1]) == std::string::npos) continue;
    // The jobs of one part follow each other in the order of the columns, on which the printing
    // below relies.
    for (const auto& [name, operation] : kOperations)
      if (wanted.empty() || std::ranges::count(wanted, name)) jobs.emplace_back(path, name, percent);
  }
  std::atomic<size_t> next = 0;
  // Declared after the jobs and the counter, so that the threads are joined before these are
  // destroyed. The list of jobs must not grow from here on, as the workers hold references into
  // it.
  std::vector<std::jthread> threads;
  for (int i = 0; i < kProcesses; i++)
    threads.emplace_back([&] {
      // The atomic step hands a job to one worker only, and each worker waits for its process
      // before it takes the next.
      for (size_t k; (k = next++) < jobs.size();) RunInProcess(jobs[k]);
    });

  std::map<std::string, Tally> sums;
  std::string faults;
  auto print = [](const Tally& tally) {
    std::printf("%8s%8.2f", (std::to_string(tally.right) + "/" + std::to_string(tally.trials)).c_str(), tally.seconds);
    std::fflush(stdout);
  };
  std::printf("%-24s%6s", "part", "faces");
  for (const auto& [name, operation] : kOperations)
    if (wanted.empty() || std::ranges::count(wanted, name)) std::printf("%8s%8s", name.c_str(), "s");
  for (size_t i = 0; i < jobs.size(); i++) {
    Job& job = jobs[i];
    // Waits in the order of the table, not in that of finishing; a later job may be done long
    // before it is printed.
    job.done.get_future().wait();
    const std::string part = std::filesystem::path(job.path).stem();
    // A new path starts a new row, with the number of faces from the first job of that part. The
    // name is cut to 23 characters to leave a space in its column.
    if (!i || job.path != jobs[i - 1].path) std::printf("\n%-24s%6d", part.substr(0, 23).c_str(), job.faces);
    print(job.tally);
    Tally& sum = sums[job.operation];
    sum.right += job.tally.right, sum.trials += job.tally.trials, sum.seconds += job.tally.seconds;
    if (!job.tally.faults.empty()) faults += part + ", " + job.operation + "\n" + job.tally.faults;
  }
  std::printf("\n%-30s", "all");
  // Goes through the operations and not the map, which would sort the sums by name and put them
  // under the wrong headings.
  for (const auto& [name, operation] : kOperations)
    if (sums.count(name)) print(sums[name]);
  std::printf("\n\n%s", faults.c_str());
}
