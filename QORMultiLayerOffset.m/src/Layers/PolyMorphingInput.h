#pragma once
#include <string>

#include "Layers/Laminate.h"

/// What a layer is made of: the faces that carry it, how high it lies over them, and what it keeps clear of.
class QORMLOPolyMorphingInput {
 public:
  QORMLOPolyMorphingInput(const layers::Laminate& iLaminate, int iID, layers::Heights::Ground& ioGround);
  const QORListPtrQORCell& GetFaces() const { return _faces; }
  const layers::Heights& GetHeights() const { return _heights; }
  const layers::Neighbours& GetNeighbours() const { return _neighbours; }
  double GetThinnest() const { return _thinnest; }  // of the plies beneath; infinite when there is none
  /// False: the layer is its part of the skin, as it is.
  bool IsMorphingNeeded() const;
  /// Layers with one signature come out the same.
  std::string GetSignature() const;

 private:
  QORBody* _skin;
  bool _isIndependent;
  double _finest;
  QORListPtrQORCell _faces;
  layers::Heights _heights;
  layers::Neighbours _neighbours;
  double _thinnest;
};
