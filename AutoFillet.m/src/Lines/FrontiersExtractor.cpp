#include "Lines/FrontiersExtractor.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Support.h"
#include "Geometry/Factory.h"
#include "Lines/FilletShell.h"
#include "Lines/PolyPointData.h"
#include "Meshes/PolyMesh.h"
#include "Meshes/Tessellation.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoConstantFilletTool.h"
#include "QORAutoFilletPolyhedron.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoFilletFrontiersExtractor, QORAutoBaseFrontiersExtractor);

using Extractor = QORAutoFilletFrontiersExtractor;
using Row = SkinLines::Row;
using Vertex = QORAutoBasePolyhedronVertexAttribute;

/// For all edges of a skin that have one radius and kind.
struct SkinBall {
  int convexity;
  double radius;
  std::vector<const Row*> rows;  // of these edges
  double reach;                  // of its centre from them, where it lies against both sides
  std::vector<bool> isBeyond;    // by the number of a skin: whether one of them leads there
};

namespace {

struct BallOnSkin : QORAutoBaseStructuringElement {
  BallOnSkin(const SkinBall& iBall, const QORMathPoint& iCentre) : ball(iBall), centre(iCentre) {}
  const SkinBall& ball;
  QORMathPoint centre;
};

struct BallCollision : QORAutoBaseCollision {
  explicit BallCollision(const SkinBall& iBall) : QORAutoBaseCollision(nullptr, nullptr), ball(iBall) {}
  const SkinBall& ball;
};

QORMathPoint CentreOn(const QORAutoBaseUVWContextSet& iPlaces, const SkinBall& iBall) {
  QORMathPoint point;
  QORMathVector inward;
  iPlaces.GetUVContext(1).GetMathPoint(point), iPlaces.GetUVContext(1).GetNormal(inward);
  return point + inward * (iBall.convexity * iBall.radius);
}

double DistanceTo(const QORMathPoint& iFrom, const QORMathPoint& iTo, const QORMathPoint& iPoint) {
  const QORMathVector way = iTo - iFrom;
  const double square = way.SquareNorm(), share = square > 0 ? std::clamp((iPoint - iFrom) * way / square, 0., 1.) : 0;
  return (iFrom + way * share).DistanceTo(iPoint);
}

QORMathPoint PointOf(const Vertex& iVertex) {
  QORMathPoint point;
  QORVUXCheck(iVertex.GetContextSet())->GetUVContext(1).GetMathPoint(point);
  return point;
}

struct SkinMesh : QORAutoBasePolyhedron {
  using QORAutoBasePolyhedron::QORAutoBasePolyhedron;
  Vertex* CreateVertexAttribute(const Vertex&, const Vertex&, bool, QORAutoBaseUVWContextSet* iPlaces) override {
    return new QORAutoFilletPolyhedronVertexAttribute(Vertex::NotExamined, iPlaces);
  }
  QORAutoBasePolyhedronTriangleAttribute* CreateTriangleAttribute(
      const QORAutoBasePolyhedronTriangleAttribute& iOfWhole) override {
    auto* const made = new QORAutoBasePolyhedronTriangleAttribute;
    made->SetState(iOfWhole.GetState());
    return made;
  }
};

constexpr double kFine = 0.05;  // of a radius: the sag of meshes

std::unique_ptr<SkinMesh> MeshOf(QORAutoBasePolyLineSupport& ioSkin, double iRadius) {
  QORTopOracle* const oracle = ioSkin.GetOracle();
  QORGeoFactory* const factory = oracle->GetThreadContext()->GetFactory();
  QORCldPolygon* const made = QORGeoFactoryProtected(factory).CreateCldPolygon();
  const double sag = kFine * iRadius;
  TesselateInCl(ioSkin.GetBody(oracle->GetThreadContext()), QORTessSettings(sag, 0, QORPI / 8, 0, 2, 3, ""), made, 0, 1,
                0, nullptr, "");
  const QORVar<QORIPolyMesh> copy(QORPolyMeshImpl::New());
  copy->Release();
  auto mesh = std::make_unique<SkinMesh>(oracle, true, copy, 2 * sag);
  std::vector<int> numbers(size_t(made->GetMaxVertex()) + 1);
  for (int v = 1; v <= made->GetMaxVertex(); v++) {
    QORMathPoint position;
    if (!made->IsVertex(v)) continue;
    made->GetPosition(v, position);
    numbers[size_t(v)] = mesh->AddVertex(
        position, new QORAutoFilletPolyhedronVertexAttribute(
                      Vertex::NotExamined, QORAutoBaseUVWContextSet::CreateOnBoundary(
                                               oracle, made->GetVertexAttribute(v), ioSkin.GetShell())));
  }
  for (int t = 1, corners[3], number; t <= made->GetMaxTriangle(); t++) {
    if (!made->IsTriangle(t)) continue;
    made->GetTriangle(t, corners);
    copy->AddTriangle(numbers[size_t(corners[0])], numbers[size_t(corners[1])], numbers[size_t(corners[2])], number);
    mesh->GetTriangleAttributes().Set(number, new QORAutoBasePolyhedronTriangleAttribute);
  }
  QORAutoBasePolyhedron::DeleteAttributes(made);
  factory->Remove(made);
  return mesh;
}

}  // namespace

