#pragma once
#include "AutoMidSurface/Objects.h"
#include "Maths/LinePlaneFrame.h"

class QORPersistentBody;

/// How two faces of the part face each other across a wall, and of what kind faces are.
class QORExport QORAutoMidSurfaceAnalyzeUtil {
 public:
  using Context = QORkyvAutoMidSurfaceContext;

  /// What is to be known of two faces to make a pairing of them.
  struct Facing {
    int type = 0;  // of QORAutoMidSurfacePairing: exact, mirror or variable
    int mode = 0;  // 1 flat, 2 round
    double least = 0, most = 0, mean = 0;
    int side = 0;           // from which the middle is best offset
    double ratios[2] = {};  // share of each face that has the other opposite; negative when it is doubtful
    int trust = 0;
    bool isFillet = false;
    QORMathPlane plane;  // midway, of a mirror
  };
  /// E_FAIL when they face each other in no such way.
  static long ComputePairingType(Context* iContext, QORFace* iFace1, QORFace* iFace2, QORBody* iBody, Facing& oFacing);
  static QORAutoMidSurfacePairing* CreatePairing(Context* iContext, QORFace* iFace1, QORFace* iFace2,
                                                 const Facing& iFacing);
  static long IsExactPair(Context* iContext, QORFace* iFace1, QORFace* iFace2, QORBody* iBody);

  /// 1 on a rounding; radii at both its ends, the convexity as QORGMLumoFilletUtilities has it. ioSupports: two lists,
  /// the faces on either side are appended.
  static int IsFillet(Context* iContext, QORBody* iBody, QORFace* iFace, double& oRadiusA, double& oRadiusB,
                      int* oConvexity = 0, QORListPtrQORFace* ioSupports = 0);
  /// 1 when the surface itself is known as one.
  static int IsFillet(Context* iContext, QORPersistentBody* iBody, QORFace* iFace, int& oConvexity, short& oHasRadius,
                      double& oRadius, QORListPtrQORFace* ioSupports);
  static int IsPlanarFace(Context* iContext, QORBody* iBody, QORFace* iFace);
  static int AreFacesPlanar(const QORListPtrQORFace& iFaces);

  /// 1 one plane, 2 nearly, 0 two planes. The sense of normals doesn't matter.
  static int ComparePlanes(Context* iContext, const QORMathPlane& iOne, const QORMathPlane& iOther);
};
