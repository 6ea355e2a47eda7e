#pragma once
// Sharp edges of real parts, and what fillets make of them.
#include <unistd.h>
#include <BRepAdaptor_Surface.hxx>
#include <BRepLProp_SLProps.hxx>
#include <TopoDS.hxx>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "Topology/Objects.h"
#include "Topology/OcctBridge.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

// Of this process and its workers, also of those that have been ended.
inline double CpuSeconds() {
  double ticks = 0;
  const auto add = [&](const std::string& process) {
    std::ifstream file("/proc/" + process + "/stat");
    std::string text;
    std::getline(file, text);
    unsigned long user = 0, system = 0, endedUser = 0, endedSystem = 0;
    const size_t name = text.rfind(')');
    if (name != std::string::npos)
      std::sscanf(text.c_str() + name + 1, " %*c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %lu %lu %lu %lu", &user,
                  &system, &endedUser, &endedSystem);
    ticks += double(user + system + endedUser + endedSystem);
  };
  add("self");
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream children(thread.path() / "children");
    for (std::string child; children >> child;) add(child);
  }
  return ticks / double(sysconf(_SC_CLK_TCK));
}

inline bool IsSharp(QOREdge* edge, QORBody* body) {
  QORListPtrQORFace faces;
  TopologicalBasic::GetBnddFaces(edge, body, faces);
  return faces.Size() == 2 && QORIsSharp(edge, faces[1], faces[2]);
}

// Splines between rounded faces may waver about them by a degree: tangent in the middle, a kink on either side. No ball
// leaves a strip along such a seam.
inline bool IsWavering(QOREdge* edge, QORBody* body) {
  QORListPtrQORFace faces;
  TopologicalBasic::GetBnddFaces(edge, body, faces);
  QORCrvLimits limits;
  edge->GetLimits(limits);
  for (const double share : {0.4, 0.5, 0.6}) {
    QORCrvParam place;
    place.SetParam(share, limits.GetLow(), limits.GetHigh());
    if (edge->GetAngle(place, QORTopData(), faces[1], faces[2]) == 0) return true;
  }
  return false;
}

inline QORListPtrQOREdge SharpEdges(QORBody* body) {
  QORListPtrQORCell cells;
  body->GetCells(1, cells);
  QORListPtrQOREdge sharp;
  for (QORCell* cell : cells)
    if (IsSharp(cell->CastToEdge(), body) && !IsWavering(cell->CastToEdge(), body)) sharp.Append(cell->CastToEdge());
  return sharp;
}

// Across a strip the surface bends as the ball does.
inline double RadiusOf(QORFace* strip) {
  const BRepAdaptor_Surface surface(TopoDS::Face(QOROcctBridge::ToOcct(strip)));
  BRepLProp_SLProps middle(surface, (surface.FirstUParameter() + surface.LastUParameter()) / 2,
                           (surface.FirstVParameter() + surface.LastVParameter()) / 2, 2, 1e-9);
  if (!middle.IsCurvatureDefined()) return 0;
  return 1 / std::max(std::abs(middle.MaxCurvature()), std::abs(middle.MinCurvature()));
}