// ------------------------------------------------------------------ balls on a skin

class Extractor::Probe : public QORAutoBaseCollidable {
 public:
  Probe(QORTopOracle* iOracle, QORBody* iShell, const std::vector<QORMathBox>& iWhere, double iSag)
      : QORAutoBaseCollidable(iOracle), _shell(iShell) {
    QORAutoFilletPolyhedron facets(iShell, iWhere, iSag);
    for (size_t i = 0; i < facets.triangles.size(); i++)
      facets.triangles[i].surface =
          QORAutoBasePolyLineSupport::GetSupportOfCell(facets.attributes[i].face)->GetNumber();
    if (!facets.triangles.empty()) _facets = std::make_unique<QORTriangleTree>(std::move(facets.triangles));
  }

  void SetSkin(QORAutoBasePolyLineSupport& ioSkin, const std::vector<const Row*>& iRows) {
    _skin = &ioSkin;
    _balls.clear();
    for (const Row* row : iRows) {
      const FilletContact& contact = row->front();
      if (contact.radius == 0 || contact.convexity == 0) continue;
      auto ball = std::ranges::find_if(_balls, [&](const SkinBall& one) {
        return one.convexity == contact.convexity && one.radius == contact.radius;
      });
      if (ball == _balls.end()) ball = _balls.insert(ball, {contact.convexity, contact.radius, {}, 0, {}});
      ball->rows.push_back(row);
      for (const FilletContact& one : *row) ball->reach = std::max(ball->reach, one.centre.DistanceTo(one.onEdge));
      QORListPtrQORFace sides;
      TopologicalBasic::GetBnddFaces(contact.edge, _shell, sides);
      for (QORFace* side : sides) {
        const size_t number = size_t(QORAutoBasePolyLineSupport::GetSupportOfCell(side)->GetNumber());
        if (ball->isBeyond.size() <= number) ball->isBeyond.resize(number + 1);
        ball->isBeyond[number] = int(number) != ioSkin.GetNumber();
      }
    }
  }
  QORAutoBasePolyLineSupport& GetSkin() const { return *QORVUXCheck(_skin); }
  const std::vector<SkinBall>& GetBalls() const { return _balls; }

  /// Whether a ball enters a face beyond its edges, near these. Away from them it may meet the other side of a wall,
  /// where no fillet ends.
  bool Enters(const SkinBall& iBall, const QORMathPoint& iCentre) const {
    if (!_facets) return false;
    const double least = iBall.radius * (1 - kTouch);
    const QORMathVector around(least, least, least);
    bool enters = false;
    _facets->ForEachInBox(iCentre - around, iCentre + around, [&](const QORTriangleTree::Triangle& one) {
      enters = enters || (size_t(one.surface) < iBall.isBeyond.size() && iBall.isBeyond[size_t(one.surface)] &&
                          QORTriangleTree::GetClosest(one, iCentre).DistanceTo(iCentre) < least);
    });
    return enters && std::ranges::any_of(iBall.rows, [&](const Row* row) {
             for (size_t i = 0; i + 1 < row->size(); i++)
               if (DistanceTo((*row)[i].onEdge, (*row)[i + 1].onEdge, iCentre) <= iBall.reach) return true;
             return false;
           });
  }
  std::vector<const SkinBall*> FindEntering(const QORAutoBaseUVWContextSet& iPlaces) const {
    std::vector<const SkinBall*> balls;
    for (const SkinBall& ball : _balls)
      if (Enters(ball, CentreOn(iPlaces, ball))) balls.push_back(&ball);
    return balls;
  }
  bool CollideWith(QORAutoBaseStructuringElement* iElement, QORListPtrQORAutoBaseCollision& ioCollisions,
                   bool) override {
    const auto& one = static_cast<const BallOnSkin&>(*iElement);
    if (!Enters(one.ball, one.centre)) return false;
    ioCollisions.Append(new BallCollision(one.ball));
    return true;
  }

