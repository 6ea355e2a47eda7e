#pragma once
#include <optional>
#include <unordered_set>

#include "Maths/PointVector.h"
#include "SharpEdgeRounding.h"

/// By how much the faces turn at the middle of an edge, in rad: 0 = smooth.
double GetTurn(const SharpEdge& iEdge);
/// How deep below an edge the fillet of a radius lies.
double GetDepth(const SharpEdge& iEdge, double iRadius);
/// The nearest place of a fillet; none when it is farther off than a length. Where it may lie right below the point, so
/// deep, a few steps from its middle find it: to search the whole face takes many times longer.
std::optional<QORMathPoint> FindFoot(QORFace* iStrip, double iDepth, const QORMathPoint& iPoint, double iFarthest,
                                     QORSurParam& oPlace);
/// So far, in rad, strips and patches may be from tangent to each other in a corner. Elsewhere two fillets that meet so
/// have crossed.
constexpr double kPlayInCorners = 0.05;

/// Of all sharp edges of a body. Where fillets have no room beside each other, they leave some of their own.
double GetSharpLength(QORBody* iBody);

/// Looks at what has become of the edges, whatever the steps that rounded them have said: what is still sharp, or got
/// less, and is not named yet, is named here.
void ReviewRounding(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding);

/// Whether the skin bends by the radius of an edge right where its ball has lain, though no strip is left there: of the
/// fillet at a corner of a thin sheet, the full rounds along its rims leave nothing but the bend.
bool KeepsBend(QORBody* iBefore, const SharpEdge& iEdge, QORBody* iRounded);

/// The last word on edges that got a smaller radius: each has one, the smallest along it, and counts as sharp where it
/// came on a part of the edge only.
void SettleReduced(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding);

/// Those that a ball of their own radius has rounded.
std::unordered_set<QOREdge*> FindExact(const std::vector<SharpEdge>& iEdges, Rounding& ioMade);
