/*
 * Builds a graph of the supports that touch, with the convexity between them, and answers
 * questions about it. Compute fixes the order: FillSupportGraph numbers the supports and links
 * those with a common border edge, BridgeSelectedSupports links the partners of selected supports
 * with each other, and WarnOfFacingPlanes walks the resulting links in search of planes that are
 * too close. Links are stored per support, at its number less one. Their key is 1 or -1 for one
 * convexity throughout and 0 where none can be named. The questions read this table and so depend
 * on Compute having run.
 */
#include "AutoBase/SupportConnexion.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <unordered_map>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Support.h"
#include "Geometry/Surfaces.h"
#include "Operators/FilletResolution.h"
#include "Operators/Intersect.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineSupportConnexion, QOROracleObject);

using Connexion = QORAutoBasePolyLineSupportConnexion;
using Support = QORAutoBasePolyLineSupport;

/// Supports that were linked before keep their convexity when they are linked across a third one.
static constexpr short QORVUXVersionLevel_Fillet_R17SP5 = 3001;
/// Planes that face each other closely are told.
static constexpr short QORVUXVersionLevel_Fillet_R18SP5 = 4002;

QORAutoFilletRadiusData::QORAutoFilletRadiusData(QOREdge* iEdge, double iRadius)
    : _edge(iEdge), _tag(iEdge ? iEdge->GetPersistentTag() : 0), _radius(iRadius) {}

// The radius depends on the convexity alone, yet both supports must be given. A key of 0 has no
// radius here and has to be settled by the caller beforehand.
double QORAutoFilletRadiiSpecification::GetRadius(const Support* iFirst, const Support* iSecond, int iConvexity) const {
  QORVUXCheck(iFirst), QORVUXCheck(iSecond);
  if (iConvexity != 1 && iConvexity != -1) QORVUXnull("a convexity is +1 or -1");
  return iConvexity > 0 ? _convex : _concave;
}

Connexion::QORAutoBasePolyLineSupportConnexion(QORTopOracle* iOracle, const QORAutoFilletRadiiSpecification* iRadii)
    : QOROracleObject(iOracle), _radii(iRadii) {}
Connexion::~QORAutoBasePolyLineSupportConnexion() = default;

// ------------------------------------------------------------------ groups

int QORAutoFilletPolyLineSupportGroup::FindGroup(const Supports& iSupports, bool iExact) const {
  // A group that holds all the supports also holds the first, so looking through the groups of
  // that one is enough. An empty list finds nothing and gives 0, which is no valid group number.
  const auto groups = iSupports.Size() ? _groupsOf.find(iSupports[1]) : _groupsOf.end();
  if (groups == _groupsOf.end()) return 0;
  for (const int number : groups->second) {
    const Supports& group = GetGroup(number);
    // With one group {A, B, C}, the list {A, B} finds it, but not when iExact asks for equal size
    // as well.
    if ((!iExact || group.Size() == iSupports.Size()) &&
        std::ranges::all_of(iSupports, [&](const Support* one) { return group.Locate(one) > 0; }))
      return number;
  }
  return 0;
}

const QORAutoFilletPolyLineSupportGroup::Supports& QORAutoFilletPolyLineSupportGroup::GetGroup(int iNumber) const {
  if (iNumber < 1 || iNumber > GetNumberOfGroups()) QORRaiseBadPosition(__LINE__);
  return _groups[size_t(iNumber) - 1];
}

void QORAutoFilletPolyLineSupportGroup::AddGroup(const Supports& iSupports) {
  if (FindGroup(iSupports, true)) return;
  _groups.push_back(iSupports);
  // The group is already stored at this point, so the number of groups is also the number of the
  // new one, counted from 1.
  for (const Support* one : iSupports) _groupsOf[one].push_back(GetNumberOfGroups());
}

// ------------------------------------------------------------------ questions