 private:
  static constexpr double kTouch = 1e-6;  // of a radius
  QORBody* _shell;
  std::unique_ptr<QORTriangleTree> _facets;  // the surface of a triangle is the number of its skin
  QORAutoBasePolyLineSupport* _skin = nullptr;
  std::vector<SkinBall> _balls;
};

Extractor::QORAutoFilletFrontiersExtractor(QORAutoBaseAtomicOperation* iShell, const QORAutoConstantFilletTool& iTool)
    : QORAutoBaseFrontiersExtractor(QORVUXCheck(iShell)->GetOracle(), iTool.GetMinRadius()),
      _shell(iShell),
      _tool(iTool) {}
Extractor::~QORAutoFilletFrontiersExtractor() = default;

int Extractor::CreateStructuringElements(int, Vertex& iAttribute, QORListPtrQORAutoBaseStructuringElement& ioElements,
                                         bool) {
  for (const SkinBall& ball : _probe->GetBalls())
    ioElements.Append(new BallOnSkin(ball, CentreOn(*QORVUXCheck(iAttribute.GetContextSet()), ball)));
  return 0;
}

// ------------------------------------------------------------------ where fillets end on the mesh

bool Extractor::MustSplitEdge(const Vertex& iFirst, const Vertex& iSecond, int, int) {
  return iFirst.GetState() == Vertex::Colliding && iSecond.GetState() == Vertex::Colliding &&
         PointOf(iFirst).DistanceTo(PointOf(iSecond)) > GetRefinement();
}

/// Halves the way between them: each half goes on to the end that other balls take away.
bool Extractor::ComputeEdgeSplit(const Vertex& iFirst, const Vertex& iSecond, int, int, QORAutoBaseCollidable&,
                                 QORAutoBaseUVWContextSet*& oContexts) {
  constexpr int kHalvings = 8;
  oContexts = nullptr;
  const auto* const from = QORVUXCheck(iFirst.GetContextSet());
  const auto* const to = QORVUXCheck(iSecond.GetContextSet());
  const std::vector<const SkinBall*> first = _probe->FindEntering(*from), second = _probe->FindEntering(*to);
  const auto share = [](const auto& some, const auto& others) {
    return std::ranges::any_of(some, [&](const SkinBall* one) { return std::ranges::count(others, one) > 0; });
  };
  double least = 0, most = 1;
  for (int i = 0; i < kHalvings && !share(first, second); i++) {
    const double middle = (least + most) / 2;
    std::unique_ptr<QORAutoBaseUVWContextSet> places(QORAutoBaseUVWContextSet::CreateBarycenter(
        *from, 1 - middle, *to, middle, GetOracle(), kFine * _tool.GetMinRadius()));
    if (!places) return false;
    const std::vector<const SkinBall*> there = _probe->FindEntering(*places);
    if (there.empty()) return oContexts = places.release(), true;
    const bool isLikeFirst = share(there, first);
    if (isLikeFirst == share(there, second)) return false;
    (isLikeFirst ? least : most) = middle;
  }
  return false;
}

/// By halving, as a ball does not sink in evenly where it has met two faces.
double Extractor::ComputeMovableUnmovableWeights(const Vertex& iMovable, const Vertex& iUnmovable,
                                                 const SkinBall*& oBall) const {
  constexpr int kHalvings = 8;
  const double tolerance = kFine * _tool.GetMinRadius();
  const auto *const taken = QORVUXCheck(iMovable.GetContextSet()), *const left =
                                                                       QORVUXCheck(iUnmovable.GetContextSet());
  oBall = &static_cast<const BallCollision*>(QORVUXCheck(iMovable.GetCollisions()[1]))->ball;
  double least = 0, most = 1;
  for (int i = 0; i < kHalvings; i++) {
    const double middle = (least + most) / 2;
    const std::unique_ptr<QORAutoBaseUVWContextSet> places(
        QORAutoBaseUVWContextSet::CreateBarycenter(*taken, middle, *left, 1 - middle, GetOracle(), tolerance));
    if (!places) break;
    const std::vector<const SkinBall*> balls = _probe->FindEntering(*places);
    (balls.empty() ? least : most) = middle;
    if (!balls.empty()) oBall = balls[0];
  }
  return (least + most) / 2;
}

