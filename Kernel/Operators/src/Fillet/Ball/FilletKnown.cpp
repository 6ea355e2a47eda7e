#include "Fillet/Ball/FilletKnown.h"

#include <BRep_Tool.hxx>
#include <BinTools_CurveSet.hxx>
#include <BinTools_SurfaceSet.hxx>
#include <sstream>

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

}  // namespace

KnownPatches& KnownPatches::OfRun() {
  constexpr size_t kMore = 100;  // balls that share what they know of their places make it grow, so all are counted
  KnownPatches& known = QORKeptForRun<KnownPatches>();
  const size_t count = known._patches.size() + known._spans.size() + known._numbers.size();
  if (count < known._looked + kMore) return known;
  known._looked = count;
  if (known.CountBytes() > QORMostKeptBytes) known = KnownPatches();
  return known;
}

size_t KnownPatches::CountBytes() const {
  size_t bytes = _bytes;
  for (const auto& [way, patch] : _patches) bytes += way.size() * sizeof(double) + patch.CountBytes();
  for (const KnownSpan& one : _spans) {
    bytes += one.form.size() * sizeof(double);
    if (one.span) bytes += QORBytesOf(one.span->GetSurface());
  }
  return bytes;
}

template <class Shape>
double KnownPatches::NumberOf(const Handle(Shape) & shape, void (*write)(const Handle(Shape) &, std::string&)) {
  const auto [known, isNew] = _numbers.try_emplace(shape.get());
  if (isNew) {
    std::string content;
    if (!shape.IsNull()) write(shape, content);
    known->second.shape = shape;
    const auto [place, isNewContent] = _contents.emplace(content, double(_contents.size()));
    known->second.number = place->second;
    _bytes += content.size() * (isNewContent ? 2 : 1);  // a shape takes about as much as what is written of it
  }
  return known->second.number;
}

void KnownPatches::Add(const Chain& iChain, Way& ioWay) {
  ioWay.push_back(iChain.closed);
  for (const TopoDS_Edge& edge : iChain.edges) {
    double first, last;
    const Handle(Geom_Curve) curve = BRep_Tool::Curve(edge, first, last);
    if (curve.IsNull()) ioWay.push_back(double(_patches.size()));  // like no other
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

std::unique_ptr<Patch> KnownPatches::Find(const Way& iWay) const {
  const auto known = _patches.find(iWay);
  return known == _patches.end() ? nullptr : std::make_unique<Patch>(known->second.Copied());
}

}  // namespace fillets
