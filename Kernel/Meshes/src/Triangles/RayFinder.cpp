#include "Triangles/RayFinder.h"

#include <embree3/rtcore.h>
#include <tbb/task_arena.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <new>

static RTCDevice Device() {
  // It asks for large pages first. Where there are none, that leaves the mark of a failed allocation on the thread, for
  // which a whole run would be done again.
  static RTCDevice device = [] {
    const int before = errno;
    RTCDevice made = rtcNewDevice(nullptr);
    if (!made) throw std::bad_alloc();
    errno = before;
    return made;
  }();
  return device;
}

/// It raises nothing, but remembers for each thread what went wrong. With calls as below that is a lack of memory.
static void CheckMemory() {
  if (rtcGetDeviceError(Device()) != RTC_ERROR_NONE) throw std::bad_alloc();
}

QORRayFinder::QORRayFinder(const std::vector<QORTriangleTree::Triangle>& iTriangles, const QORMathPoint& iMiddle,
                           double iSize)
    : _scene(nullptr), _margin(2e-7 * iSize) {
  std::unique_ptr<RTCSceneTy, decltype(&rtcReleaseScene)> scene(rtcNewScene(Device()), &rtcReleaseScene);
  const std::unique_ptr<RTCGeometryTy, decltype(&rtcReleaseGeometry)> owner(
      rtcNewGeometry(Device(), RTC_GEOMETRY_TYPE_TRIANGLE), &rtcReleaseGeometry);
  CheckMemory();
  RTCGeometry const geometry = owner.get();
  rtcSetSceneFlags(scene.get(), RTC_SCENE_FLAG_ROBUST);
  const size_t count = iTriangles.size();
  auto* points = static_cast<float*>(
      rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, 3 * sizeof(float), 3 * count));
  auto* corners = static_cast<unsigned*>(
      rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3, 3 * sizeof(unsigned), count));
  CheckMemory();
  for (size_t i = 0; points && corners && i < count; i++) {
    const QORMathPoint* triangle[3] = {&iTriangles[i].a, &iTriangles[i].b, &iTriangles[i].c};
    for (size_t k = 0; k < 3; k++) {
      for (int axis = 0; axis < 3; axis++) *points++ = static_cast<float>((*triangle[k])[axis] - iMiddle[axis]);
      *corners++ = static_cast<unsigned>(3 * i + k);
    }
  }
  rtcCommitGeometry(geometry);
  rtcAttachGeometry(scene.get(), geometry);
  // The scene remembers the parallel loop in which it was built, and a loop that fails later looks there. So it must be
  // built in none.
  static tbb::task_arena apart;
  apart.execute([&] {
    rtcCommitScene(scene.get());
    CheckMemory();
  });
  _scene = scene.release();
}

QORRayFinder::~QORRayFinder() { rtcReleaseScene(_scene); }

int QORRayFinder::Find(const QORMathVector& iOrigin, const QORMathVector& iDirection, double iFrom, double iTo) const {
  RTCIntersectContext context;
  rtcInitIntersectContext(&context);
  RTCRayHit ray{};
  ray.ray.org_x = static_cast<float>(iOrigin[0]);
  ray.ray.org_y = static_cast<float>(iOrigin[1]);
  ray.ray.org_z = static_cast<float>(iOrigin[2]);
  ray.ray.dir_x = static_cast<float>(iDirection[0]);
  ray.ray.dir_y = static_cast<float>(iDirection[1]);
  ray.ray.dir_z = static_cast<float>(iDirection[2]);
  ray.ray.tnear = static_cast<float>(std::max(iFrom - _margin, 0.0));
  ray.ray.tfar = static_cast<float>(std::min(iTo + _margin, 1e30));
  ray.ray.mask = ~0u;
  ray.hit.geomID = RTC_INVALID_GEOMETRY_ID;
  rtcIntersect1(_scene, &context, &ray);
  return ray.hit.geomID == RTC_INVALID_GEOMETRY_ID ? -1 : static_cast<int>(ray.hit.primID);
}
