#pragma once
// Whether two faces go on smoothly in each other at their edge. Who also asks for convexity calls
// QOREdge::GetSharpness.
//
//   if (QORIsSharp(edge, face, other)) edges.Append(edge);
#include "Topology/Cells.h"

/// Smooth is an edge whose faces have one tangent plane all along it, within half a degree, sharp one where they have
/// two at some place. Neither is known where the faces do not meet at the edge or have no normals there. Without a
/// shell the one that holds both faces tells how they are turned.
QORExport bool QORIsSmooth(QOREdge* iEdge, QORFace* iOne, QORFace* iOther, double iAngTol = QORSmoothAngle,
                           QORShell* iShell = 0);
QORExport bool QORIsSharp(QOREdge* iEdge, QORFace* iOne, QORFace* iOther, double iAngTol = QORSmoothAngle,
                          QORShell* iShell = 0);
