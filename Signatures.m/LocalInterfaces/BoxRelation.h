#pragma once
#include <array>

#include "BodyPair.h"
#include "Maths/LinePlaneFrame.h"

/// How strictly the places of two faces are compared.
struct PlaceTest {
  enum Level { Directions, Places, DirectionsOfPlaces } level = DirectionsOfPlaces;  // each asks the former ones, too
  bool isLenient = false;  // faces of which one bends much more than the other pass
};

/// The frame in which both bodies are compared. Faces that look alike may lie at opposite ends: their places in the
/// oriented boxes tell them apart, once it is known which axis of one box is which of the other.
class BoxRelation {
 public:
  /// To each axis of box 1 the one of box 2, negative when it runs against it.
  using Axes = std::array<int, 3>;

  explicit BoxRelation(BodyPair& ioBodies) : _bodies(&ioBodies) {}

  /// Measures the boxes. A motion that carries one body onto the other carries the box along, and decides the relation.
  void Measure(const QORMathTransformation* iMotion);
  /// How much the tilt of faces says, from 0 to 1: nothing when the bodies have other proportions.
  double GetTiltSignatureWeight() const { return _tiltWeight; }

  /// The turn under which most matches point the same way. It must be the only one, or leave out less than half as many
  /// as the next one does: on a plate most faces follow several.
  void ComputeOBBsRelation(const SimilarFacesMap& iPairs);
  bool IsKnown() const { return _isKnown; }
  bool IsOpen() const { return _second[0] != 0; }  // between two turns
  Axes GetFirst() const { return _axes; }
  Axes GetSecond() const { return _second; }
  void Take(const Axes& iAxes) { _axes = iAxes, _isKnown = true; }
  void Forget() { _isKnown = false; }
  bool IsMirrored() const { return _isMirrored; }  // left is right in the other body

  /// Whether a face of body 1 and one of body 2 can lie at the same place, as far as is known.
  bool FollowsOBBsDirs(QORFace* iFace1, QORFace* iFace2, PlaceTest iTest = {}) const;

 private:
  /// The middle of an oriented box, and half the way from side to side along each axis.
  struct Frame {
    QORMathPoint centre;
    QORMathVector axes[3];
    double reach[3] = {};
    QORMathVector GetHalfDiagonal() const { return axes[0] * reach[0] + axes[1] * reach[1] + axes[2] * reach[2]; }
  };
  static bool MeasureBox(QORBody* iBody, Frame& oFrame);
  bool FollowsOBBsDirs(const Axes& iAxes, QORFace* iFace1, QORFace* iFace2, PlaceTest iTest, bool iIsSearching) const;
  bool LieAlike(const FaceLook& iLook1, const FaceLook& iLook2, const QORMathVector iAxes2[3], PlaceTest iTest,
                bool iIsSearching) const;

  BodyPair* _bodies;
  Frame _boxes[2];
  Axes _axes{}, _second{};
  bool _isKnown = false, _isMirrored = false;
  double _tiltWeight = 1;
};
