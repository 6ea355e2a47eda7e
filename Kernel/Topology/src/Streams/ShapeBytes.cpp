/*
 * Walks a byte string once from front to back and decides whether it keeps to the binary layout of
 * OCCT shapes, without building any geometry. Reads consume the view _rest, and the first
 * violation throws Damage, which QORAreShapeBytes turns into false. The tables must be read in
 * file order, since later entries are checked against the sizes and contents that earlier ones
 * left in the fields. Shapes come last because they refer to everything else and to shapes before
 * them.
 */
#include "Streams/ShapeBytes.h"

#include <TopAbs_ShapeEnum.hxx>
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>
#include <vector>

namespace {

// Carries no detail, since the caller only learns yes or no. Throwing it leaves nested reads at
// once, so no read has to return a status.
struct Damage {};

/// Reads as OCCT does, and checks before it would make room. The kinds of curves and surfaces have its numbers.
class ShapeBytes {
 public:
  // Only a view is kept, so the bytes must outlive this object. Check uses them up, which makes an
  // object good for one run.
  explicit ShapeBytes(std::string_view iBytes) : _rest(iBytes) {}

  void Check() {
    ReadVersion();
    ReadTable("Locations", [this] { ReadLocation(); });
    _curves2d = ReadTable("Curve2ds", [this] { ReadCurve(2, 0); });
    _curves = ReadTable("Curves", [this] { ReadCurve(3, 0); });
    _polygons = ReadTable("Polygon3D", [this] { ReadPolygon(); });
    ReadTable("PolygonOnTriangulations", [this] { ReadNodes(); });
    _surfaces = ReadTable("Surfaces", [this] { ReadSurface(0); });
    ReadTable("Triangulations", [this] { ReadTriangles(); });
    // Not a ReadTable call, because each shape needs the total to turn its references into ranks.
    const int shapes = ReadHeading("TShapes");
    for (int i = 0; i < shapes; i++) ReadShape(shapes);
    // The root that closes the data. An end mark in its place makes ReadPart return false and
    // counts as damage.
    if (!ReadPart(shapes, TopAbs_COMPOUND)) throw Damage();
  }

 private:
  // ---- bytes

  const char* Take(size_t iBytes) {
    // Compares sizes rather than pointers, so a huge request cannot wrap round.
    if (iBytes > _rest.size()) throw Damage();
    const char* const bytes = _rest.data();
    _rest.remove_prefix(iBytes);
    return bytes;
  }
  template <class T>
  T Get() {
    T value;
    // Values lie at arbitrary offsets, so they are copied out instead of being read through a cast
    // pointer.
    std::memcpy(&value, Take(sizeof value), sizeof value);
    return value;
  }
  int Byte() { return Get<unsigned char>(); }
  double Number() {
    const double value = Get<double>();
    // Written as a negation so that NaN, for which each comparison is false, is refused too.
    if (!(std::abs(value) < 1e101)) throw Damage();  // 2e100 stands for infinite
    return value;
  }
  void Numbers(int iCount) {
    for (; iCount > 0; iCount--) Number();
  }
  double Length() {
    const double value = Number();
    if (value < 0) throw Damage();
    return value;
  }
  void Direction(int iDimension) {
    double square = 0;
    for (int i = 0; i < iDimension; i++) {
      const double part = Number();
      square += part * part;
    }
    // The squared length is compared, which needs no root: (0.6, 0.8, 0) gives 0.36 + 0.64 = 1 and
    // passes.
    if (!(std::abs(square - 1) < 1e-3)) throw Damage();
  }
  /// Entries that take so many bytes each.
  int Count(int iLeast, size_t iBytes) {
    const int count = Get<int>();
    // A negative count fails the first test before it is cast to an unsigned type. Dividing avoids
    // an overflowing product: with 100 bytes left and 24 for each entry, at most 4 are accepted.
    if (count < iLeast || size_t(count) > _rest.size() / iBytes) throw Damage();
    return count;
  }
  /// A reference to a table; 0 = to nothing.
  int Reference(int iCount, bool iMayBeNone = false) {
    const int rank = Get<int>();
    // Ranks start at 1, so with an empty table every mandatory reference fails.
    if (rank < (iMayBeNone ? 0 : 1) || rank > iCount) throw Damage();
    return rank;
  }
  void Location() { Reference(int(_locations.size()), true); }

  // ---- headings: words and numbers as text, then one more character

