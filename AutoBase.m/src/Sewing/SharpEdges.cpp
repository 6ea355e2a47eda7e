#include "AutoBase/SharpEdges.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "AutoBase/Debug.h"
#include "AutoBase/Utilities.h"
#include "Base/AtEnd.h"
#include "Geometry/CurveInterpolation.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Fillet.h"
#include "Operators/Split.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseSharpEdgeTreatment, QOROracleObject);

using Treatment = QORAutoBaseSharpEdgeTreatment;

bool Treatment::Lens::Touches(const Lens& iOther) const {
  return std::ranges::any_of(faces, [&](QORFace* face) { return std::ranges::count(iOther.faces, face) > 0; });
}

void Treatment::Run() {
  QORGeoFactory* const factory = QORVUXCheck(_body)->GetFactory();
  const QORAtEnd clean([&] {
    for (QORBody* body : _used) factory->Remove(body);
    _used.RemoveAll();
  });
  std::vector<std::vector<Lens>> groups;
  for (const Lens& lens : CreateLenses()) {
    std::vector<Lens> own{lens};
    std::erase_if(groups, [&](const std::vector<Lens>& group) {
      if (std::ranges::none_of(group, [&](const Lens& one) { return one.Touches(lens); })) return false;
      own.insert(own.end(), group.begin(), group.end());
      return true;
    });
    groups.push_back(std::move(own));
  }
  std::vector<QORAutoBasePatch> patches;
  for (std::vector<Lens>& group : groups) {
    GetOracle()->CheckForInterruption();
    patches.push_back(CreatePatch(group));
    if (!patches.back().isLeftOut || group.size() < 2) continue;
    // One that does not fit in must not cost the others.
    const auto rest =
        std::ranges::stable_partition(group, [&](const Lens& lens) { return !CreatePatch({lens}).isLeftOut; });
    for (const Lens& lens : rest) _untreated.Append(lens.edge);
    group.erase(rest.begin(), rest.end());
    patches.back() = CreatePatch(group);
  }
  std::vector<QORAutoBasePatch*> sound;
  for (QORAutoBasePatch& patch : patches)
    if (!patch.isLeftOut) sound.push_back(&patch);
  QORBody* const made =
      QORAutoBaseReplaceFaces(_body, sound, QORTopData(GetOracle()->GetSoftwareConfiguration(), _journal));
  if (made != _body) _result = made;
  for (size_t i = 0; i < groups.size(); i++)
    for (const Lens& lens : groups[i])
      if (patches[i].isLeftOut) _untreated.Append(lens.edge);
  if (!_untreated.Size()) return;
  QORVUXDiagnosis* const warning = QORCreateDiagnosis(QORAutoSharpEdgeLeft, factory, _untreated);
  GetOracle()->SendWarning(warning, 1);
  warning->Release();
}

QORBody* Treatment::Use(QORBody* iBody) {
  if (iBody) _used.AppendUnique(iBody);
  return iBody;
}

/// The edges at which two faces do not go on smoothly.
static QORListPtrQOREdge FindSharpEdges(QORFace* iFirst, QORFace* iSecond) {
  QORListPtrQORCell common;
  QORListPtrQOREdge sharp;
  iFirst->GetCommonCells(iSecond, 1, common);
  for (QORCell* edge : common) {
    QORTopSharpness sharpness;
    edge->CastToEdge()->GetSharpness(QORTopData(), iFirst, iSecond, sharpness);
    if (sharpness.kind == 1) sharp.Append(edge->CastToEdge());
  }
  return sharp;
}

std::vector<Treatment::Lens> Treatment::CreateLenses() {
  std::vector<Lens> lenses;
  for (int k = 1; k < _pairs.Size(); k += 2) {
    GetOracle()->CheckForInterruption();
    const QORListPtrQOREdge sharp = FindSharpEdges(_pairs[k], _pairs[k + 1]);
    Lens lens{sharp.Size() == 1 ? sharp[1] : nullptr, {_pairs[k], _pairs[k + 1]}, {}, nullptr};
    QORListPtrQORCell beside;
    beside.Append(_pairs[k]), beside.Append(_pairs[k + 1]);
    if (QORBody* const ground = lens.edge ? CreateBody(beside) : nullptr; ground && CreateRibbonWires(ground, lens)) {
      QORBody* const skins[2] = {ground, ground};
      lens.blend = Use(QORAutoBaseCreateBlend(GetOracle(), nullptr, lens.borders, skins, false));
    }
    if (lens.blend)
      lenses.push_back(lens);
    else
      for (QOREdge* edge : sharp) _untreated.AppendUnique(edge);
  }
  return lenses;
}

QORBody* Treatment::CreateBody(const QORListPtrQORCell& iCells) {
  return Use(QORAutoBaseUtilities(GetOracle(), GetOracle()->GetThreadContext()).CreateBodyFromCellPack(iCells));
}

