#include "Walls/WallLedger.h"

#include <algorithm>
#include <cmath>
#include <sstream>

#include "Base/Trace.h"
#include "Operators/Measure.h"
#include "Topology/Objects.h"
#include "Walls/DraftUtilities.h"

void WallLedger::Add(QORFace* iWall, const Attempt& iAttempt) {
  std::vector<Attempt>& attempts = _attempts[iWall];
  if (std::ranges::find(attempts, iAttempt) == attempts.end()) attempts.push_back(iAttempt);
}

void WallLedger::AddFaces(const QORListPtrQORFace& iFaces) {
  for (QORFace* face : iFaces) _attempts[face];
}

const WallLedger::Attempt* WallLedger::FindRefusal(QORFace* iWall) const {
  const auto found = _attempts.find(iWall);
  if (found == _attempts.end()) return nullptr;
  for (const Attempt& attempt : found->second)
    if (!attempt.why.empty() && !attempt.isOfTime) return &attempt;
  return nullptr;
}

bool WallLedger::IsGivenUp(QORFace* iWall) const {
  const auto found = _attempts.find(iWall);
  return found != _attempts.end() && !found->second.empty() && found->second.back().isOfTime;
}

std::string WallLedger::PlaceOf(QORFace* iFace) const {
  QORMathPoint place;
  QORAutoDraftUtilities::FindInnerPoint(iFace, place);
  place = _toPart * place;
  std::ostringstream text;
  text << iFace->GetPersistentTag() << " at (" << place.GetX() << ", " << place.GetY() << ", " << place.GetZ() << ")";
  return text.str();
}

void WallLedger::Print(const char* iTitle, const std::function<Rest(QORFace*)>& iFindRest, QORVUXOutput& ioOut) const {
  const double scale = std::pow(_toPart.GetMatrix().GetColumn(0).Norm(), 2);  // of areas
  for (const auto& [name, area] : _ways) ioOut << name << ": " << scale * area << " mm² stay\n";
  struct Entry {
    QORFace* wall;
    Rest rest;
    double area;
    bool isTried;
  };
  struct Sum {
    int count = 0;
    double area = 0;
    void Add(double iArea) { count++, area += iArea; }
  };
  std::vector<Entry> entries;
  Sum tried, staying, others;
  for (const auto& [wall, attempts] : _attempts) {
    Entry entry{wall, iFindRest(wall), scale * QORMassProperties3DAPP(wall).GetArea(), !attempts.empty()};
    entry.rest.area *= scale;
    if (!entry.isTried && entry.rest.why.empty()) continue;
    entries.push_back(entry);
    if (!entry.isTried) {
      others.Add(entry.rest.area);
      continue;
    }
    tried.Add(entry.area);
    if (!entry.rest.why.empty()) staying.Add(entry.rest.area);
  }
  if (entries.empty()) return;
  // Who reads this asks for the large walls that stay, on parts with hundreds of others.
  std::ranges::stable_sort(entries, [](const Entry& one, const Entry& other) {
    if (one.isTried != other.isTried) return one.isTried;
    if (one.rest.why.empty() != other.rest.why.empty()) return other.rest.why.empty();
    return one.rest.why.empty() ? one.area > other.area : one.rest.area > other.rest.area;
  });
  ioOut << iTitle << ": " << staying.count << " of " << tried.count << " walls stay, " << staying.area << " of "
        << tried.area << " mm²; these come first\n";
  if (others.count)
    ioOut << "Nothing was tried with " << others.count << " faces, " << others.area << " mm²; these come last\n";
  for (const auto& [wall, rest, area, isTried] : entries) {
    constexpr double kWhole = .99;  // of its area
    ioOut << (isTried ? "wall " : "face ") << PlaceOf(wall) << ", " << area << " mm²: ";
    if (rest.why.empty())
      ioOut << "inclined\n";
    else if (rest.area > kWhole * area)
      ioOut << "stays, as " << rest.why << "\n";
    else
      ioOut << rest.area << " mm² of it stay, as " << rest.why << "\n";
    if (const auto zones = _zones.find(wall); zones != _zones.end())
      for (const std::string& zone : zones->second) ioOut << "  " << zone << "\n";
    for (const Attempt& attempt : _attempts.at(wall)) {
      ioOut << (attempt.maker == Turning ? "  turning in its place: " : "  hanging from its borders: ")
            << (attempt.keptBy ? "as wall " + PlaceOf(attempt.keptBy) + ", which turns about the same line: " : "")
            << (!attempt.why.empty() ? attempt.why
                : !rest.why.empty()  ? "done, but the result has only a part of it, or none"
                                     : "done");
      std::string more = attempt.inTheWay ? "face " + PlaceOf(attempt.inTheWay) : "";
      if (!attempt.where.empty()) more += (more.empty() ? "" : ", ") + attempt.where;
      if (!more.empty()) ioOut << " (" << more << ")";
      ioOut << "\n";
    }
  }
}