  void SkipSpace() {
    while (!_rest.empty() && std::isspace(static_cast<unsigned char>(_rest.front()))) _rest.remove_prefix(1);
  }
  int ReadHeading(std::string_view iName) {
    SkipSpace();
    if (!_rest.starts_with(iName)) throw Damage();
    _rest.remove_prefix(iName.size());
    // The space is demanded so that a longer word with the same beginning does not pass for the
    // name.
    if (_rest.empty() || _rest.front() != ' ') throw Damage();
    SkipSpace();
    int count = -1;
    const auto [end, error] = std::from_chars(_rest.data(), _rest.data() + _rest.size(), count);
    // from_chars accepts a minus sign, hence the test for negative counts. Each entry takes at
    // least one byte, so a count above the bytes left cannot be true, and this bounds the loops
    // over entries.
    if (error != std::errc() || count < 0 || size_t(count) > _rest.size()) throw Damage();
    _rest.remove_prefix(end - _rest.data());
    // Exactly one character is dropped, not all white space, because binary content follows and
    // its first byte may look like a space.
    Take(1);
    return count;
  }
  // The count returned is the highest rank that later references to this table may have.
  template <class Entry>
  int ReadTable(std::string_view iName, Entry iEntry) {
    const int count = ReadHeading(iName);
    for (int i = 0; i < count; i++) iEntry();
    return count;
  }
  void ReadVersion() {
    constexpr std::string_view kVersion = "\nOpen CASCADE Topology V4, (c) Open Cascade\n";
    if (!_rest.starts_with(kVersion)) throw Damage();
    _rest.remove_prefix(kVersion.size());
  }

  // ---- locations: a matrix, or a product of powers of earlier ones

  using Factors = std::vector<std::pair<int, int>>;  // matrix and power, as OCCT keeps them

  // Puts a factor in front of a product and keeps it reduced: neighbours never share a matrix and
  // no power is zero. With (3, 2) in front, (3, 1) makes it (3, 3), and (3, -2) removes it.
  // ReadLocation compares products factor by factor and relies on this form.
  static void Multiply(const std::pair<int, int>& iFactor, Factors& ioBy) {
    if (ioBy.empty() || ioBy.front().first != iFactor.first)
      ioBy.insert(ioBy.begin(), iFactor);
    else if (!(ioBy.front().second += iFactor.second))
      ioBy.erase(ioBy.begin());
  }
  void ReadLocation() {
    constexpr int kMostFactors = 64;
    Factors product;
    const int kind = Byte();
    if (kind == 1) {
      for (int row = 0; row < 3; row++) Direction(3), Number();
      // A matrix is named by its own index, which no earlier product can contain, so it is always
      // new. A product of just the first location to the power 1 equals that location and is
      // refused below.
      product = {{int(_locations.size()), 1}};
    } else if (kind != 2) {
      throw Damage();
    }
    while (kind == 2) {
      // Only locations already stored can be reached, so products cannot refer to themselves. Rank
      // 0 ends the list.
      const int rank = Reference(int(_locations.size()), true);
      if (!rank) break;
      const int power = Get<int>();
      const Factors& base = _locations[rank - 1];
      // Widened before abs, since the smallest int has no positive counterpart. Stored products
      // are never empty, so this also bounds the power for the loop below.
      if (std::abs(int64_t(power)) * int64_t(base.size()) > kMostFactors) throw Damage();
      // Factors go in at the front, so a positive power takes the base from its last to its first
      // to keep its order. A negative power takes it forwards with negated powers: for A B it puts
      // in A^-1, then B^-1 before it, which gives the inverse B^-1 A^-1.
      for (int i = 0; i < std::abs(power); i++)
        for (size_t k = 0; k < base.size(); k++)
          if (power > 0)
            Multiply(base[base.size() - 1 - k], product);
          else
            Multiply({base[k].first, -base[k].second}, product);
      if (product.size() > kMostFactors) throw Damage();
    }
    // OCCT leaves out what it has already, and all later references would miss.
    if (product.empty() || std::find(_locations.begin(), _locations.end(), product) != _locations.end()) throw Damage();
    _locations.push_back(product);
  }

  // ---- geometry

  static constexpr int kDeepest = 8;  // surfaces on surfaces, curves on curves
  // Also bounds Bézier poles, whose number follows from the degrees: at most 26 * 26 = 676 on a
  // surface.
  static constexpr int kMostDegree = 25;

  int Degree() {
    const int degree = Get<uint16_t>();
    if (degree < 1 || degree > kMostDegree) throw Damage();
    return degree;
  }
  void Poles(int iCount, int iDimension, bool iWeights) {
    for (; iCount > 0; iCount--) {
      Numbers(iDimension);
      if (iWeights && !(Number() > 0)) throw Damage();
    }
  }
  void Knots(int iCount) {
    double last = -INFINITY;
    for (; iCount > 0; iCount--) {
      const double knot = Number();
      // Knots must rise strictly, as repetition is told by the multiplicity that follows each.
      // Minus infinity lets any first knot pass.
      if (!(knot > last)) throw Damage();
      last = knot;
      if (Get<int>() < 1) throw Damage();
    }
  }

