/*
 * Rounds a part in several steps and keeps book of what each given edge has become. A step looks
 * up the still sharp images of its edges in the present body, rounds them, and either joins the
 * result to what is there or throws it away if the part is damaged. Edges that spoil a step are
 * narrowed down by halving. Release comes last, as it hands the body over to the caller.
 */
#include "Run/RoundedPart.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

#include "Geometry/Factory.h"
#include "Run/FineOutlines.h"
#include "Run/LostPieces.h"
#include "Topology/Objects.h"

static constexpr double kStub = 0.1;  // in radii: what may stay sharp at the ends of an edge

// Owns the body of the latest step and removes it on destruction. The given part is not held here,
// so it stays.
struct RoundedPart::Made {
  Made(QORBody* iBody, QORSoftwareConfiguration* iConfiguration) : body(iBody), journal(iConfiguration) {}
  Made(const Made&) = delete;
  ~Made() {
    if (body) body->GetFactory()->Remove(body, 1);
  }
  QORBody* body;
  QORVUXJournalList journal;  // from the part as it was given
};

RoundedPart::RoundedPart(QORBody* iBody, QORSoftwareConfiguration* iConfiguration)
    : _given(iBody), _configuration(iConfiguration) {}
RoundedPart::~RoundedPart() = default;

QORBody* RoundedPart::GetBody() const { return _made ? _made->body : _given; }

std::vector<SharpEdge> RoundedPart::GetSharpImages(const SharpEdge& iEdge) const {
  QORListPtrQORGeometry lasts;
  if (_made) _made->journal.FindLasts(iEdge.edge, lasts);
  // An edge that no step has touched is still in the body itself; it must not count twice if the
  // journal names it, too.
  if (iEdge.edge->IsIn(GetBody())) lasts.AppendUnique(iEdge.edge);
  std::vector<SharpEdge> images;
  for (QORGeometry* last : lasts) {
    SharpEdge image = iEdge;
    image.edge = dynamic_cast<QOREdge*>(last);
    // With radius 5, an edge of length 40 ignores images up to 0.5. One of length 0.4 is measured
    // by itself, up to 0.04; by the radius alone it would pass for round while untouched.
    if (image.edge && image.edge->IsIn(GetBody()) && IsSharp(GetBody(), image) &&
        image.edge->GetLength() > kStub * std::min(iEdge.radius, iEdge.edge->GetLength()))
      images.push_back(image);
  }
  return images;
}

// Takes over iNext.body, const though iNext is. Without a body just the reasons are kept, and for
// each edge the first one stays.
void RoundedPart::Add(const Rounding& iNext, const Origins& iOrigins) {
  for (const Rounding::Failure& one : iNext.sharp)
    if (const auto origin = iOrigins.find(one.edge); origin != iOrigins.end())
      _reasons.emplace(origin->second, one.reason);
  if (!iNext.body) return;
  for (const Rounding::Reduced& one : iNext.reduced)
    if (const auto origin = iOrigins.find(one.edge); origin != iOrigins.end())
      _reduced.push_back({origin->second, one.radius});
  for (QOREdge* edge : iNext.stopped)
    if (const auto origin = iOrigins.find(edge); origin != iOrigins.end()) _stopped.insert(origin->second);
  auto made = std::make_unique<Made>(iNext.body, _configuration);
  // Old steps go in before the new one, so that the journal leads from the given part to the new
  // body. Only then may the old Made be replaced, which removes its body.
  if (_made) _made->journal.Duplicate(&made->journal);
  iNext.journal.Duplicate(&made->journal);
  _made = std::move(made);
  _made->journal.Tass();
}

