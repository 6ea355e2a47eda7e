// How an unfold is recorded and described.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "QORFrFShellUnfoldMessages.h"
#include "QORMappingFunctionComparator.h"
#include "QORTopFrFShellUnfoldImpl.h"
#include "ShellQueries.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

// Recording.

namespace {

enum Location : short { Nowhere, AtVertex, AtWire, AtPlane, AtFace };

void DescribePlane(QORRecordFields& ioFields, const char* const iLabels[3], std::unique_ptr<QORMathPlane>& ioPlane) {
  QORMathPoint origin;
  QORMathVector first, second;
  if (ioPlane)
    origin = ioPlane->GetOrigin(), first = ioPlane->GetFirstDirection(), second = ioPlane->GetSecondDirection();
  ioFields(iLabels[0], origin), ioFields(iLabels[1], first), ioFields(iLabels[2], second);
  if (ioFields.IsReading()) ioPlane = std::make_unique<QORMathPlane>(origin, first, second);
}
constexpr const char* kInitial[] = {"NewPositionPlane_Origin", "NewPositionPlane_DirX", "NewPositionPlane_DirY"};
constexpr const char* kTarget[] = {"TargetPlane_Origin", "TargetPlane_DirX", "TargetPlane_DirY"};

void DescribeAngles(QORRecordFields& ioFields, QORRawColldouble& ioAngles) {
  std::vector<double> angles(ioAngles.begin(), ioAngles.end());
  ioFields.Each("NbWireEndAngles", angles,
                [](QORRecordFields& ioRecord, double& ioAngle) { ioRecord("WireEndAngles[i]", ioAngle); });
  if (!ioFields.IsReading()) return;
  ioAngles.RemoveAll();
  for (const double angle : angles) ioAngles.Append(angle);
}

template <class Count, class Object>
void DescribeObjects(QORRecordFields& ioFields, const char* iCount, const char* iEach, QORGMList<Object>& ioObjects) {
  std::vector<Object*> objects(ioObjects.begin(), ioObjects.end());
  ioFields.Each<Count>(iCount, objects,
                       [&](QORRecordFields& ioRecord, Object*& ioObject) { ioRecord(iEach, ioObject); });
  if (!ioFields.IsReading()) return;
  ioObjects.RemoveAll();
  for (Object* object : objects) ioObjects.Append(object);
}

}  // namespace

void QORTopFrFShellUnfoldImpl::Describe(QORRecordFields& ioFields) {
  ioFields.GetVersion() < 4 ? ReadNumberedSettings(ioFields) : DescribeSettings(ioFields);
}

void QORTopFrFShellUnfoldImpl::DescribeSettings(QORRecordFields& ioFields) {
  short version = 9;
  QORBody* body = _InputBody;
  ioFields("iVersion", version), ioFields("pBody", body);
  if (version < 4 || version > 9) ioFields.Refuse("settings of this version are not known here");
  DescribeObjects<short>(ioFields, "EdgeListSize", "edges2TearList[i]", _EdgesToTear);
  short location = _InitialVertex && _InitialEdge ? AtVertex
                   : _FixedWire                   ? AtWire
                   : !_NewPositionPlane           ? Nowhere
                   : _NewPositionFace             ? AtFace
                                                  : AtPlane;
  ioFields("InitialLocation", location);
  _InitialLocationGiven = location != Nowhere;
  if (location == AtVertex) {
    ioFields("pInitialVertex", _InitialVertex), ioFields("pInitialEdge", _InitialEdge);
    ioFields("pInitialFace", _InitialFace);
  }
  if (location == AtWire) ioFields("pFixedWire", _FixedWire);
  if (location >= AtPlane) DescribePlane(ioFields, kInitial, _NewPositionPlane);
  if (location == AtFace) ioFields("NewPositionFace", _NewPositionFace);
  TakeUnfoldLocation();
  short hasTarget = _TargetPlane != nullptr;
  ioFields("TargetLocation", hasTarget);
  if (hasTarget) DescribePlane(ioFields, kTarget, _TargetPlane);
  bool differentiates = _DifferentiateTearedEdges, isMappingOnly = _ComputeMappingFunction;
  short type = _JournalItemType;
  ioFields("DifferentiateTearedEdges", differentiates), ioFields("ItemType", type);
  DescribeObjects<int>(ioFields, "NbEdgesToFix", "CellsToFix[i]", _CellsToFix);
  QORUnfoldWireConstraints& wires = _WireConstraints;
  DescribeObjects<int>(ioFields, "NbWiresToFix", "WiresToConstraint[i]", wires._Wires);
  if (wires._Wires.Size()) {
    for (int i = 1; i <= wires._Wires.Size(); i++) {
      QORBody* image = ioFields.IsReading() ? nullptr : wires._Images[i];
      ioFields("WiresImages[i]", image);
      if (ioFields.IsReading()) wires._Images.Append(image);
    }
    DescribeAngles(ioFields, wires._Angles);
    ioFields.Each("NbWiresLaws", wires._Laws,
                  [](QORRecordFields& ioRecord, QORLaw*& ioLaw) { ioRecord("Laws[k + offset]", ioLaw); });
  } else if (version >= 6) {
    DescribeAngles(ioFields, _CellsToFixAngles);
  }
  bool isTracked = _CreateUnfoldedShellTrackingAttribute;
  if (version >= 5) ioFields("FittingWithAddedPoints", _FittingWithAddedPoints);
  if (version >= 7) ioFields("computeMappingFunc", isMappingOnly);
  if (version >= 8) ioFields("createUnfoldedShellTrackingAttribute", isTracked);
  short mode = _ARAPMode;
  if (version >= 9) ioFields("ARAP_mode", mode);
  if (!ioFields.IsReading()) return;
  _DifferentiateTearedEdges = differentiates, _JournalItemType = QORVUXJournal::Type(type);
  _ComputeMappingFunction = isMappingOnly, _CreateUnfoldedShellTrackingAttribute = isTracked;
  CheckReadConstraints();
  const auto getWish = [](const char* name) { return QORGetEnv(name) ? std::atoi(QORGetEnv(name)) : 0; };
  const int wish = getWish("FrFShellUnfold_ReduceDistortionMode");
  SetARAPMode((unsigned short)(wish ? wish : mode));
  if (!isMappingOnly || !getWish("ForceLoadTopUVUnwrap")) return;
  _UVUnwrapOperator.reset(QORPGMCreateTopUVUnwrap(GetFactory(), {GetSoftwareConfiguration(), nullptr}, _InputBody));
  _UVUnwrapOperator->SetEdgesToTear(_EdgesToTear);
}

