// How an unfold is recorded and described.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Base/System.h"
#include "Base/Trace.h"
#include "FrameRecord.h"
#include "Geometry/Factory.h"
#include "QORFrFShellUnfoldMessages.h"
#include "QORMappingFunctionComparator.h"
#include "QORTopFrFShellUnfoldImpl.h"
#include "ShellQueries.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

// Recording.

void DescribeFrame(QORRecordFields& ioFields, const char* const iLabels[3], QORMathPoint& ioOrigin,
                   QORMathVector& ioFirst, QORMathVector& ioSecond) {
  double values[9];
  for (int k = 0; k < 3; k++) values[k] = ioOrigin[k], values[3 + k] = ioFirst[k], values[6 + k] = ioSecond[k];
  for (int k = 0; k < 9; k++) k < 3 ? ioFields.Length(iLabels[0], values[k]) : ioFields(iLabels[k / 3], values[k]);
  ioOrigin = QORMathPoint(values[0], values[1], values[2]);
  ioFirst = QORMathVector(values[3], values[4], values[5]);
  ioSecond = QORMathVector(values[6], values[7], values[8]);
}

namespace {

void DescribePlane(QORRecordFields& ioFields, const char* const iLabels[3], std::unique_ptr<QORMathPlane>& ioPlane) {
  QORMathPoint origin;
  QORMathVector first, second;
  if (ioPlane)
    origin = ioPlane->GetOrigin(), first = ioPlane->GetFirstDirection(), second = ioPlane->GetSecondDirection();
  DescribeFrame(ioFields, iLabels, origin, first, second);
  if (ioFields.IsReading()) ioPlane = std::make_unique<QORMathPlane>(origin, first, second);
}

void DescribeAngles(QORRecordFields& ioFields, QORRawColldouble& ioAngles) {
  std::vector<double> angles(ioAngles.begin(), ioAngles.end());
  ioFields.Each("NbWireEndAngles", angles,
                [](QORRecordFields& ioRecord, double& ioAngle) { ioRecord("WireEndAngles[i]", ioAngle); });
  if (!ioFields.IsReading()) return;
  ioAngles.RemoveAll();
  for (const double angle : angles) ioAngles.Append(angle);
}

template <class Object>
void DescribeObjects(QORRecordFields& ioFields, const char* iCount, const char* iEach, QORGMList<Object>& ioObjects) {
  std::vector<Object*> objects(ioObjects.begin(), ioObjects.end());
  ioFields.Each(iCount, objects, [&](QORRecordFields& ioRecord, Object*& ioObject) { ioRecord(iEach, ioObject); });
  if (!ioFields.IsReading()) return;
  ioObjects.RemoveAll();
  for (Object* object : objects) ioObjects.Append(object);
}

}  // namespace

void QORTopFrFShellUnfoldImpl::Describe(QORRecordFields& ioFields) {
  DescribeObjects(ioFields, "EdgeListSize", "edges2TearList[i]", _EdgesToTear);
  enum : short { Nowhere, AtVertex, AtWire, AtPlane, AtFace };
  short location = _InitialVertex && _InitialEdge && _InitialFace ? AtVertex
                   : _FixedWire                                   ? AtWire
                   : !_NewPositionPlane                           ? Nowhere
                   : _NewPositionFace                             ? AtFace
                                                                  : AtPlane;
  ioFields("InitialLocation", location);
  _InitialLocationGiven = location != Nowhere;
  if (location == AtVertex) {
    ioFields("pInitialVertex", _InitialVertex), ioFields("pInitialEdge", _InitialEdge);
    ioFields("pInitialFace", _InitialFace);
  }
  if (location == AtWire) ioFields("pFixedWire", _FixedWire);
  static const char* const initial[] = {"NewPositionPlane_Origin", "NewPositionPlane_DirX", "NewPositionPlane_DirY"};
  if (location >= AtPlane) DescribePlane(ioFields, initial, _NewPositionPlane);
  if (location == AtFace) ioFields("NewPositionFace", _NewPositionFace);
  bool hasTarget = _TargetPlane != nullptr;
  ioFields("TargetLocation", hasTarget);
  static const char* const target[] = {"TargetPlane_Origin", "TargetPlane_DirX", "TargetPlane_DirY"};
  if (hasTarget) DescribePlane(ioFields, target, _TargetPlane);
  bool differentiate = _DifferentiateTearedEdges, mappingOnly = _ComputeMappingFunction;
  short type = _JournalItemType;
  ioFields("DifferentiateTearedEdges", differentiate), ioFields("ItemType", type);
  DescribeObjects(ioFields, "NbEdgesToFix", "CellsToFix[i]", _CellsToFix);
  DescribeObjects(ioFields, "NbWiresToFix", "WiresToConstraint[i]", _WireConstraints._Wires);
  DescribeObjects(ioFields, "NbWiresImages", "WiresImages[i]", _WireConstraints._Images);
  DescribeAngles(ioFields, _WireConstraints._Wires.Size() ? _WireConstraints._Angles : _CellsToFixAngles);
  ioFields.Each("NbWiresLaws", _WireConstraints._Laws,
                [](QORRecordFields& ioRecord, QORLaw*& ioLaw) { ioRecord("Laws[k + offset]", ioLaw); });
  ioFields("FittingWithAddedPoints", _FittingWithAddedPoints), ioFields("computeMappingFunc", mappingOnly);
  bool isTracked = _CreateUnfoldedShellTrackingAttribute;
  ioFields("createUnfoldedShellTrackingAttribute", isTracked), ioFields("ARAP_mode", _ARAPMode);
  if (!ioFields.IsReading()) return;
  _DifferentiateTearedEdges = differentiate, _JournalItemType = QORVUXJournal::Type(type);
  _ComputeMappingFunction = mappingOnly, _CreateUnfoldedShellTrackingAttribute = isTracked;
  const char* const unwraps = QORGetEnv("ForceLoadTopUVUnwrap");
  if (!mappingOnly || !unwraps || !std::atoi(unwraps)) return;
  _UVUnwrapOperator.reset(QORPGMCreateTopUVUnwrap(GetFactory(), {GetSoftwareConfiguration(), nullptr}, _InputBody));
  _UVUnwrapOperator->SetEdgesToTear(_EdgesToTear);
}