const std::vector<Connexion::Link>& Connexion::LinksOf(const Support* iSupport) const {
  // Numbers start at 1 and the table at 0. Until FillSupportGraph has sized the table, no number
  // passes this check.
  const int number = QORVUXCheck(iSupport)->GetNumber();
  if (number < 1 || size_t(number) > _links.size()) QORVUXnull("the support belongs to another shell");
  return _links[size_t(number) - 1];
}

QORAutoFilletFaceLink* Connexion::GetConnection(const Support* iFirst, const Support* iSecond) const {
  for (const Link& link : LinksOf(iFirst))
    if (link.partner == QORVUXCheck(iSecond)->GetNumber()) return link.data.get();
  return nullptr;
}
void Connexion::GetConnectedSupports(const Support* iSupport, QORListPtrQORAutoBasePolyLineSupport& ioSupports,
                                     short iKey) const {
  // A key of 0 on either side matches: iKey 0 asks for all partners, and a link of mixed convexity
  // answers to both signs. A support that is linked to itself turns up among its own partners.
  for (const Link& link : LinksOf(iSupport))
    if (!iKey || !link.data->GetKey() || link.data->GetKey() == iKey) ioSupports.Append(_supports[link.partner]);
}
void Connexion::GetConnectedSupportsAndKeys(const Support* iSupport, QORListPtrQORAutoBasePolyLineSupport& ioSupports,
                                            QORRawCollint& ioKeys) const {
  // Both lists grow together, so the key of a partner stands at the same distance from the end as
  // the partner itself.
  for (const Link& link : LinksOf(iSupport)) {
    ioSupports.Append(_supports[link.partner]);
    ioKeys.Append(link.data->GetKey());
  }
}

// ------------------------------------------------------------------ the graph

QORAutoFilletFaceLink* Connexion::AddLink(int iFrom, int iTo, int iKey, double iFirst, double iSecond) {
  // Makes one direction only; callers add the opposite link themselves.
  auto data = std::make_unique<QORAutoFilletFaceLink>();
  data->SetKey(iKey);
  // A negative radius means that none was given for this link, and the general one takes its
  // place. Zero counts as given.
  data->SetFirstRadius(iFirst >= 0 ? iFirst : QORVUXCheck(_radii)->GetConvexRadius());
  data->SetSecondRadius(iSecond >= 0 ? iSecond : QORVUXCheck(_radii)->GetConcaveRadius());
  std::vector<Link>& links = _links[size_t(iFrom) - 1];
  links.push_back({iTo, std::move(data)});
  // The data is held by pointer, so the returned address stays good when more links make the
  // vector grow.
  return links.back().data.get();
}

// Turns each vertex into the group of supports whose faces meet there. Several vertices with the
// same supports leave a single group, as AddGroup looks for an exact match first. Every face
// around the vertex must carry its support attribute.
void Connexion::RecordVertices(QORAutoBaseAtomicOperation* iOperation, const QORListPtrQORVertex& iVertices) {
  QORBody* const skin = iOperation->GetSkinRepresentation()->GetBody(GetOracle()->GetThreadContext());
  for (QORVertex* vertex : iVertices) {
    QORListPtrQORAutoBasePolyLineSupport supports;
    QORRadialIterator around(vertex, skin);
    while (QORCell* const cell = around.Next())
      if (QORFace* const face = cell->CastToFace()) supports.AppendUnique(Support::GetSupportOfCell(face));
    _vertexGroups.AddGroup(supports);
  }
}

