#include "Constrainer/OffsetConstrainer.h"

#include <cstdlib>
#include <cstring>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "QORAMSOffsetConstrainerOpe.h"
#include "Topology/Debug.h"

QORVUXImplementMetaClass(QORAMSOffsetConstrainerOpe, QORDRepOperator);
QORVUXImplementMetaClass(QORkyvAMSOffsetConstrainerContext, QORkyvContext);

// ------------------------------------------------------------------ context

void QORAMSOffsetConstrainerPilot::Init(short) {
  const char* const mode = QORMathDebug::stringGetEnv("QORAMSOffsetConstrainerPilot");
  Samplers =
      mode && std::strstr(mode, "GetEnv") ? QORMathDebug::integerGetEnv("QORAMSOffsetConstrainerDebug_Samplers") : 0;
}

QORkyvAMSOffsetConstrainerContext::QORkyvAMSOffsetConstrainerContext(QORAMSOffsetConstrainerImpl* iOperator)
    : QORkyvContext(iOperator->GetFactory(), iOperator), _Operator(iOperator) {
  for (const char* name : {"MainSampler", "WireSampler", "EdgeSampler"}) AddChain(new QORkyvChainMaster(0, 1, name));
  _Pilot.Init(GetVUXLevel(GetSoftwareConfiguration(), "QORkyvAMSOffsetConstrainerContext"));
}
QORBody* QORkyvAMSOffsetConstrainerContext::GetInitBody() const { return _Operator->_InitBody; }
QORBody* QORkyvAMSOffsetConstrainerContext::GetWorkOppositeBody() const { return _Operator->_WorkOppositeBody; }
void QORkyvAMSOffsetConstrainerContext::Dump(QORVUXOutput& ioOut) const {
  const char* const line = "# ---------------------------------\n";
  ioOut << line << "#       AMS Offset Constrainer     \n" << line << "\n";
}

// ------------------------------------------------------------------ the run

QORAMSOffsetConstrainerImpl::QORAMSOffsetConstrainerImpl(QORGeoFactory* iFactory,
                                                         QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                                                         QORBody* iOpposite)
    : QORDRepExtTopOperator(iFactory, QORTopData(iConfiguration)),
      _InitBody(iBody),
      _OppositeBody(iOpposite),
      _Context(std::make_unique<QORkyvAMSOffsetConstrainerContext>(this)) {
  if (_InitBody) QORBodyPutName(_InitBody, "InitBody");
  if (_OppositeBody) QORBodyPutName(_OppositeBody, "OppositeBody");
}

QORAMSOffsetConstrainerImpl::~QORAMSOffsetConstrainerImpl() { ForgetWorkBody(); }

void QORAMSOffsetConstrainerImpl::ForgetWorkBody() {
  if (_WorkOppositeBody && _WorkOppositeBody != _OppositeBody && GetFactory()) GetFactory()->Remove(_WorkOppositeBody);
  _WorkOppositeBody = nullptr;
}

int QORAMSOffsetConstrainerImpl::RunOperator() {
  for (int i = 0; _Context->GetChain(i); i++) _Context->GetChain(i)->DeleteAllObjects();  // of an earlier run
  ForgetWorkBody();
  _WorkOppositeBody = _AllowedOppositeFaces.Size() ? QORAMSOffsetConstrainerUtil::ExtractWorkOppositeBody(
                                                         _Context.get(), _AllowedOppositeFaces, _OppositeBody)
                                                   : _OppositeBody;
  if (!_WorkOppositeBody) return 1;
  if (_WorkOppositeBody != _OppositeBody) QORBodyPutName(_WorkOppositeBody, "WorkOppositeBody");
  auto* const sampler = new QORAMSOffsetConstrainerMainSampler(_Context.get(), _FacesToConstrain);  // of the context
  return FAILED(sampler->Run());
}

void QORAMSOffsetConstrainerImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  for (QORBody* body : {_InitBody, _OppositeBody})
    if (body) AddInputBody(body, QORTopMainInput);
  SetFullyDefinedForInputAndOutputObjects(1);
}

void QORAMSOffsetConstrainerImpl::Describe(QORRecordFields& ioFields) {
  QORVUXStream& stream = ioFields.GetStream();
  ioFields.Version("iVersion", 0, 0);
  ioFields.IsReading() ? ReadDRepInputData(stream, GetFactory()) : WriteDRepInputData(stream);
  ioFields("", _FacesToConstrain), ioFields("", _AllowedOppositeFaces);
  ioFields.Length("", _Context->_MaxDistance), ioFields("", _Context->_ConstrainBorders);
}