/// Before version 4 a record held only how many there are: the objects themselves are inputs, in this order.
void QORTopFrFShellUnfoldImpl::ReadNumberedSettings(QORRecordFields& ioFields) {
  short version = 0, edges = 0, location = Nowhere, type = QORVUXJournal::Modification;
  bool isGiven = false;
  const auto takePlace = [&] {
    _InitialVertex = ioFields.TakeNext<QORVertex>(), _InitialEdge = ioFields.TakeNext<QOREdge>();
    _InitialFace = ioFields.TakeNext<QORFace>();
  };
  const auto readJournalOptions = [&] {
    ioFields("DifferentiateTearedEdges", isGiven), ioFields("ItemType", type);
    _DifferentiateTearedEdges = isGiven, _JournalItemType = QORVUXJournal::Type(type);
  };
  ioFields("iVersion", version), ioFields("EdgeListSize", edges);
  ioFields.TakeCells(edges, _EdgesToTear);
  if (ioFields.GetVersion() < 3) {
    if (version != 1 && version != 2) ioFields.Refuse("settings of this version are not known here");
    if (ioFields.GetVersion() == 2) {
      ioFields("InfoGiven", isGiven);
      if (isGiven) _UnfoldPlaneGeometry = ioFields.TakeNext<QORPlane>();
      ioFields("InfoGiven", isGiven);
      if (isGiven) _UnfoldOriginPoint = ioFields.TakeNext<QORPoint>();
      ioFields("InitialLocation", isGiven);
      if (isGiven) takePlace();
      readJournalOptions();
    }
    if (version == 2) _FixedWire = ioFields.TakeNext<QORBody>();
    _InitialLocationGiven = _InitialVertex || _FixedWire;
    return;
  }
  ioFields("InitialLocation", location);
  _InitialLocationGiven = location != Nowhere;
  if (location == AtVertex) takePlace();
  if (location == AtWire) _FixedWire = ioFields.TakeNext<QORBody>();
  if (location >= AtPlane) DescribePlane(ioFields, kInitial, _NewPositionPlane);
  if (location == AtFace) _NewPositionFace = ioFields.TakeNext<QORFace>();
  short hasTarget = 0;
  ioFields("TargetLocation", hasTarget);
  if (hasTarget) DescribePlane(ioFields, kTarget, _TargetPlane);
  readJournalOptions();
  int cells = 0, wires = 0, laws = 0;
  if (version >= 2) ioFields("NbEdgesToFix", cells);
  ioFields.TakeCells(cells, _CellsToFix);
  if (version < 3) return;
  ioFields("NbWiresToFix", wires), ioFields("NbWiresLaws", laws);
  for (int i = 0; i < wires; i++) {
    QORListPtrQORBody pair;
    ioFields.TakeCells(2, pair);
    _WireConstraints._Wires.Append(pair[1]), _WireConstraints._Images.Append(pair[2]);
  }
  for (int i = 0; i < laws; i++) _WireConstraints._Laws.push_back(ioFields.TakeNext<QORLaw>());
  DescribeAngles(ioFields, wires ? _WireConstraints._Angles : _CellsToFixAngles);
  CheckReadConstraints();
}

/// What belongs together may have been damaged apart.
void QORTopFrFShellUnfoldImpl::CheckReadConstraints() {
  const QORUnfoldWireConstraints read = std::exchange(_WireConstraints, {});
  if (!read._Laws.empty() && int(read._Laws.size()) != read._Wires.Size()) Fail(QORUnfoldConstraintsDiffer);
  SetWireImages(read._Wires, read._Images, read._Angles, read._Laws.empty() ? nullptr : read._Laws.data());
  const QORRawColldouble angles = std::exchange(_CellsToFixAngles, {});
  SetCellsToFix({}, &angles);
}

QORImplementRecord(QORTopFrFShellUnfoldImpl, QORTopFrFShellUnfold, .version = 5) {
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