// Links two supports once for all the edges they share, in both directions. Edges whose convexity
// is neither 1 nor -1 make no link and are handed back in ioUndecided for the caller to report.
void Connexion::FillSupportGraph(QORAutoBaseAtomicOperation* iOperation, bool iWithVertices,
                                 QORPersistentBody* iRadiiBody, QORListPtrQOREdge& ioUndecided) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORShell* const shell = QORVUXCheck(iOperation->GetShell(context));
  QORBody* const body = QORVUXCheck(iOperation->GetSkinRepresentation()->GetBody(context));
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const bool multiRadius = QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_MultiRadius);

  const int count = iOperation->GetNumberOfPolyLineSupports();
  // The place in this list is the number by which links name their partner, so the order of the
  // operation must be kept.
  for (int i = 1; i <= count; i++) _supports.Append(iOperation->GetPolyLineSupportAt(i));
  _links.resize(size_t(count));

  // Convexity needs two faces. An edge for which the shell does not give exactly two is traced and
  // then passed over, without stopping the graph.
  const auto sharpnessOf = [&](QOREdge* iEdge, QORTopSharpness& oSharpness) {
    QORFace* faces[2];
    if (QORTopTools::GetBnddFacesOnShell(iEdge, shell, body, faces, 2) != 2) {
      AutoFilletTrace("QORAutoBasePolyLineSupport::FillSupportGraph: Incoherency detected");
      return false;
    }
    TopologicalBasic::GetGlobalSharpness(configuration, iEdge, faces[0], faces[1], oSharpness, nullptr, shell);
    return true;
  };

  // Supports that share an edge, found by their edges: comparing each with each takes too long on large parts.
  std::unordered_map<const QOREdge*, std::vector<int>> supportsOf;
  for (int i = 1; i <= count; i++)
    for (QOREdge* edge : _supports[i]->GetBorderEdgesList()) supportsOf[edge].push_back(i);
  // Radii of single edges are given on another body. Those at the border of each support, in order.
  std::vector<std::vector<int>> radiiOf(size_t(count) + 1);
  if (multiRadius && _edgeRadii.Size() && iRadiiBody) {
    std::unordered_map<const QOREdge*, std::vector<int>> ranks;
    // An edge may have been given more than one radius, hence a list of ranks for each.
    for (int i = 1; i <= _edgeRadii.Size(); i++) ranks[_edgeRadii[i].GetEdge()].push_back(i);
    for (int i = 1; i <= count; i++) {
      QORListPtrQOREdge border;
      _supports[i]->ComputeBorderEdges(iRadiiBody, border);
      std::vector<int>& own = radiiOf[size_t(i)];
      for (QOREdge* edge : border)
        if (const auto found = ranks.find(edge); found != ranks.end())
          own.insert(own.end(), found->second.begin(), found->second.end());
      // The binary search below needs sorted ranks. The order also decides between radii: where
      // several apply to the same convexity, the one given last overwrites the others.
      std::ranges::sort(own);
    }
  }

  for (int i = 1; i <= count; i++) {
    // Ordered by number, so links are made in the same order on every run; the unordered map above
    // is just looked up and never walked.
    std::map<int, QORListPtrQOREdge> partners;  // with the edges that they share
    for (QOREdge* edge : _supports[i]->GetBorderEdgesList())
      for (int j : supportsOf[edge])
        if (j > i) partners[j].Append(edge);
    for (const auto& [j, shared] : partners) {
      QORListPtrQORVertex ends;
      if (iWithVertices) {
        QORPersistentUtilities::FindSetOfEdgesBoundingVertices(shared, ends);
        RecordVertices(iOperation, ends);
      }

      // Left at -1, a radius is replaced by the general one in AddLink.
      double radii[2] = {-1, -1};  // convex, concave
      for (const int rank : radiiOf[size_t(i)]) {
        // A radius belongs to this pair only if its edge lies on the border of both supports.
        if (!std::ranges::binary_search(radiiOf[size_t(j)], rank)) continue;
        // The edge with the radius is from the other body and is not compared with the shared
        // ones. The first shared edge whose sharpness can be found tells which of the two radii is
        // meant.
        for (QOREdge* edge : shared) {
          QORTopSharpness sharpness;
          if (!sharpnessOf(edge, sharpness)) continue;
          // A radius of 3 at a convexity of -1 gives {-1, 3}: the general convex radius and 3 for
          // the concave one.
          radii[sharpness.convexity == -1] = _edgeRadii[rank].GetRadius();
          break;
        }
      }

      QORAutoFilletFaceLink* links[2] = {};  // from either side
      for (QOREdge* edge : shared) {
        QORTopSharpness sharpness;
        if (!sharpnessOf(edge, sharpness)) continue;
        if (sharpness.convexity != 1 && sharpness.convexity != -1) {
          ioUndecided.AppendUnique(edge);
        } else if (!links[0]) {
          // The first edge with a clear convexity makes the links; later ones can only confirm the
          // key or clear it.
          links[0] = AddLink(i, j, sharpness.convexity, radii[0], radii[1]);
          links[1] = AddLink(j, i, sharpness.convexity, radii[0], radii[1]);
          _hasLinks = true;
        } else if (links[0]->GetKey() != sharpness.convexity) {
          // Convexities 1, 1, -1 along the shared edges start with key 1 and end with 0. It stays
          // 0 from there on, as the links exist and are not made anew.
          for (QORAutoFilletFaceLink* link : links) link->SetKey(0);
        }
      }
    }
    // A segmented support can also meet itself. One link is enough here because both directions
    // are the same, and key 0 leaves the convexity open.
    if (_supports[i]->GetAsAutoFilletSupport() && _supports[i]->GetMaxSegmentationIndex() > 0 &&
        QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle())) {
      AddLink(i, i, 0, -1, -1);
      _hasLinks = true;
    }
  }
}