  void ReadCurve(int iDimension, int iDepth) {
    // Nested entries recurse, so the depth is limited to protect the stack. Surfaces hand their
    // depth on to the curves they sweep or turn.
    if (iDepth > kDeepest) throw Damage();
    const int kind = Byte();
    switch (kind) {
      case 1:  // line
        Numbers(iDimension), Direction(iDimension);
        return;
      case 2:  // circle
      case 3:  // ellipse
      case 4:  // parabola
      case 5:  // hyperbola
        Numbers(iDimension);
        for (int i = 0; i < iDimension; i++) Direction(iDimension);
        Length();
        if (kind == 3 || kind == 5) Length();
        return;
      case 6: {  // Bézier
        const bool weights = Byte();
        Poles(Degree() + 1, iDimension, weights);
        return;
      }
      case 7: {  // B-spline
        const bool weights = Byte();
        Byte();  // periodic
        Degree();
        // A pole takes 8 bytes for each coordinate and 8 for a weight, so 32 in space with
        // weights. A knot takes 12, a double and an int. Both counts precede the poles.
        const int poles = Count(2, 8 * (iDimension + weights)), knots = Count(2, 12);
        Poles(poles, iDimension, weights);
        Knots(knots);
        return;
      }
      case 8:  // trimmed
        Numbers(2);
        return ReadCurve(iDimension, iDepth + 1);
      case 9:  // offset
        Number();
        if (iDimension == 3) Direction(3);
        return ReadCurve(iDimension, iDepth + 1);
      default:
        throw Damage();
    }
  }

  void ReadSurface(int iDepth) {
    if (iDepth > kDeepest) throw Damage();
    const int kind = Byte();
    if (kind >= 1 && kind <= 5) {  // plane, cylinder, cone, sphere, torus
      Numbers(3);
      for (int i = 0; i < 3; i++) Direction(3);
      if (kind > 1) Length();
      if (kind == 3) Number();
      if (kind == 5) Length();
    } else if (kind == 6) {  // swept
      Direction(3);
      ReadCurve(3, iDepth + 1);
    } else if (kind == 7) {  // turned
      Numbers(3), Direction(3);
      ReadCurve(3, iDepth + 1);
    } else if (kind == 8) {  // Bézier
      // Added rather than joined by ||, which would skip the second byte when the first is set and
      // shift all that follows.
      const bool weights = Byte() + Byte();
      const int u = Degree(), v = Degree();
      Poles((u + 1) * (v + 1), 3, weights);
    } else if (kind == 9) {  // B-spline
      const bool weights = Byte() + Byte();
      Byte(), Byte();  // periodic
      Degree(), Degree();
      const int uPoles = Count(2, 24), vPoles = Count(2, 24), uKnots = Count(2, 12), vKnots = Count(2, 12);
      // Each count may fit alone while the grid does not: with 2400 bytes left, 100 by 100 poles
      // pass singly, but 10000 exceeds the 100 that fit.
      if (size_t(uPoles) * vPoles > _rest.size() / 24) throw Damage();
      Poles(uPoles * vPoles, 3, weights);
      Knots(uKnots), Knots(vKnots);
    } else if (kind == 10) {  // a part of another one
      Numbers(4);
      ReadSurface(iDepth + 1);
    } else if (kind == 11) {  // offset
      Number();
      ReadSurface(iDepth + 1);
    } else {
      throw Damage();
    }
  }

  // ---- facets

  void ReadPolygon() {
    const int nodes = Count(2, 24);
    const bool parameters = Byte();
    Number();
    Numbers((parameters ? 4 : 3) * nodes);
  }
  void ReadNodes() {
    const int count = Count(2, 4);
    int highest = 0;
    // The triangulations come later in the data, so there is no upper limit yet. The highest node
    // is kept for ReadNodesOnTriangles to compare.
    for (int i = 0; i < count; i++) highest = std::max(highest, Reference(INT32_MAX));
    _highestNodes.push_back(highest);
    Number();
    if (Byte()) Numbers(count);
  }
  void ReadTriangles() {
    const int nodes = Count(3, 24), triangles = Count(1, 12);
    const bool places = Byte(), normals = Byte();
    Number();
    Numbers((places ? 5 : 3) * nodes);
    for (int i = 0; i < 3 * triangles; i++) Reference(nodes);
    if (normals) Take(size_t(12) * nodes);
    _nodes.push_back(nodes);
  }
  void ReadNodesOnTriangles(bool iTwice) {
    int highest = _highestNodes.empty() ? 0 : _highestNodes[Reference(int(_highestNodes.size())) - 1];
    if (iTwice) highest = std::max(highest, _highestNodes[Reference(int(_highestNodes.size())) - 1]);
    // Zero means that there are no polygons at all, since node numbers start at 1. A polygon over
    // nodes 2, 5 and 9 needs a triangulation with at least 9 nodes; for kind 7 both polygons must
    // fit the same one.
    if (!highest || highest > _nodes.at(Reference(int(_nodes.size())) - 1)) throw Damage();
    Location();
  }

