#include "Fillet/Ball/FilletKnown.h"

#include <BRep_Tool.hxx>
#include <BinTools_CurveSet.hxx>
#include <BinTools_SurfaceSet.hxx>
#include <sstream>
#include <utility>

#include "Base/Run.h"
#include "Ground/GeometryBytes.h"

namespace fillets {
namespace {

void WriteCurve(const Handle(Geom_Curve) & curve, std::string& content) {
  std::ostringstream text;
  BinTools_OStream stream(text);
  BinTools_CurveSet::WriteCurve(curve, stream);
  content = text.str();
}

void WriteSurface(const Handle(Geom_Surface) & surface, std::string& content) {
  std::ostringstream text;
  BinTools_OStream stream(text);
  BinTools_SurfaceSet::WriteSurface(surface, stream);
  content = text.str();
}

// Two numbers of 64 bits, made in different ways: no two contents of one run have both in common.
std::pair<size_t, size_t> DigestOf(const std::string& content) {
  constexpr size_t kStart = 0xcbf29ce484222325, kPrime = 0x100000001b3;
  size_t digest = kStart;
  for (const char one : content) digest = (digest ^ size_t(static_cast<unsigned char>(one))) * kPrime;
  return {std::hash<std::string>()(content), digest};
}

}  // namespace

const KnownCrossings::Edge& KnownCrossings::Keep(const Way& iWay, std::vector<Stop> iStops) {
  _bytes += iWay.size() * sizeof(double) + iStops.size() * sizeof(Stop);
  return _edges.insert_or_assign(iWay, Edge{double(_edges.size() + 1), std::move(iStops)}).first->second;
}

void KnownCrossings::Keep(const Way& iWay, const std::shared_ptr<const Meeting>& iMeeting) {
  _bytes += iWay.size() * sizeof(double) + (iMeeting ? sizeof(Meeting) : 0);
  _meetings.insert_or_assign(iWay, iMeeting);
}

void KnownCrossings::MakeRoom() {
  if (_bytes > QORMostKeptBytes / 2) *this = {};
}

KnownPatches& KnownPatches::OfRun() {
  KnownPatches& known = QORKeptForRun<KnownPatches>();
  known.MakeRoom();
  return known;
}

void KnownPatches::MakeRoom() {
  constexpr size_t kMore = 50;  // balls that share what they know of their places make it grow, so all are counted
  const size_t count = _patches.size() + _spans.size() + _numbers.size();
  if (count < _looked + kMore) return;
  _looked = count;
  if (_bytes > QORMostKeptBytes / 2) _numbers.clear(), _bytes = _looked = 0;  // contents keep their numbers
  size_t patches = 0, spans = 0;
  for (const auto& [way, patch] : _patches) patches += way.size() * sizeof(double) + patch.CountBytes();
  for (const KnownSpan& one : _spans)
    spans += one.form.size() * sizeof(double) + (one.span ? QORBytesOf(one.span->GetSurface()) : 0);
  if (spans > QORMostKeptBytes / 2) _spans.clear(), _looked = 0;
  if (patches > QORMostKeptBytes / 2) _older = std::exchange(_patches, {}), _looked = 0;
}

template <class Shape>
double KnownPatches::NumberOf(const Handle(Shape) & shape, void (*write)(const Handle(Shape) &, std::string&)) {
  const auto [known, isNew] = _numbers.try_emplace(shape.get());
  if (isNew) {
    std::string content;
    if (!shape.IsNull()) write(shape, content);
    known->second.shape = shape;
    known->second.number = _contents.emplace(DigestOf(content), double(_contents.size())).first->second;
    _bytes += content.size();  // a shape takes about as much as what is written of it
  }
  return known->second.number;
}

void KnownPatches::Add(const Chain& iChain, Way& ioWay) {
  ioWay.push_back(iChain.closed);
  for (const TopoDS_Edge& edge : iChain.edges) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    if (curve.IsNull()) ioWay.push_back(double(++_alone));  // like no other
    ioWay.insert(ioWay.end(), {NumberOf(curve, WriteCurve), first, last, double(edge.Orientation())});
  }
}

void KnownPatches::Add(const Support& iSupport, Way& ioWay) {
  ioWay.insert(ioWay.end(), {NumberOf(iSupport.surface, WriteSurface), iSupport.outward});
}

void KnownPatches::Add(const Section& iSection, Way& ioWay) {
  const auto add = [&](const gp_XYZ& point) { ioWay.insert(ioWay.end(), {point.X(), point.Y(), point.Z()}); };
  add(iSection.centre.XYZ());
  for (const Touch& touch : iSection.touch) {
    ioWay.insert(ioWay.end(), {touch.uv.X(), touch.uv.Y()});
    add(touch.point.XYZ());
    add(touch.normal.XYZ());
  }
}

std::unique_ptr<Patch> KnownPatches::Find(const Way& iWay) {
  if (auto older = _older.extract(iWay)) _patches.insert(std::move(older));
  const auto known = _patches.find(iWay);
  return known == _patches.end() ? nullptr : std::make_unique<Patch>(known->second.Copied());
}

}  // namespace fillets