int Extractor::CreateFrontierVertex(QORAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iOnBorder,
                                    bool iWeighted) {
  if (!iWeighted) return ioPolyhedron.ComputeVertexContexts(iFirst, .5, iSecond, .5, iOnBorder, true);
  const Vertex &first = ioPolyhedron.GetVertexAttributes()[iFirst],
               &second = ioPolyhedron.GetVertexAttributes()[iSecond];
  const bool isMovable = first.GetState() == Vertex::Colliding;
  const SkinBall* ball = nullptr;
  const double share = ComputeMovableUnmovableWeights(isMovable ? first : second, isMovable ? second : first, ball);
  const double weight = isMovable ? share : 1 - share;
  const int made = ioPolyhedron.ComputeVertexContexts(iFirst, weight, iSecond, 1 - weight, iOnBorder, true);
  if (made) ioPolyhedron.GetVertexAttributes()[made].GetAsAutoFilletAttribute()->ends = ball;
  return made;
}

QORAutoBasePolyLineSupport* Extractor::CreateFrontierData(const Vertex&, const Vertex&, Vertex&) {
  return &_probe->GetSkin();
}

/// The ball has left an exact contact there, unless it has met a face beyond its edges elsewhere.
QORAutoBaseFrontierNode* Extractor::CreateFrontierNode(QORAutoBasePolyLineSupport*, const Vertex&, const Vertex&,
                                                       Vertex& ioBetween) {
  constexpr double kOff = 3 * kFine;  // of a radius: by the sag of both meshes, and between vertices
  const SkinBall& ball = *QORVUXCheck(ioBetween.GetAsAutoFilletAttribute()->ends);
  const QORAutoBaseUVContext& place = ioBetween.GetContextSet()->GetUVContext(1);
  const QORMathPoint point = PointOf(ioBetween);
  FilletContact contact = SkinLines::FindNearest(ball.rows, point);
  if (contact.at.point.DistanceTo(point) > kOff * ball.radius) {
    contact.isInCorner = true;
    contact.at.face = place.GetFace(), contact.at.place.Set(place.GetU(), place.GetV());
    contact.at.point = point, place.GetNormal(contact.at.normal);
  }
  return new QORAutoFilletFrontierNode(contact, place.GetOrientation());
}

/// What the ball of an edge has drawn from one place to another, without these.
static void AppendRowBetween(const std::vector<const Row*>& iRows, const FilletContact& iFrom, const FilletContact& iTo,
                             std::vector<FilletContact>& ioLine) {
  for (const Row* row : iRows) {
    if (row->front().edge != iFrom.edge || row->front().side != iFrom.side) continue;
    std::vector<FilletContact> between;
    for (const FilletContact& one : *row)
      if ((one.share - iFrom.share) * (one.share - iTo.share) < 0) between.push_back(one);
    if (!between.empty() && (between.front().share < between.back().share) != (iFrom.share < iTo.share))
      std::ranges::reverse(between);
    ioLine.insert(ioLine.end(), between.begin(), between.end());
  }
}

/// A frontier has a place on each side of the mesh that it crosses. Of those along one edge the first and the last
/// stay: between them its ball has drawn the line.
static std::vector<FilletContact> DrawAlongRows(const std::vector<FilletContact>& iPlaces,
                                                const std::vector<const Row*>& iRows) {
  std::vector<FilletContact> line;
  for (size_t i = 0; i < iPlaces.size(); i++) {
    const FilletContact& from = iPlaces[i];
    line.push_back(from);
    const auto goesOn = [&](const FilletContact& one) {
      return !one.isInCorner && !from.isInCorner && one.edge == from.edge && one.side == from.side;
    };
    size_t last = i;
    while (last + 1 < iPlaces.size() && goesOn(iPlaces[last + 1])) last++;
    if (last == i) continue;
    AppendRowBetween(iRows, from, iPlaces[last], line);
    line.push_back(iPlaces[last]);
    i = last;
  }
  return line;
}

std::vector<SkinLine> Extractor::ProbeSkin(QORAutoBasePolyLineSupport& ioSkin, const SkinLines& iLines) {
  const std::vector<const Row*> rows = iLines.GetRows(&ioSkin);
  _probe->SetSkin(ioSkin, rows);
  const std::unique_ptr<SkinMesh> mesh = MeshOf(ioSkin, _tool.GetMinRadius());
  while (RunFirstPass(*mesh, *_probe) > 0) {
  }
  RunRepeatedPass(*mesh, *_probe, false, false);
  CleanMarks(*mesh);
  RunTrianglePass(*mesh, *_probe);
  QORListPtrQORAutoBaseFrontier frontiers;
  BuildFrontiers(*mesh, *_probe, frontiers);
  std::vector<SkinLine> lines;
  for (QORAutoBaseFrontier* frontier : frontiers) {
    const std::unique_ptr<QORAutoBaseFrontier> owned(frontier);
    std::vector<FilletContact> places;
    for (const QORAutoBaseFrontierNode* node : frontier->GetNodes())
      places.push_back(static_cast<const QORAutoFilletFrontierNode*>(node)->GetContact());
    lines.push_back({&ioSkin, frontier->IsClosed(), DrawAlongRows(places, rows)});
  }
  return lines;
}