QORImplementRecord(QORTopFrFShellUnfoldImpl, QORTopFrFShellUnfold, .version = 9, .oldest = 9) {
  QORBody* const shell = iInputs.Body(1);
  if (!GetOnlyShell(shell)) QORFail(QORUnfoldInvalidSkin, iFactory, GetFaces(shell));
  return new QORTopFrFShellUnfoldImpl(iFactory, iData, shell);
}

void QORTopFrFShellUnfoldImpl::WriteOutput(QORVUXStream& ioStream) {
  QORTopShellUnfoldCommon::WriteOutput(ioStream);
  if (_MappingFunction && _ComputeMappingFunction) _MappingFunction->Stream(ioStream);
}

/// Without a body it is the mapping that must be the same.
unsigned char QORTopFrFShellUnfoldImpl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iLevel) {
  const unsigned char isValid = QORTopShellUnfoldCommon::ValidateOutput(ioStream, ioOut, iLevel);
  if (!_ComputeMappingFunction || !_MappingFunction) return isValid;
  const QORVar<QORPolyMeshMappingFunction> recorded =
      new QORPolyMeshMappingFunction(ioStream, GetSoftwareConfiguration());
  recorded->Release();
  const QORMappingFunctionComparator comparator(GetFactory()->GetResolution(), ioOut);
  return isValid && !comparator.Compare(*_MappingFunction, *recorded);
}

void QORTopFrFShellUnfoldImpl::Dump(QORVUXOutput& ioOut) {
  auto yes = [](bool iOn) { return iOn ? "TRUE" : "FALSE"; };
  auto tag = [](QORGeometry* iObject) { return iObject ? int(iObject->GetPersistentTag()) : 0; };
  ioOut << "\nNo. of edges to tear: " << _EdgesToTear.Size() << "\n";
  for (int i = 1; i <= _EdgesToTear.Size(); i++)
    if (_EdgesToTear[i]) ioOut << i << ") " << tag(_EdgesToTear[i]) << "\n";
  ioOut << "\nUnfoldLocation => PlaneForUnfolding: ";
  _UnfoldPlaneGeometry ? ioOut << tag(_UnfoldPlaneGeometry) : ioOut << "Not Provided";
  ioOut << " ; Origin: ";
  _UnfoldOriginPoint ? ioOut << tag(_UnfoldOriginPoint) : ioOut << "Not Provided";
  ioOut << "\n\nInitialLocation => ";
  if (_InitialLocationGiven) {
    ioOut << "InitialVertex : " << tag(_InitialVertex) << " ; InitialEdge: " << tag(_InitialEdge)
          << " ; InitialFace: " << tag(_InitialFace) << " ; FixedWire  : " << tag(_FixedWire)
          << " ; NewPositioningPlane  : ";
    _NewPositionPlane ? ioOut << *_NewPositionPlane << " ; NewPositionFace  : " << tag(_NewPositionFace) : ioOut << 0;
  } else {
    ioOut << "Not Provided";
  }
  ioOut << "\n\nTargetLocation => ";
  _TargetPlane ? ioOut << " TargetPlane  : " << *_TargetPlane : ioOut << "Not Provided";
  ioOut << "\n\nJournalOptions => DifferentiateTearedEdges: " << yes(_DifferentiateTearedEdges)
        << " ; ItemType: " << int(_JournalItemType) << "\n\nAccurateEdgeMerging: " << yes(_FittingWithAddedPoints)
        << "\n"
        << std::string(37, '-') << " Fixation/Constrained parameters " << std::string(45, '-') << "\n";
  ioOut << "No. of edges to fix: " << _CellsToFix.Size() << "\n";
  for (int i = 1; i <= _CellsToFix.Size(); i++) {
    ioOut << i << ") " << tag(_CellsToFix[i]);
    if (_CellsToFixAngles.Size())
      ioOut << " StartAngle = " << _CellsToFixAngles[2 * i - 1] << " EndAngle = " << _CellsToFixAngles[2 * i];
    ioOut << "\n";
  }
  ioOut << "\nNo. of wires to fix: " << _WireConstraints._Wires.Size() << "\n";
  for (int i = 1; i <= _WireConstraints._Wires.Size(); i++)
    ioOut << i << ") WireToFix: " << tag(_WireConstraints._Wires[i])
          << " , ImageWire: " << tag(_WireConstraints._Images[i])
          << " , Law: " << tag(_WireConstraints._Laws.empty() ? nullptr : _WireConstraints._Laws[size_t(i - 1)])
          << " , StartAngle: " << _WireConstraints._Angles[2 * i - 1]
          << " , EndAngle: " << _WireConstraints._Angles[2 * i] << "\n";
  ioOut << std::string(123, '-') << "\n\n";
  QORTopShellUnfoldCommon::Dump(ioOut);
}
