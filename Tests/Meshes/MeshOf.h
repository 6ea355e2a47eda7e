#pragma once
#include <gtest/gtest.h>

#include "Meshes/PolyMesh.h"
#include "Meshes/Tessellation.h"

/// A mesh of a body, for the tests of what works on meshes.
inline QORVar<QORIPolyMesh> Mesh(QORBody* iBody, double iSag, double iStep) {
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  mesh->Release();
  const QORTessSettings settings(iSag, iStep, M_PI / 4, 0, 2, 3, "test");
  EXPECT_EQ(QORTessPolyMeshTessellator().Compute(iBody, settings, mesh, nullptr, "test"), 0);
  return mesh;
}