/// Their lines take the place of those that cross.
void Extractor::ProbeCrowdedSkins(const SkinLines& iSkins, std::vector<SkinLine>& ioLines) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  const auto isCrowded = [](const Row* row) {
    return std::ranges::any_of(*row, [](const FilletContact& one) { return one.across.room < 1; });
  };
  std::vector<QORAutoBasePolyLineSupport*> crowded;
  std::vector<QORMathBox> where;  // balls may be
  for (int i = 1; i <= _shell->GetNumberOfPolyLineSupports(); i++) {
    QORAutoBasePolyLineSupport* const skin = _shell->GetPolyLineSupportAt(i);
    // On one that meets itself a ball always enters the skin.
    if (skin->HasSharpEdges() || std::ranges::none_of(iSkins.GetRows(skin), isCrowded)) continue;
    crowded.push_back(skin);
    where.emplace_back();
    skin->GetBody(context)->GetBox(where.back());
    where.back().Inflate(2 * _tool.GetMaxRadius());
  }
  if (crowded.empty()) return;
  _probe = std::make_unique<Probe>(GetOracle(), _shell->GetSkinRepresentation()->GetBody(context), where,
                                   kFine * _tool.GetMinRadius());
  for (QORAutoBasePolyLineSupport* skin : crowded) {
    GetOracle()->CheckForInterruption();
    std::vector<SkinLine> left;
    if (QORTry([&] { left = ProbeSkin(*skin, iSkins); })) {
      Trace(("~@@~ FrontiersExtractor skin " + std::to_string(skin->GetNumber()) + " failed").c_str());
      continue;
    }
    std::erase_if(ioLines, [&](const SkinLine& line) { return line.support == skin; });
    ioLines.insert(ioLines.end(), left.begin(), left.end());
  }
}

// ------------------------------------------------------------------ all skins

void Extractor::ExtractFrontiers(QORAutoBaseProgressBar*, QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  GetOracle()->CheckForInterruption();
  QORShell* const shell = _shell->GetShell(GetOracle()->GetThreadContext());
  std::vector<std::pair<int, QORAutoBaseFrontier*>> frontiers;  // with the numbers of their skins
  const auto add = [&](const SkinLine& line) {
    QORListPtrQORAutoBaseFrontierNode nodes;
    constexpr size_t kLeast = 8;          // nodes of a line, where it has as many contacts
    const FilletContact* last = nullptr;  // with a node
    for (const FilletContact& contact : line.contacts) {
      // Bends are drawn finely, but a few nodes on each tell what runs there.
      const FilletContact* const next = &contact == &line.contacts.back() ? nullptr : &contact + 1;
      const auto isAlike = [&](const FilletContact* other) {
        return other && other->edge == contact.edge && other->at.status == contact.at.status;
      };
      if (_tool.DrawsOnly() && isAlike(last) && isAlike(next) &&
          size_t(&contact - last) <= line.contacts.size() / kLeast) {
        nodes[nodes.Size()]->AddPlaceBehind({contact.at.point, contact.at.normal});
        continue;
      }
      last = &contact;
      short inShell = 1;
      shell->GetOrientation(contact.at.face, inShell);
      nodes.Append(new QORAutoFilletFrontierNode(contact, inShell));
    }
    frontiers.emplace_back(line.support->GetNumber(), new QORAutoBaseFrontier(line.isClosed, line.support, nodes));
  };
  SkinLines skins(*_shell, _tool);
  if (_tool.ProbesSkins() && !_tool.UsesBlends()) {
    std::vector<SkinLine> lines;
    skins.Draw(false, [&](SkinLine&& line) { lines.push_back(std::move(line)); });
    ProbeCrowdedSkins(skins, lines);
    std::ranges::for_each(lines, add);
  } else {
    skins.Draw(_tool.UsesBlends(), add);
  }
  std::ranges::stable_sort(frontiers, {}, [](const auto& one) { return one.first; });
  for (const auto& [number, frontier] : frontiers) ioFrontiers.Append(frontier);
}