void QORAMSOffsetConstrainerImpl::Dump(QORVUXOutput& ioOut) {
  QORDRepExtTopOperator::Dump(ioOut);
  const std::string line(50, '-');
  const auto tag = [](const QORGeometry* iObject) { return iObject ? iObject->GetPersistentTag() : 0; };
  ioOut << "\n" << line << "\n                AMSOffsetConstrainer              \n" << line << "\n";
  ioOut << "SET MyBodyInit      tag" << tag(_InitBody) << "\n\nSET MyBodyOpposite  tag" << tag(_OppositeBody) << "\n\n";
  for (int i = 1; i <= _FacesToConstrain.Size(); i++)
    ioOut << "SET FaceToConstrain" << i << " tag" << tag(_FacesToConstrain[i]) << "\n";
  ioOut << "\n";
  for (int i = 1; i <= _AllowedOppositeFaces.Size(); i++)
    ioOut << "SET AllowedOppositeFace" << i << " tag" << tag(_AllowedOppositeFaces[i]) << "\n";
  ioOut
      << "\nBEGIN AMS_OFFSET_CONSTRAINER\n\n  INITBODY             MyBodyInit\n  OPPOSITEBODY         MyBodyOpposite\n";
  ioOut << "\n  MAX_DISTANCE " << _Context->_MaxDistance << "\n  CONSTRAINT_BORDER_MODE "
        << _Context->_ConstrainBorders;
  ioOut << "\n  COMPUTE      0\nEND AMS_OFFSET_CONSTRAINER\n";
}

void QORAMSOffsetConstrainerImpl::DumpOutput(QORVUXOutput& ioOut) {
  QORDRepExtTopOperator::DumpOutput(ioOut);
  ioOut << "\n\nREF FOR QWT\n-----------\n\n";
}

// ------------------------------------------------------------------ what callers hold

QORAMSOffsetConstrainerOpe* QORCreateAMSOffsetConstrainerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iBody, QORBody* iOpposite) {
  return new QORAMSOffsetConstrainerOpe(
      QORVUXCheck(iFactory), iData,
      new QORAMSOffsetConstrainerImpl(iFactory, iData.GetSoftwareConfiguration(), QORVUXCheck(iBody), iOpposite));
}
QORAMSOffsetConstrainerOpe::QORAMSOffsetConstrainerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORAMSOffsetConstrainerImpl* iImplementation)
    : QORDRepOperator(iFactory, iData, QORBodyFreezeOn, iImplementation), _implementation(iImplementation) {}

void QORAMSOffsetConstrainerOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }
QORImplementRecord(QORAMSOffsetConstrainerOpe, QORAMSOffsetConstrainerOpe, .header = "") {
  return QORCreateAMSOffsetConstrainerOpe(iFactory, iData, iInputs.Body(1),
                                          iInputs.main.Size() > 1 ? iInputs.Body(2) : nullptr);
}

void QORAMSOffsetConstrainerOpe::AppendFaceToConstrain(QORFace* iFace) {
  if (iFace) _implementation->_FacesToConstrain.Append(iFace);
}
void QORAMSOffsetConstrainerOpe::AppendFacesToConstrain(const QORListPtrQORFace& iFaces) {
  _implementation->_FacesToConstrain.Append(iFaces);
}
void QORAMSOffsetConstrainerOpe::AppendAllowedOppositeFace(QORFace* iFace) {
  if (iFace) _implementation->_AllowedOppositeFaces.Append(iFace);
}
void QORAMSOffsetConstrainerOpe::AppendAllowedOppositeFaces(const QORListPtrQORFace& iFaces) {
  _implementation->_AllowedOppositeFaces.Append(iFaces);
}
void QORAMSOffsetConstrainerOpe::SetMaxDistance(double iDistance) {
  _implementation->_Context->_MaxDistance = iDistance;
}
void QORAMSOffsetConstrainerOpe::SetConstrainBorders(short iOn) { _implementation->_Context->_ConstrainBorders = iOn; }
void QORAMSOffsetConstrainerOpe::GetResultConstraints(QORListPtrQORBody& ioWires, QORRawColldouble& ioDistances) const {
  QORAMSOffsetConstrainerEdgeSampler::GetResultConstraints(_implementation->_Context.get(), ioWires, ioDistances);
}
