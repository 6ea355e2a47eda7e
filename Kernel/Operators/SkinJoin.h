#pragma once
#include <map>
#include <vector>

#include "Topology/Operator.h"

/// Skins joined into one body where they meet, whatever the place looks like: corners, ribs, crossings, leaning walls.
/// Borders go on until they meet the others; what reaches beyond the place goes again.
///
///   QORSkinJoin join(factory, data, skins);
///   join.Grow(foot, 3);  // border edges of one skin; a little farther than needed
///   join.Run();
///
/// The journal leads each face back to its skins, and each edge at which skins meet to the borders that grew there.
class QORExport QORSkinJoin : public QORTopOperator {
  QORVUXDeclareMetaClass(QORSkinJoin);

 public:
  QORSkinJoin(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iSkins);
  /// Border edges of one of the skins go on by a length, each face on its own surface. With 0 they stay: they touch the
  /// others already. A skin that reaches beyond the others there, by up to half of this length, is cut back to them.
  void Grow(const QORListPtrQOREdge& iEdges, double iLength);
  struct Border {
    QORListPtrQOREdge edges;  // of one skin
    int continuity = 0;       // 0: what starts there touches the skin; 1: it goes on smoothly from it
    bool isLed = false;       // a surface leads from it to where the others meet
  };
  /// A surface between the borders of two skins, for those that run beside each other at different heights; from three
  /// or more borders surfaces lead to the line in their midst. Led ones have no part in that: the others are bridged
  /// without them, or grow until they meet, and a surface leads from each led one to the line in which they do. It keeps
  /// its width.
  void Bridge(const std::vector<Border>& iBorders);
  /// What grows ends on the skin of this solid at the latest.
  void SetSolid(QORBody* iSolid);
  /// Borders that are this near to each other touch; preset: only those that lie on each other.
  void SetGap(double iGap) { _gap = iGap; }
  /// Preset: faces on one surface and edges on one curve become one.
  void SetSimplify(bool iOn) { _simplify = iOn; }
  int RunOperator() override;

  /// Edges of the result where different skins meet.
  const QORListPtrQOREdge& GetSeams() const { return _seams; }
  /// Free edges of the bridges, which run from skin to skin.
  const QORListPtrQOREdge& GetLateral() const { return _lateral; }
  /// Edges that were to grow or to be bridged, and could not.
  const QORListPtrQOREdge& GetLeft() const { return _left; }
  /// The share, up to 1, over which such an edge has reached other skins, or one of them.
  double GetShare(QOREdge* iEdge, const QORBody* iSkin = nullptr) const;

 private:
  struct Growth {
    QORListPtrQOREdge edges;
    double length;
  };
  QORListPtrQORBody _skins;
  std::vector<Growth> _growths;
  std::vector<std::vector<Border>> _bridges;
  QORBody* _solid = nullptr;
  double _gap = 0;
  bool _simplify = true;
  QORListPtrQOREdge _seams, _lateral, _left;
  std::map<std::pair<QOREdge*, const QORBody*>, double> _reached;  // null: any skin
};
