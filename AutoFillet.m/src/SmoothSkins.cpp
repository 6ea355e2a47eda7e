#include "SmoothSkins.h"

#include <algorithm>
#include <numeric>

#include "SideFaces.h"
#include "Topology/JournalTools.h"

SmoothSkins::SmoothSkins(QORBody* iBody) {
  QORListPtrQORCell faces, edges;
  iBody->GetCells(2, faces);
  iBody->GetCells(1, edges);
  std::unordered_map<const QORFace*, int> rankOf;
  for (QORCell* face : faces) rankOf.emplace(face->CastToFace(), int(rankOf.size()));
  std::vector<int> next(rankOf.size());  // towards the first face of the skin
  std::iota(next.begin(), next.end(), 0);
  const auto firstOf = [&](QORFace* face) {
    int rank = rankOf.at(face);
    while (next[size_t(rank)] != rank) rank = next[size_t(rank)] = next[size_t(next[size_t(rank)])];
    return rank;
  };

  struct Sharp {
    QOREdge* edge;
    QORFace* sides[2];
    int convexity;
  };
  std::vector<Sharp> sharp;
  for (QORCell* cell : edges) {
    Sharp one{cell->CastToEdge(), {}, 0};
    if (!FindSideFaces(iBody, one.edge, one.sides)) continue;
    QORTopSharpness sharpness;
    one.edge->GetSharpness(QORTopData(), one.sides[0], one.sides[1], sharpness);
    one.convexity = sharpness.convexity >= 0 ? 1 : -1;
    if (sharpness.kind == 1) {
      sharp.push_back(one);
    } else {
      const int first = firstOf(one.sides[0]), other = firstOf(one.sides[1]);
      next[size_t(std::max(first, other))] = std::min(first, other);
    }
  }

  std::vector<int> skinOfFirst(rankOf.size(), -1);
  for (QORCell* cell : faces) {
    QORFace* const face = cell->CastToFace();
    int& skin = skinOfFirst[size_t(firstOf(face))];
    if (skin < 0) skin = int(skins.size()), skins.emplace_back();
    skins[size_t(skin)].Append(face);
    skinOf[face] = skin;
  }
  for (const Sharp& one : sharp)
    contacts.push_back({one.edge, {skinOf.at(one.sides[0]), skinOf.at(one.sides[1])}, one.convexity});
}

QORListPtrQORFace FindSwallowedSkins(QORBody* iBody, QORVUXJournalList* iJournal, const QORListPtrQORFace& iMayGo) {
  QORTopJournalSpy spy(nullptr);
  spy.SetFollowOnlyUsingModifyOrders(1);
  spy.SetDimension(2);
  const auto isGone = [&](QORFace* face) {
    QORListPtrQORCell images;
    spy.SpyCell(face, iJournal, images);
    return images.Size() == 0;
  };
  QORListPtrQORCell all;
  iBody->GetCells(2, all);
  if (std::ranges::none_of(all, [&](QORCell* cell) { return isGone(cell->CastToFace()); })) return {};
  const SmoothSkins parts(iBody);
  std::vector<int> sum(parts.skins.size()), count(parts.skins.size());  // of the convexities round each skin
  for (const SmoothSkins::Contact& contact : parts.contacts)
    for (int skin : contact.skins) sum[size_t(skin)] += contact.convexity, count[size_t(skin)]++;
  QORListPtrQORFace swallowed;
  for (size_t i = 0; i < parts.skins.size(); i++) {
    const QORListPtrQORFace& faces = parts.skins[i];
    if (!count[i] || std::abs(sum[i]) != count[i] || !std::ranges::all_of(faces, isGone)) continue;
    if (std::ranges::none_of(faces, [&](QORFace* face) { return iMayGo.Locate(face); })) swallowed.Append(faces[1]);
  }
  return swallowed;
}
