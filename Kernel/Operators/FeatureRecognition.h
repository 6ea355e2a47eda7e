#pragma once
// What faces are to each other in a part.
#include "Base/Export.h"

class QORBody;
class QOREdge;
class QORFace;
class QORGeoFactory;
class QORMathPoint;
class QORSoftwareConfiguration;
class QORSurParam;

class QORExport QORAutoFilletMacroEdgeUtilities {
 public:
  QORAutoFilletMacroEdgeUtilities(QORSoftwareConfiguration*, QORGeoFactory*, QORBody* iBody) : _body(iBody) {}
  /// The sharp edge of this convexity (±1) between two faces that may have a few others between them; of several the
  /// nearest to the point. Null when there is none.
  QOREdge* FindEdge(QORFace* iFirst, const QORSurParam&, QORFace* iSecond, const QORSurParam&,
                    const QORMathPoint& iPoint, int iConvexity) const;

 private:
  QORBody* _body;
};