// Treats a selected support as if it were not there: its partners are linked with one another
// directly. Links made for one selected support count as partners' links when a later one is
// handled, so the order of the supports matters.
void Connexion::BridgeSelectedSupports() {
  const bool resets = !QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R17SP5);
  // By the partner of one support at a time: round the body of a chip stand hundreds, and to look for each among the
  // links of each would take longer than all else.
  std::vector<QORAutoFilletFaceLink*> linked(_links.size() + 1);
  for (int i = 1; i <= _supports.Size(); i++) {
    if (!_selected.Locate(_supports[i])) continue;
    // A copy is needed, since AddLink changes the tables while the pairs are being worked through.
    std::vector<std::pair<int, int>> partners;  // with their keys; new links do not count
    for (const Link& link : _links[size_t(i) - 1])
      if (link.partner != i) partners.emplace_back(link.partner, link.data->GetKey());
    std::sort(partners.begin(), partners.end());
    for (const auto& [j, keyOfJ] : partners) {
      const std::vector<Link>& links = _links[size_t(j) - 1];
      for (const Link& link : links) linked[size_t(link.partner)] = link.data.get();
      for (const auto& [k, keyOfK] : partners) {
        if (j == k) continue;
        // If a selected support has partners A and B with key 1 and C with key -1, A and B are
        // linked with 1, and C is linked to either with 0. Both loops run over all partners, so
        // each pair gets its two directions.
        const int key = keyOfJ == keyOfK ? keyOfJ : 0;
        if (QORAutoFilletFaceLink* const known = linked[size_t(k)]) {
          // Below that level a link that already exists loses its key when the way across the
          // selected support has another one.
          if (resets && key && key != known->GetKey()) known->SetKey(0);
        } else {
          AddLink(j, k, key, -1, -1);
        }
      }
      // Clears just the entries in use instead of the whole table, which has to be empty for the
      // next partner.
      for (const Link& link : links) linked[size_t(link.partner)] = nullptr;
    }
  }
}

// ------------------------------------------------------------------ planes that face each other

