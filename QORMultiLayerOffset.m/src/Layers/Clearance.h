#pragma once
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "Layers/LayerMaker.h"

namespace layers {

/// Layers are made each by itself. Here they are compared: of those that run through each other as few as possible are
/// refused.
class Clearance {
 public:
  Clearance(const Laminate& iLaminate, double iSag) : _laminate(iLaminate), _sag(iSag) {}
  void Add(const QORMLOPolyMorphingInput& iInput, int iID, Layer& ioLayer);
  /// The layers that are refused lose their bodies, and tell the faces where they run through others. False when the
  /// caller has interrupted: then nothing has changed.
  bool Settle(const LayerMaker& iMaker);

 private:
  using Corners = std::set<const QORCell*>;
  struct Known {
    int id;
    Layer* layer;
    bool isSkin;                                  // as it is
    std::unique_ptr<QORSkinMesh> mesh, fineMesh;  // the second one once it is needed
    std::map<const QORFace*, Corners> corners;    // of the skin, round the faces from which its own come
  };
  struct Crossing {
    size_t one, other;
    QORMathPoint place;
  };
  Corners FindCommonCorners(int iOne, int iOther) const;
  bool FindCrossings(const LayerMaker& iMaker, std::vector<Crossing>& oCrossings);
  const QORSkinMesh& FineMeshOf(Known& ioLayer) const;
  QORListPtrQORCell OriginsOf(const Known& iLayer, QORFace* iFace) const;
  void Refuse(size_t iRank, const std::vector<Crossing>& iCrossings);
  void AddFaces(const Known& iLayer, const QORMathPoint& iPlace, QORListPtrQORCell& ioFaces) const;

  const Laminate& _laminate;
  const double _sag;
  std::vector<Known> _known;
};

}  // namespace layers
