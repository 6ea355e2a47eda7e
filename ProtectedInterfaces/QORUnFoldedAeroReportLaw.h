#pragma once
// Which place on the bend line of a folded shell answers to which place on that of its flat pattern.
#include "Geometry/Factory.h"
#include "Topology/Body.h"

/// A point on a wire, by its edge or by a point body.
class QORExport QORUnFoldedVertex {
 public:
  explicit QORUnFoldedVertex(QORGeoFactory* iFactory) : _Factory(iFactory) {}
  ~QORUnFoldedVertex();  // the point body goes with it
  QORUnFoldedVertex(const QORUnFoldedVertex&) = delete;

  QORBody* _Object = nullptr;
  QORWire* _Wire = nullptr;  // it lies on this one, and on its edge
  double _CellNumber = -1;   // from 1; -1: not known
  double _Param = 0;         // on the curve of that edge
  QORGeoFactory* _Factory;
};

/// Derive it to give a law of your own.
class QORExport QORUnFoldedAeroReportLaw : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORUnFoldedAeroReportLaw);

 public:
  virtual int GetReportLawType() = 0;  // 1 global, 2 isotopological, 3 and 4 by marked places
  // The image is the caller's. Negative when the place has none.
  virtual long FindEquivalentPointFromWire1ToWire2(QORUnFoldedVertex* iPlace, QORUnFoldedVertex*& oImage) = 0;
  virtual long FindEquivalentPointFromWire2ToWire1(QORUnFoldedVertex* iPlace, QORUnFoldedVertex*& oImage) = 0;
};

#define QORDeclareReportLaw(Class)                          \
  class QORExport Class : public QORUnFoldedAeroReportLaw { \
    QORVUXDeclareMetaClass(Class);                          \
  }
QORDeclareReportLaw(QORUnFoldedAeroGlobalReportLaw);
QORDeclareReportLaw(QORUnFoldedAeroIsotopologicalReportLaw);
QORDeclareReportLaw(QORUnFoldedAeroMapping3DReportLaw);
QORDeclareReportLaw(QORUnFoldedAeroCCVMapping3DReportLaw);

// Null when the two wires do not answer to each other in this way.
/// At the same share of the whole length.
QORExport QORUnFoldedAeroGlobalReportLaw* QORCreateUnFoldedAeroGlobalReportLaw(QORGeoFactory* iFactory,
                                                                               QORSoftwareConfiguration* iConfiguration,
                                                                               QORBody* iWire1, QORBody* iWire2);
/// At the same share of the same edge.
QORExport QORUnFoldedAeroIsotopologicalReportLaw* QORCreateUnFoldedAeroIsotopologicalReportLaw(
    QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iWire1, QORBody* iWire2);
/// Between points that the edges carry, see QORUnFoldedAeroArrayUtilities: as many on both edges of a pair.
QORExport QORUnFoldedAeroMapping3DReportLaw* QORCreateUnFoldedAeroMapping3DReportLaw(
    QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iWire1, QORBody* iWire2);
/// Between places that the wires carry: a parameter and the number of its edge, from 1.
QORExport QORUnFoldedAeroCCVMapping3DReportLaw* QORCreateUnFoldedAeroCCVMapping3DReportLaw(
    QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iWire1, QORBody* iWire2);