/// Of lenses that hang together by their faces. Tried on these faces alone, which takes much less time than on a part.
QORAutoBasePatch Treatment::CreatePatch(const std::vector<Lens>& iLenses) {
  QORAutoBasePatch patch;
  QORListPtrQORCell ground;
  for (const Lens& lens : iLenses) {
    patch.skins.Append(lens.blend);
    for (QORFace* face : lens.faces) patch.faces.AppendUnique(face), ground.AppendUnique(face);
  }
  for (QORFace* face : patch.faces) {
    QORBody* const rest = CutOff(face, iLenses);
    if (!rest) return patch.isLeftOut = true, patch;
    patch.skins.Append(rest);
  }
  patch.isLeftOut = iLenses.empty();
  if (QORBody* const whole = CreateBody(ground))
    Use(QORAutoBaseReplaceFaces(whole, {&patch}, QORTopData(GetOracle()->GetSoftwareConfiguration())));
  return patch;
}

/// What lenses leave of a face.
QORBody* Treatment::CutOff(QORFace* iFace, const std::vector<Lens>& iLenses) {
  QORListPtrQORCell face, covered, borders;
  face.Append(iFace);
  for (const Lens& lens : iLenses)
    for (const int side : {0, 1})
      if (lens.faces[side] == iFace) covered.Append(lens.edge), lens.borders[side]->GetCells(1, borders);
  QORBody* rest = nullptr;
  QORTry([&] {
    const std::unique_ptr<QORHybSplit> split(
        QORCreateTopSplitShellWithKeepRemove(_body->GetFactory(), QORTopData(GetOracle()->GetSoftwareConfiguration()),
                                             CreateBody(face), CreateBody(borders)));
    split->SetSelectedCells(covered, {});
    split->Run();
    rest = Use(split->GetResult());
  });
  return rest;
}

/// As wide as a fifth of the edge is long, or narrower where a face is.
bool Treatment::CreateRibbonWires(QORBody* iBody, Lens& ioLens) {
  const QORTopData data(GetOracle()->GetSoftwareConfiguration());
  QORGeoFactory* const factory = iBody->GetFactory();
  constexpr double kNarrow = 2;  // resolutions: borders that near become one
  QORCrvLimits limits;
  ioLens.edge->GetLimits(limits);
  QORCrvParam half;
  half.SetParam(.5, limits.GetLow(), limits.GetHigh());
  QORMathPoint middle, contacts[2];
  QORVUXCheck(ioLens.edge->GetCurve())->EvalPoint(half, middle);
  bool isFound = false;
  for (double width = ioLens.edge->GetLength() / 5; !isFound && width > kNarrow * factory->GetResolution(); width /= 2)
    if (QORTry([&] {
          const QORChordalFilletTool tool(GetOracle()->GetSoftwareConfiguration(), width);
          QORRibbonHomotopyVUX homotopy(factory, data, iBody, ioLens.edge, middle, &tool);
          homotopy.Run();
          isFound = homotopy.GetStatus() == 1;
          homotopy.GetPoints(contacts[0], contacts[1]);
          QORFace *first = nullptr, *second = nullptr;
          homotopy.GetFaces(first, second);
          if (first == ioLens.faces[1]) std::swap(contacts[0], contacts[1]);
        }))
      return false;
  for (const int side : {0, 1})
    if (isFound) ioLens.borders[side] = CreateProjectedCurve(ioLens.edge, ioLens.faces[side], contacts[side]);
  return ioLens.borders[0] && ioLens.borders[1];
}

/// From end to end of an edge over a place on one of its faces. In the parameters of the surface it swings out from the
/// edge like a parabola: so it never crosses it, however that bends.
QORBody* Treatment::CreateProjectedCurve(QOREdge* iEdge, QORFace* iFace, const QORMathPoint& iOver) {
  constexpr int kPieces = 8;
  QORSurface* const surface = QORVUXCheck(iFace->GetSurface());
  QORCrvParam from, to;
  QORPCurve* const course = iEdge->GetPCurve(iFace, 0, nullptr, &from, &to);
  QORSurParam over;
  if (!course || !surface->GetParamOf(iOver, over)) return nullptr;
  std::array<QORSurParam, kPieces + 1> places;
  for (int i = 0; i <= kPieces; i++) {
    QORCrvParam param;
    param.SetParam(double(i) / kPieces, from, to);
    if (!course->EvalUV(param, places[size_t(i)])) return nullptr;
  }
  const QORSurParam middle = places[kPieces / 2];
  double periods[2], way[2] = {over.GetU() - middle.GetU(), over.GetV() - middle.GetV()};
  surface->GetPeriod(periods[0], periods[1]);
  for (const int i : {0, 1})
    if (periods[i] > 0) way[i] = std::remainder(way[i], periods[i]);
  QORMathSetOfPointsND points(2, kPieces + 1);
  for (int i = 0; i <= kPieces; i++) {
    const double share = double(i) / kPieces, swing = 4 * share * (1 - share);
    const double place[2] = {places[size_t(i)].GetU() + swing * way[0], places[size_t(i)].GetV() + swing * way[1]};
    points.AddPoint(place);
  }
  QORBody* wire = nullptr;
  QORTry([&] {
    const std::unique_ptr<QORQuinticInterpolation> line(QORVUXCheck(QORCreateCrvQuinticInterpolation(points)));
    if (QORPCurve* const border = line->CreatePCurve(surface->GetFactory(), surface)) {
      QORCrvLimits limits;
      border->GetLimits(limits);
      wire = Use(QORAutoBaseUtilities(GetOracle(), GetOracle()->GetThreadContext())
                     .CreateBodyFromCurve(border, limits, 1, nullptr));
    }
  });
  return wire;
}
