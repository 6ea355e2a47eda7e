#pragma once
// Fillets: the place to begin reading.
//
// A ball rolls along a chain of sharp edges and lies against the faces on both sides. What it leaves behind is a
// surface, the strip. A change puts it in the place of the edges: faces beside them get new borders, a few new faces
// come in, all others stay the same objects. Everything else is the search for an order and for radii in which that
// works out for as many edges as possible.
//
// Where a strip ends at a corner: StripBuilder::DrawEnds (Strip/FilletStrip.cpp) takes one of these for each end. All
// of them are in Strip/FilletStripEnds.cpp:
//
//   CutEnd, DrawEnd  the faces that lie across its way cut it off, if nothing else is asked for
//   DrawTip          in a point, where its two faces become tangent or the ball shrinks to nothing
//   DrawSetback      before the vertex: several strips leave a hole there, which Corner/ closes, by the ball itself
//                    where it fits, else by a patch
//   DrawWall         in a flat wall, at a limit or where the rest of its chain stays sharp
//
// The search says which it is to be: Work::PlanOf for limits, RoundRuns for pieces of chains, RoundNets for corners
// that need a patch. Where three edges meet, the odd one goes first (Search/FilletOrder.h) and ends on the face between
// the other two. Two strips that go on in each other across a parting meet in a mitre (Strip/FilletStripMitre.cpp).
// Plain shapes get no strips of ours: OCCT rounds them in one call (RoundAtOnce in Search/FilletByOcct.cpp).
//
// Where edges that go on in each other get different radii, the strip passes from one to the next: FilletGrowth.cpp in
// Strip/ says where, ChangingBall rolls there, and FilletRadii.cpp in Search/ asks for it. A chain that lacks room in
// some places only gets narrower there in the same way: Search/FilletProfile.h tells its radius from place to place.
// That needs the caller's leave (mayClose), and so do strips that fade: these have a call of their own, which goes to
// Search/FilletFading.h and nowhere else. Only chains that the strip of another edge has cut into, as a hole's rim into
// the border of a plate, fade there in any call. Before a chain gets less, its ball roams: Strip/FilletTrail.h.
//
// Who rounds in several runs gets the solid of one: strips of earlier runs that meet in a mitre at the end of a chain
// are taken back and made again with it (Rewrite/FilletRenewal.h).
//
// Why an edge stayed sharp: its fault in the outcome tells the first reason. With the variables QORVUXDebug=1 and
// QORFilletLedger=1 each run prints all that was tried with it, and the lines of this code that have refused
// (Work/FilletLedger.h).
//
// Rooms, from the bottom up; each sees only those before it:
//   Ball     the rolling ball, the line that guides it, and the surfaces that it leaves; no topology
//   Skin     the faces in work, chains of their edges, changes of them, whether these are sound, and the journal
//   Corner   closes what strips have left open round a vertex
//   Strip    the way of the ball over the faces, and the strip with its ends and borders: BuildStrips
//   Between  strips between two faces that have no edge in common
//   Work     the skin together with what is asked for, and the one Memory of what has been tried, by us or by OCCT
//   Rewrite  what is done before the ball comes with faces that have no room for two fillets: Geometry/FaceRoom.h tells
//            which they are, and what becomes of each
//   Search   in which order, together with what, and with which radius; FilletAttempt.h tells which attempt is better
//
// Terms:
//   target    an edge that is to be rounded, with the largest and smallest radius it may get
//   chain     edges that go on in each other smoothly: one ball rolls along all of them; a task is a chain of targets
//   ridge     a convex edge: the ball rolls inside the material. A notch is a concave one: it rolls outside
//   rail      the line in which a strip touches a face beside its chain
//   plan      a chain with its radius and how its strip is to end: what the strip builder is asked for
//   crossing  a line across the strip, where the ball passes from one face to the next; a stretch lies between two
//   ring      the edges that run away from the vertex where a strip ends: it cuts each of them off, or covers it
//   cap       the part of the ball itself that shows where it turns on the spot
//   stations  the places of a way at which a spline is told where to go: dense only where they have to be
//   lift      the radius with a sign: on which side of the faces the middle of the ball lies
//   growth    where the radius of a strip passes into that of the next edge
//   fade      where the ball shrinks to nothing, so that a strip that finds no other end runs out in the vertex
//   setback   how far before a vertex a strip stops, where a patch is to close the corner
//   cluster   vertices that one patch covers, with the short edges between them
//   net       chains that meet in such corners: their strips must be laid together
//   lean      where a face is too narrow, the ball lies against its far edge instead
//   trail     the way of a ball that roams: not led by the chain, it rolls on whatever lies there, earlier strips too
//   shelf     a face between a chain and the one that its roaming ball lies against, at an end of the strip
//   low face  one narrower than the strip: the ball rolls over it and the strip ends on the face behind
//   step      low faces in a row between a ridge and a notch; their walls lie between the grounds above and below
//   full round  one ball over the top of a thin wall or in a groove: it touches both sides and the face between them
//   doubt     a surface on which a result has come out unsound: new faces there get a close look from then on
//   change    the faces that go and those that come; nothing has happened until Work::Commit takes it
//   refusal   why something could not be done, with the cells in the way
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletTarget.h"

/// Rounds edges of a solid or shell. The ball rolls on through tangent edges that are asked for too. An edge that
/// cannot be rounded costs no other. The shape must be the caller's own: its edges get p-curves. A trial ends with the
/// first attempt, which may leave more edges sharp than need be, and unsound faces.
QORExport QORFilletOutcome QORFilletShape(const TopoDS_Shape& iShape, const std::vector<QORFilletTarget>& iTargets,
                                          const std::function<void()>& iPoll = {},
                                          const std::vector<QORFilletCorner>& iCorners = {},
                                          const std::vector<QORFilletLimit>& iLimits = {}, bool iIsTrial = false);
