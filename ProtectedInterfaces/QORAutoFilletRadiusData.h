#pragma once
#include "Base/CellLists.h"

/// A radius of its own for one edge. Of a closed one, which a body has in two halves, either stands for both.
class QORExport QORAutoFilletRadiusData {
 public:
  QORAutoFilletRadiusData(QOREdge* iEdge = 0, double iRadius = 0);
  QOREdge* GetEdge() const { return _edge; }
  unsigned int GetEdgeTag() const { return _tag; }
  double GetRadius() const { return _radius; }

 private:
  QOREdge* _edge;
  unsigned int _tag;
  double _radius;
};
QORDeclareListVal(QORAutoFilletRadiusData);
QORDeclareListPtr(QORAutoFilletRadiusData);
