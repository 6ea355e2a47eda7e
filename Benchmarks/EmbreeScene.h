/*
 * Builds an Embree scene from a list of triangles and answers two questions with it: how far a ray
 * runs, and how large a sphere fits at a point. The constructor does all the building, and both
 * queries only read the committed scene. A ray is answered by Embree alone; for a sphere it merely
 * proposes triangles, and the callback Shrink decides with the caller's own list. That list is
 * held by reference, so it has to outlive the scene and keep its order.
 */
#pragma once
// Triangles as Embree alone searches them, in single precision: what our own trees are measured against.
#include <embree3/rtcore.h>

#include <vector>

#include "Meshes/TriangleTree.h"

class EmbreeScene {
 public:
  using Triangle = QORTriangleTree::Triangle;

  explicit EmbreeScene(const std::vector<Triangle>& iTriangles) : _triangles(iTriangles) {
    // One device serves all scenes and is created with the first of them.
    static RTCDevice device = rtcNewDevice(nullptr);
    _scene = rtcNewScene(device);
    rtcSetSceneFlags(_scene, RTC_SCENE_FLAG_ROBUST);
    RTCGeometry geometry = rtcNewGeometry(device, RTC_GEOMETRY_TYPE_TRIANGLE);
    const size_t n = _triangles.size();
    auto* p =
        static_cast<float*>(rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 12, 3 * n));
    auto* c =
        static_cast<unsigned*>(rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 12, n));
    // Corners are not shared: triangle 1 uses 3, 4 and 5. So the number that Embree reports for a
    // triangle is its place in the list, on which Shrink relies.
    for (size_t i = 0; i < 3 * n; i++) c[i] = static_cast<unsigned>(i);
    for (const Triangle& t : _triangles)
      for (const QORMathPoint* corner : {&t.a, &t.b, &t.c})
        for (int k = 0; k < 3; k++) *p++ = static_cast<float>((*corner)[k]);
    rtcCommitGeometry(geometry);
    rtcAttachGeometry(_scene, geometry);
    // The attached geometry is kept by the scene, which holds a reference of its own.
    rtcReleaseGeometry(geometry);
    rtcCommitScene(_scene);
  }
  EmbreeScene(const EmbreeScene&) = delete;
  ~EmbreeScene() { rtcReleaseScene(_scene); }

  /// Way to the first triangle, 1e30 when there is none.
  double CastRay(const QORMathPoint& iPoint, const QORMathVector& iDirection, double iFrom) const {
    RTCIntersectContext context;
    rtcInitIntersectContext(&context);
    RTCRayHit ray{};
    // In the order of RTCRay: origin, near end, direction, time, far end, mask, id, flags. A hit
    // shortens the far end, counted in lengths of the direction: if that has length 2, a triangle
    // 10 away gives 5.
    ray.ray = {float(iPoint[0]),
               float(iPoint[1]),
               float(iPoint[2]),
               float(iFrom),
               float(iDirection[0]),
               float(iDirection[1]),
               float(iDirection[2]),
               0,
               1e30f,
               ~0u,
               0,
               0};
    ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
    rtcIntersect1(_scene, &context, &ray);
    return ray.ray.tfar;
  }

  /// Radius of the largest sphere that touches the point and that no triangle enters deeper than the slack.
  double GetLargestSphere(const QORMathPoint& iPoint, const QORMathVector& iInwards, double iSlack,
                          double iMost) const {
    Sphere sphere{*this, iPoint, iInwards, iSlack, iMost};
    RTCPointQueryContext context;
    rtcInitPointQueryContext(&context);
    RTCPointQuery query{};
    sphere.Place(query);
    rtcPointQuery(_scene, &query, &context, Shrink, &sphere);
    return sphere.radius;
  }

 private:
  struct Sphere {
    const EmbreeScene& scene;
    const QORMathPoint& point;
    const QORMathVector& inwards;
    double slack, radius;

    // Centre and radius have to change together, or the sphere would no longer touch the point.
    void Place(RTCPointQuery& ioQuery) const {
      const QORMathPoint centre = point + inwards * radius;
      ioQuery.x = float(centre[0]), ioQuery.y = float(centre[1]), ioQuery.z = float(centre[2]);
      ioQuery.radius = float(radius);
    }
  };

  // Embree calls this for triangles near the sphere. True tells it that the query has changed, so
  // that it can pass over what the smaller sphere no longer reaches.
  static bool Shrink(RTCPointQueryFunctionArguments* ioArguments) {
    auto* sphere = static_cast<Sphere*>(ioArguments->userPtr);
    if (!QORTriangleTree::Shrink(sphere->scene._triangles[ioArguments->primID], sphere->point, sphere->inwards,
                                 sphere->slack, sphere->radius))
      return false;
    sphere->Place(*ioArguments->query);
    return true;
  }

  const std::vector<Triangle>& _triangles;
  RTCScene _scene;
};