void Connexion::WarnOfFacingPlanes(QORAutoBaseAtomicOperation* iOperation) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORPersistentSkin* const skin = iOperation->GetSkinRepresentation();
  QORShell* const shell = iOperation->GetShell(context);
  // With radii 5 and 3 the limit is 10 less the resolution, so planes exactly 10 apart are not
  // reported.
  const double reach = 2 * std::max(QORVUXCheck(_radii)->GetConvexRadius(), _radii->GetConcaveRadius()) -
                       QORFilletResolution();  // just two radii are enough

  struct Plane {
    QORFace* face;
    QORMathPoint origin;
    QORMathVector normal;                     // in the shell
    std::optional<QORMathPoint> inside = {};  // the face: takes long to find, and few are asked
  };
  const auto planesOf = [&](Support* iSupport) {
    std::vector<Plane> planes;
    QORListPtrQORFace faces;
    QORPersistentFace::GetListPOfPersistentFacesRepresentation(context, iSupport->GetFaces(), skin, faces);
    for (QORFace* face : faces) {
      const auto* const surface = dynamic_cast<QORPlane*>(face->GetSurface());
      if (!surface) continue;
      Plane plane{face, {}, {}};
      surface->GetNormal(plane.origin, plane.normal);
      // A plane has the same normal everywhere, so any parameters will do. The call replaces the
      // normal of the surface by that of the face in the shell, which the test for opposite
      // directions relies on.
      QORSurParam place(0, 0, face->GetSurface());
      QORTopTools::EvalNormalOnShell(face, plane.normal, &place, shell);
      planes.push_back(plane);
    }
    return planes;
  };
  // Worked out once per support, because a support is met again with each of its links.
  std::vector<std::vector<Plane>> planes;
  for (Support* support : _supports) planes.push_back(planesOf(support));

  const QORTopologicalOperator positions(context->GetFactory(), QORTopData(GetOracle()->GetSoftwareConfiguration()));
  QORListPtrQORCell facing;
  for (size_t i = 0; i < _links.size(); i++)
    for (const Link& link : _links[i])
      for (Plane& a : planes[i])
        for (const Plane& b : planes[size_t(link.partner) - 1]) {
          // Cheap tests come first: the normals must be parallel and opposite, which also rules
          // out faces that lie in line with each other.
          if (a.face == b.face || a.normal * b.normal >= 0 || !a.normal.IsParallel(b.normal)) continue;
          // The distance is taken without its sign, so it does not matter which side of the first
          // plane the second lies on.
          if (std::abs((b.origin - a.origin) * a.normal) > reach) continue;
          // The foot of a point of one must lie on the other.
          if (!a.inside && a.face->GetReferencePoint(a.inside.emplace()) < 0) continue;
          // From (1, 2, 0) to a plane through (0, 0, 4) with normal (0, 0, -1) the product is -4,
          // which gives the foot (1, 2, 4). This holds for normals of length 1.
          const QORMathPoint foot = *a.inside + b.normal * ((b.origin - *a.inside) * b.normal);
          QORSurParam place;
          if (!b.face->GetSurface()->GetParamOf(foot, place) || positions.CalculatePosition(b.face, place) == 1)
            continue;
          // Links run both ways, so each pair is tried again with the roles exchanged. A small
          // face before a large one can thus be found from its own point even if that of the large
          // face misses it; the lists must then not take a face twice.
          facing.AppendUnique(a.face), facing.AppendUnique(b.face);
        }
  if (!facing.Size()) return;
  QORVUXDiagnosis* const warning = QORCreateDiagnosis(QORAutoFacingFaces, context->GetFactory(), facing);
  GetOracle()->SendWarning(warning, 1);
  // The warning has been sent, and the reference held here is no longer needed.
  warning->Release();
}

// ------------------------------------------------------------------ all

void Connexion::Compute(QORPersistentBody* iBody, QORAutoBaseAtomicOperation* iOperation, bool iWithVertices,
                        QORPersistentBody* iRadiiBody) {
  QORListPtrQOREdge undecided;
  FillSupportGraph(QORVUXCheck(iOperation), iWithVertices, iRadiiBody, undecided);
  // With undecided edges the graph lacks links or keys, so nothing is bridged on top of it and an
  // error is attached instead.
  if (undecided.Size()) {
    QORVUXCheck(iBody);
    QORListPtrQORVUXDiagnosis diagnoses;
    diagnoses.Append(
        QORCreateDiagnosis(QORAutoUndecidedEdge, GetOracle()->GetThreadContext()->GetFactory(), undecided));
    auto* const error = new QORTopOpInError(QORAutoUndecidedEdge, "QORTopologicalOperators");
    error->SetDiagnosisList(diagnoses);
    GetOracle()->AttachError(error);
  } else {
    BridgeSelectedSupports();
  }
  // Comes last so that supports linked across a selected one are compared too. It also runs after
  // an error, on the links there are.
  if (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R18SP5)) WarnOfFacingPlanes(iOperation);
}