bool RoundedPart::Round(const std::vector<SharpEdge>& iEdges, int& oCount) {
  std::vector<SharpEdge> now;
  Origins origins;
  // Where two edges have become one image, it is rounded once, with the radius of the first, and
  // told of under that one.
  for (const SharpEdge& one : iEdges)
    for (const SharpEdge& image : GetSharpImages(one))
      if (origins.emplace(image.edge, one.edge).second) now.push_back(image);
  oCount = int(now.size());
  if (now.empty()) return true;
  const std::unique_ptr<Rounding> next = RoundByKernel(GetBody(), now, _configuration);
  // No body counts as done, not as damage: Add notes the reasons, and halving is not tried.
  if (!next->body || !IsDamaged(GetBody(), *next, now)) return Add(*next, origins), true;
  next->body->GetFactory()->Remove(next->body, 1);
  return false;
}

int RoundedPart::CallFilletOnUnfilletedParts(const std::vector<SharpEdge>& iEdges) {
  int count;
  if (!Round(iEdges, count)) RoundByHalves(iEdges);
  return count;
}

/// What hangs together stays so as long as there are others.
static std::array<std::vector<SharpEdge>, 2> Halve(const std::vector<SharpEdge>& iEdges) {
  std::vector<SharpEdge> all;
  const auto offMiddle = [&](size_t place) { return std::abs(2 * long(place) - long(iEdges.size())); };
  size_t middle = 0;
  for (const std::vector<size_t>& group : FindConnected(iEdges)) {
    // Cuts fall between groups. With groups of 3, 4 and 5 edges the places are 0, 3 and 7, off by
    // 12, 6 and 2, so the halves get 7 and 5.
    if (offMiddle(all.size()) < offMiddle(middle)) middle = all.size();
    for (const size_t i : group) all.push_back(iEdges[i]);
  }
  // A single group offers no place but 0. It is split itself, which leaves neither half empty if
  // there are two edges or more.
  if (middle == 0) middle = all.size() / 2;
  return {{{all.begin(), all.begin() + long(middle)}, {all.begin() + long(middle), all.end()}}};
}

void RoundedPart::RoundByHalves(const std::vector<SharpEdge>& iEdges) {
  constexpr size_t kMost = 4;  // times the edges may be tried that there are: to find one culprit takes three
  std::vector<std::vector<SharpEdge>> spoiling{iEdges};
  for (size_t i = 0, tried = 0; i < spoiling.size(); i++) {
    // A copy, since push_back below may move the vectors.
    const std::vector<SharpEdge> all = spoiling[i];
    // Among 8 edges, one culprit costs 4 + 4, 2 + 2 and 1 + 1, that is 14 tries. Past 32, groups
    // still waiting are given up whole.
    if (all.size() == 1 || tried > kMost * iEdges.size()) {
      for (const SharpEdge& one : all) Explain(one.edge, all.size() == 1 ? kTakesFaces : kMayTakeFaces);
      continue;
    }
    // The second half meets the part as the first has left it.
    for (const std::vector<SharpEdge>& half : Halve(all)) {
      int count;
      if (!Round(half, count)) spoiling.push_back(half);
      tried += half.size();
    }
  }
}

std::unique_ptr<Rounding> RoundedPart::Release(const std::vector<SharpEdge>& iEdges) {
  auto told = std::make_unique<Rounding>(_configuration);
  if (_made) {
    _made->journal.Duplicate(&told->journal);
    told->body = _made->body;
  }
  told->reduced = _reduced;
  told->isApart = _isApart;
  for (const SharpEdge& one : iEdges) {
    if (GetSharpImages(one).empty()) continue;
    if (_stopped.count(one.edge)) {
      told->stopped.push_back(one.edge);
      continue;
    }
    const auto reason = _reasons.find(one.edge);
    told->sharp.push_back({one.edge, reason == _reasons.end() ? "no ball has come as far as here" : reason->second});
    // An edge that is told of as sharp is not to be listed as reduced as well.
    std::erase_if(told->reduced, [&](const Rounding::Reduced& reduced) { return reduced.edge == one.edge; });
  }
  // Must follow the loop, which still looks for images in this body. Without the null, the
  // destructor of Made would remove what the caller now owns.
  if (_made) _made->body = nullptr;
  _made = nullptr;
  return told;
}
