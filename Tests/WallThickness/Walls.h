#pragma once
// An analysis in one line, and places on its result:
//
//   const Walls walls(Shapes::Box(&factory, 100, 60, 10), QORTopWallThickness3D::SphereMethod, .01, 2);
//   EXPECT_NEAR(walls.At({50, 30, 10}), 10, .01);
#include <gtest/gtest.h>

#include <memory>

#include "../Meshes/MeshChecks.h"
#include "QORTopWallThickness.h"
#include "QORWallThicknessPolyhedralBody.h"
#include "Support/Shapes.h"

struct Walls {
  std::unique_ptr<QORTopWallThickness3D> operation;
  std::unique_ptr<QORWallThicknessPolyhedralBody> body;

  Walls(QORBody* iBody, QORTopWallThickness3D::MethodType iMethod, double iSag, double iMaxLength)
      : operation(QORCreateTopWallThickness3D(iBody->GetFactory(), QORTopData(), iBody)) {
    if (iMethod == QORTopWallThickness3D::NormalRayMethod) operation->UseNormalRayMethod();
    operation->SetTessellationSettings(iSag, iMaxLength);
    EXPECT_EQ(operation->Run(), 0);
    body.reset(operation->DetachResultingPolyhedralBody());
  }

  double At(const QORMathPoint& iPoint) const { return body->GetThicknessNearPoint(iPoint); }
  double GetArea() const {
    double area = 0;
    for (int i = 1; i <= body->GetNbFaces(); i++) area += MeshChecks(*body->GetFace(i)->GetMesh()).area;
    return area;
  }

  struct Sample {
    QORMathPoint point;
    QORMathVector inwards;
    double thickness;
    bool closeToSharpEdge;
  };
  /// About so many vertices, spread over all faces.
  std::vector<Sample> GetSamples(int iCount) const {
    std::vector<Sample> all, some;
    for (int i = 1; i <= body->GetNbFaces(); i++) {
      const QORWallThicknessPolyhedralFace* face = body->GetFace(i);
      QORMathPoint point;
      for (int vertex = 1; vertex <= face->GetMesh()->GetMaxVertex(); vertex++)
        if (face->GetMesh()->GetPosition(vertex, point) == S_OK) {
          const auto* value = face->GetVertexAttribute(vertex);
          all.push_back({point, value->direction, value->thickness, face->IsCloseToSharpEdge() != 0});
        }
    }
    const double stride = std::max(1., double(all.size()) / iCount);
    for (double i = 0; i < double(all.size()); i += stride) some.push_back(all[size_t(i)]);
    return some;
  }
};
