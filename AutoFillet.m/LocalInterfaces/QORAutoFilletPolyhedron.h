#pragma once
#include <array>
#include <vector>

#include "AutoBase/PolyhedronInGrid.h"
#include "Maths/Boxes.h"
#include "Topology/Objects.h"

/// What a triangle is tagged with.
struct QORAutoFilletPolyhedronTriangleAttribute {
  QORFace* face;
};

/// The triangles of a body; none for faces that cannot be meshed. Neighbours have the corners on their common edges in
/// common.
struct QORAutoFilletPolyhedron : QORAutoBaseStaticPolyhedron<QORAutoFilletPolyhedronTriangleAttribute> {
  static constexpr double kAngle = 0.2;
  /// Neighbouring triangles of a bent face turn by the angle at most, whatever its radius.
  QORAutoFilletPolyhedron(QORBody* iBody, double iSag, double iAngle = kAngle);
  /// For a passing question, made sooner: only those within some boxes, or all where there are none.
  QORAutoFilletPolyhedron(QORBody* iBody, const std::vector<QORMathBox>& iWhere, double iSag, double iAngle = kAngle);
};

using QORAutoFilletPolyhedronInRegularGrid = QORAutoBasePolyhedronInGrid<QORAutoFilletPolyhedronTriangleAttribute>;
