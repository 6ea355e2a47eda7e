#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom2d_Curve.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Draft/DraftModel.h"
#include "Ground/GeometryBytes.h"
#include "Offset/Model/OffsetModel.h"

/// Most tries change few walls: all else comes out as it did before, in the same run. It is found again by numbers that
/// tell the surfaces and curves it was made from, to the last digit.
namespace drafts {

class Mark {
 public:
  Mark& operator<<(double iValue) {
    _values.push_back(iValue);
    return *this;
  }
  Mark& operator<<(const gp_XYZ& iPlace) { return *this << iPlace.X() << iPlace.Y() << iPlace.Z(); }
  Mark& operator<<(const offsets::Carrier& iOn) {
    *this << iOn.type << iOn.side;
    return Add(*iOn.surface, iOn.Middle(), iOn.Size());
  }
  /// At places that lie unevenly, so that no symmetry hides a difference. Their parameters count as well: the same
  /// plane may have another origin.
  Mark& Add(const Geom_Surface& iSurface, gp_Pnt2d iMiddle, gp_XY iSize) {
    *this << iMiddle.X() << iMiddle.Y() << iSize.X() << iSize.Y();
    constexpr std::array<std::array<double, 2>, 6> kPlaces{
        {{0, 0}, {-.47, -.41}, {.43, -.37}, {.31, .49}, {-.29, .23}, {.11, -.17}}};
    for (const auto& [u, v] : kPlaces)
      *this << iSurface
                   .Value(iMiddle.X() + u * (iSize.X() > 0 ? iSize.X() : 1),
                          iMiddle.Y() + v * (iSize.Y() > 0 ? iSize.Y() : 1))
                   .XYZ();
    return *this;
  }
  Mark& Add(const Geom_Curve& iCurve, double iFirst, double iLast) {
    *this << iFirst << iLast;
    for (const double share : {0., .07, .19, .37, .53, .71, .89, 1.})
      *this << iCurve.Value(std::lerp(iFirst, iLast, share)).XYZ();
    return *this;
  }
  bool IsFinite() const {
    return std::ranges::all_of(_values, [](double value) { return std::isfinite(value); });
  }
  size_t CountBytes() const { return _values.size() * sizeof(double); }
  auto operator<=>(const Mark&) const = default;

 private:
  std::vector<double> _values;
};

template <class Found>
struct Memory {
  std::map<Mark, Found> known;
  size_t bytes = 0;
};

template <class Found>
size_t BytesOf(const Mark& iMark, const Found& iFound) {
  const size_t bytes = sizeof(Found) + iMark.CountBytes();
  if constexpr (requires { iFound.CountBytes(); }) return bytes + iFound.CountBytes();
  return bytes;
}

/// Null where it is to be found out.
template <class Found>
const Found* Recall(const Mark& iMark) {
  if (!QORRunOfThread()) return nullptr;
  const std::map<Mark, Found>& known = QORKeptForRun<Memory<Found>>().known;
  const auto found = iMark.IsFinite() ? known.find(iMark) : known.end();
  return found == known.end() ? nullptr : &found->second;
}
template <class Found>
void Keep(const Mark& iMark, Found iFound) {
  if (!QORRunOfThread()) return;
  Memory<Found>& memory = QORKeptForRun<Memory<Found>>();
  if (memory.bytes > QORMostKeptBytes) memory = {};
  if (!iMark.IsFinite()) return;
  if (const auto former = memory.known.find(iMark); former != memory.known.end())
    memory.bytes -= BytesOf(iMark, former->second);
  memory.bytes += BytesOf(iMark, iFound);
  memory.known.insert_or_assign(iMark, std::move(iFound));
}

/// A round that was rolled or moved, with the sheets through its borders; or why it could not be.
struct KnownRound {
  std::shared_ptr<const offsets::Carrier> sheet;
  std::array<std::shared_ptr<const offsets::Carrier>, 2> fences;
  std::string why;
  static constexpr size_t kGrid = 10'000;  // of points, which splines have for first guesses
  size_t CountBytes() const {
    size_t bytes = why.size();
    for (const auto& one : {sheet, fences[0], fences[1]})
      if (one) bytes += sizeof(*one) + QORBytesOf(one->surface) + kGrid;
    return bytes;
  }
};

/// The inclined surface of a free-form wall.
struct KnownWall {
  std::shared_ptr<const offsets::Carrier> sheet;
  size_t CountBytes() const { return sizeof(*sheet) + QORBytesOf(sheet->surface) + KnownRound::kGrid; }
};

/// Where two surfaces cross.
struct KnownBorder {
  Traced outcome = Traced::Found;
  Handle(Geom_Curve) curve;
  double start = 0, end = 0;
  size_t CountBytes() const { return curve.IsNull() ? 0 : QORBytesOf(curve); }
};

/// An edge on the surface of a face.
struct KnownPrint {
  Handle(Geom2d_Curve) flat;
  std::vector<gp_Pnt2d> places;
  double tolerance;
  size_t CountBytes() const { return QORBytesOf(flat) + places.size() * sizeof(gp_Pnt2d); }
};

}  // namespace drafts