  // ---- shapes

  void ReadShape(int iShapes) {
    const int kind = Byte();
    if (kind > TopAbs_VERTEX) throw Damage();
    const auto type = TopAbs_ShapeEnum(kind);
    if (type == TopAbs_VERTEX) ReadVertex();
    if (type == TopAbs_EDGE) ReadEdge();
    if (type == TopAbs_FACE) ReadFace();
    Take(7);  // flags
    while (ReadPart(iShapes, type)) {
    }
    // Recorded only after its parts, so a shape can contain neither itself nor a later one, and no
    // cycle arises.
    _types.push_back(type);
  }
  /// False behind the last one.
  bool ReadPart(int iShapes, TopAbs_ShapeEnum iHolder) {
    const int orientation = Byte();
    // The end mark stands where an orientation would, whose values are only 0 to 3.
    if (orientation == '*') return false;
    if (orientation > 3) throw Damage();
    // Of 10 shapes, reference 10 is the first and reference 1 the last. After three have been
    // read, only 10, 9 and 8 are valid.
    const int rank = iShapes - Reference(iShapes) + 1;  // they are counted from the last one
    if (rank > int(_types.size())) throw Damage();
    // TopAbs_ShapeEnum runs from compound to vertex, so a part needs a higher value than its
    // holder: an edge fits in a wire, a wire does not. A compound as holder refuses nothing, which
    // lets Check accept a root of any type.
    if (const TopAbs_ShapeEnum type = _types[rank - 1]; type <= iHolder && type != TopAbs_COMPOUND) throw Damage();
    Location();
    return true;
  }
  void ReadVertex() {
    Length();
    Numbers(3);
    // Kind 0 ends the list of places where the point also lies.
    for (int kind; (kind = Byte());) {
      if (kind > 3) throw Damage();
      Number();
      if (kind == 1) Reference(_curves);
      if (kind == 2) Reference(_curves2d), Reference(_surfaces);
      if (kind == 3) Number(), Reference(_surfaces);
      Location();
    }
  }
  void ReadEdge() {
    Length();
    Take(3);  // flags
    for (int kind; (kind = Byte());) switch (kind) {
        case 1:  // in space
          Reference(_curves), Location();
          Numbers(2);
          break;
        case 2:  // on a surface
        case 3:  // on a closed one
          Reference(_curves2d);
          // A closed surface meets itself at the edge, so there is a second curve for the other
          // side of the seam.
          if (kind == 3) Reference(_curves2d), Continuity();
          Reference(_surfaces), Location();
          Numbers(2);
          break;
        case 4:  // smooth between two surfaces
          Continuity();
          Reference(_surfaces), Location();
          Reference(_surfaces), Location();
          break;
        case 5:
          Reference(_polygons), Location();
          break;
        case 6:
        case 7:
          ReadNodesOnTriangles(kind == 7);
          break;
        default:
          throw Damage();
      }
  }
  void Continuity() {
    // GeomAbs_Shape has seven values, from 0 to 6.
    if (Byte() > 6) throw Damage();
  }
  void ReadFace() {
    Byte();
    Length();
    // A face may lack a surface, so 0 is allowed here, unlike for edges and vertices.
    Reference(_surfaces, true), Location();
    const int facets = Byte();
    if (facets > 2) throw Damage();
    if (facets == 2) Reference(int(_nodes.size()));
  }

  // The part not read yet; it only ever shrinks from the front.
  std::string_view _rest;
  std::vector<Factors> _locations;
  // Table sizes, zero until their table has been read, so a reference made too early would fail.
  int _curves2d = 0, _curves = 0, _polygons = 0, _surfaces = 0;
  std::vector<int> _highestNodes, _nodes;  // of each polygon on triangles, of each triangulation
  std::vector<TopAbs_ShapeEnum> _types;    // of the shapes so far
};

}  // namespace

// Empty input gives false, as the version line is missing. Only Damage is caught, so a failed
// allocation still reaches the caller.
bool QORAreShapeBytes(std::string_view iBytes) {
  try {
    ShapeBytes(iBytes).Check();
    return true;
  } catch (const Damage&) {
    return false;
  }
}
