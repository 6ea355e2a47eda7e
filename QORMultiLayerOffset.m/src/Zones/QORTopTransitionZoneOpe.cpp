/*
 * Takes groups of faces and edges for transition zones, turns each into one input record and hands
 * it to the implementation object, which keeps the settings and serves zones and output. Both
 * append methods go through MakeGroup, so they share its rules for types and offset values. An
 * operator read from a record is first created with its layer body alone, and Describe then fills
 * in the rest.
 */
#include "QORTopTransitionZoneOpe.h"

#include "Base/System.h"
#include "Layers/Laminate.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORMSOUtilities.h"
#include "QORTopTransitionZoneImpl.h"
#include "Zones/QORMultiLayerTransitionZoneData.h"

QORVUXImplementMetaClass(QORTopTransitionZoneOpe, QORPersistentOperator);

using Data = QORMultiLayerTransitionZoneData;

QORTopTransitionZoneOpe::QORTopTransitionZoneOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 QORTopTransitionZoneImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

namespace {

// Makes one record with one offset value per edge. A project value of zero or more replaces the
// caller's length and is scaled by the model size: with 0.5, a size of 1000 and three edges, the
// values are 500, 500, 500. With -1 and a length of 2 they are 2, 2, 2. Without edges the list
// stays empty.
std::unique_ptr<Data> MakeGroup(const QORTopTransitionZoneImpl& iImplementation, const QORListPtrQORFace& iFaces,
                                const QORListPtrQOREdge& iEdges, double iLength, QORMLTransitionZoneType iType,
                                Data::InputValueType iKind, double iModelSize) {
  auto group = iImplementation.CreateInputData();
  const bool isTypeKnown = iType == QORMLVerticalZone || iType == QORMLHorizontalZone;
  group->inputFaces = iFaces, group->inputEdges = iEdges, group->inputValueType = iKind;
  // Types other than vertical and horizontal become undefined and are not refused.
  group->trZoneType = isTypeKnown ? iType : QORMLUndefinedZone;
  const double given = GetMLOProjectValue(QORMLOProjectPilot::TRZONE_OFFSETVALUE);
  for (int i = 0; i < iEdges.Size(); i++) group->offsetValues.Append(given >= 0 ? given * iModelSize : iLength);
  return group;
}

}  // namespace

long QORTopTransitionZoneOpe::Append(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges, double iLength,
                                     QORMLTransitionZoneType iType) {
  // Written as a negation so that NaN fails as well. The test comes before the project value is
  // looked up, so that value cannot rescue a length of zero.
  if (!(iLength > 0)) return E_FAIL;
  return _implementation->Append(
      MakeGroup(*_implementation, iFaces, iEdges, iLength, iType, Data::Offset, layers::GetModelSize(this)));
}

long QORTopTransitionZoneOpe::AppendWithStepHeight(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges,
                                                   double iStepHeight, QORMLTransitionZoneType iType) {
  const double size = layers::GetModelSize(this), length = QORMLOZoneLength(iStepHeight, size);
  // A step height of zero passes here as long as the length derived from it is positive.
  if (!(iStepHeight >= 0) || !(length > 0)) return E_FAIL;
  auto group = MakeGroup(*_implementation, iFaces, iEdges, length, iType, Data::StepHeight, size);
  // The height is kept beside the offsets, since a project value may have replaced the length that
  // was derived from it.
  group->stepHeight = iStepHeight;
  return _implementation->Append(std::move(group));
}

void QORTopTransitionZoneOpe::SetAllowPartialResult(unsigned char iOn) { _implementation->allowPartialResult = iOn; }
void QORTopTransitionZoneOpe::SetLayerName(const QORUnicodeString& iName) {
  _implementation->layerName = iName;
  // A limit below 1 counts as none and goes on as null. Otherwise the address of this local is
  // passed, which is good only during the call.
  const int largest = GetMLOProjectLevel(QORMLOProjectPilot::POLYMORPH_VUXREPLAYMAXNUMBERNAME);
  QORMSOUtilities::SetVUXReplayPrefixForQWTCreation(iName, QORGetEnv("QORTopTransitionZone_AdditionalPrefix"),
                                                    largest >= 1 ? &largest : nullptr);
}
void QORTopTransitionZoneOpe::SetLayerThickness(double iThickness) { _implementation->layerThickness = iThickness; }
void QORTopTransitionZoneOpe::SetTolerance(double iTolerance) { _implementation->SetTolerance(iTolerance); }

// Adds to what the list already holds. The pointers are plain ones, so no ownership passes to the
// caller.
void QORTopTransitionZoneOpe::GetTransitionZones(QORListPtrQORMultiLayerTransitionZone& ioZones) const {
  for (auto& zone : _implementation->GetZones()) ioZones.Append(zone.get());
}

void QORTopTransitionZoneOpe::DumpOutput(QORVUXOutput& ioOut) { _implementation->DumpOutput(ioOut); }
void QORTopTransitionZoneOpe::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  // For versions below 1 nothing is read from the stream and nothing is printed.
  if (iVersion >= 1) _implementation->DumpStoredOutput(ioStream, ioOut);
}
int QORTopTransitionZoneOpe::CheckOutput(QORVUXOutput& ioOut) { return _implementation->CheckOutput(ioOut); }
void QORTopTransitionZoneOpe::WriteOutput(QORVUXStream& ioStream) { _implementation->WriteOutput(ioStream); }
unsigned char QORTopTransitionZoneOpe::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  return _implementation->ValidateOutput(ioStream, ioOut, iVersion);
}

QORTopTransitionZoneOpe* QORCreateTopTransitionZoneOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORBody* iLayer) {
  return new QORTopTransitionZoneOpe(
      QORVUXCheck(iFactory), iData,
      new QORTopTransitionZoneImpl(iFactory, QORVUXCheck(iLayer), iData.GetSoftwareConfiguration()));
}

void QORTopTransitionZoneOpe::Describe(QORRecordFields& ioFields) {
  _implementation->Describe(ioFields);
  // Reading fills the name directly, so the setter has to run again to set the replay prefix. It
  // gets a copy because it assigns to the very field the name comes from.
  if (ioFields.IsReading()) SetLayerName(QORUnicodeString(_implementation->layerName));
}

QORImplementRecord(QORTopTransitionZoneOpe, QORTopTransitionZone, .header = "") {
  return QORCreateTopTransitionZoneOpe(iFactory, iData, iInputs.Other(1));
}
