#include "Persistence/RunContext.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>

#include "Base/Operator.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentOperator.h"
#include "Topology/Debug.h"

QORVUXImplementMetaClass(QORkyvContext, QORVUXVirtual);
QORVUXImplementMetaClass(QORkyvPersistentContext, QORkyvContext);
QORVUXImplementMetaClass(QORkyvAlgoElt, QORVUXVirtual);
QORVUXImplementMetaClass(QORkyvStreamableAlgoElt, QORkyvAlgoElt);

// ------------------------------------------------------------------ what every run has

QORkyvContext::QORkyvContext(QORGeoFactory* iFactory, QORExtTopOperator* iOperator,
                             QORSoftwareConfiguration* iConfiguration, short)
    : _factory(iFactory), _operator(iOperator), _data(iConfiguration) {
  // Constructors of derived contexts read version levels already.
  QORkyvContext::ComputeSoftwareConfiguration();
}
QORkyvContext::~QORkyvContext() { DeleteChains(); }

void QORkyvContext::ComputeSoftwareConfiguration() {
  if (!_operator) return;
  const QORTopData& data = _operator->GetTopData();
  QORSoftwareConfiguration* own = _data.GetSoftwareConfiguration();
  _data = QORTopData(own ? own : data.GetSoftwareConfiguration(), data.GetJournal());
}

void QORkyvContext::Dump(QORVUXOutput& ioOut) const {
  ioOut << GetMetaClass()->GetName() << "\n";
  for (auto& chain : _chains) ioOut << "  " << chain->GetName() << ": " << chain->GetNumberOfElements() << "\n";
}

static const QORTolerance& ToleranceOf(const QORGeoFactory* iFactory) {
  return iFactory ? *iFactory->GetTolerance() : QORGetDefaultTolerance();
}
double QORkyvContext::GetRelativeFactor() const { return ToleranceOf(_factory).GetRelativeFactor(); }
double QORkyvContext::GetLengthTolerance() const { return ToleranceOf(_factory).GetResolution(); }
double QORkyvContext::GetNumericTolerance() const { return ToleranceOf(_factory).GetRatio(); }
double QORkyvContext::GetParameterTolerance() const { return ToleranceOf(_factory).GetSmallLength(); }
double QORkyvContext::GetAngularTolerance() const { return ToleranceOf(_factory).GetAngle(); }
double QORkyvContext::GetDirectionTolerance() const { return ToleranceOf(_factory).GetRatio(); }

QORVUXProgressBar* QORkyvContext::GetBar() const { return _operator ? _operator->GetProgressBar() : nullptr; }

bool QORkyvContext::IsInterrupted(short, int iCheckpoint, const char*) {
  return _interrupted || (GetBar() && GetBar()->MustInterruptExecution(std::max(iCheckpoint, 0)));
}

bool QORkyvContext::SetProgress(double iValue, double iTotal, short, int iCheckpoint, const char*) {
  if (iTotal > 0 && GetBar()) GetBar()->SetProgress(iValue, iTotal, std::max(iCheckpoint, 0));
  return !IsInterrupted(0, iCheckpoint, "");
}

double QORkyvContext::GetProgress() const { return GetBar() ? GetBar()->GetProgress() : 0; }

QORVUXProgressBar* QORkyvContext::CreateAChildProgressBar(double iFrom, double iTo, QORTopOperator* ioChild) {
  // A run without a bar ends with the operator around it, whose progress it does not know.
  auto* bar =
      GetBar() ? new QORVUXProgressBar(GetBar(), iFrom, iTo) : new QORVUXProgressBar(QORVUXProgressBar::OfRun(), 0, 0);
  if (ioChild) ioChild->RequireExtensible()->SetParentProgressBar(bar, 0, 100);
  return bar;
}

void QORkyvContext::AddChain(QORkyvChainMaster* iChain) {
  if (iChain) _chains.emplace_back(iChain);
}

QORkyvChainMaster* QORkyvContext::GetChain(int iIndex) const {
  return iIndex >= 0 && iIndex < int(_chains.size()) ? _chains[iIndex].get() : nullptr;
}

// Elements may look for each other in other chains while they go: no chain vanishes before all are empty.
void QORkyvContext::DeleteChains() {
  for (auto& chain : _chains) chain->DeleteAllObjects();
  _chains.clear();
}

// ------------------------------------------------------------------ runs on named bodies

QORkyvPersistentContext::QORkyvPersistentContext(QORGeoFactory* iFactory, QORPersistentExtTopOperator* iOperator,
                                                 QORSoftwareConfiguration* iConfiguration, short iKind)
    : QORkyvContext(iFactory, iOperator, iConfiguration, iKind), _persistent(iOperator) {
  if (!iOperator) _own = std::make_unique<QORPersistentCellInfra>(iFactory, GetSoftwareConfiguration());
  _infra = iOperator ? &iOperator->GetPersistentCellInfra() : _own.get();
  if (iOperator) iOperator->Register(this);
}

QORkyvPersistentContext::QORkyvPersistentContext(QORBody* iBody, QORPersistentExtTopOperator* iOperator,
                                                 QORSoftwareConfiguration* iConfiguration, short iKind)
    : QORkyvPersistentContext(iBody ? iBody->GetFactory() : nullptr, iOperator, iConfiguration, iKind) {
  _input = iBody;
}

QORkyvPersistentContext::~QORkyvPersistentContext() {
  DeleteChains();  // while the names are still there
  if (_persistent) _persistent->Forget(this);
}

void QORkyvPersistentContext::SetBestResultPersistentBody(QORPersistentBody* iBody) {
  _best = iBody;
  AddKeptBody(iBody);
}

void QORkyvPersistentContext::WriteElements(QORMathStream& ioStream) const {
  std::vector<QORkyvStreamableAlgoElt*> elements;
  for (int i = 0; GetChain(i); i++)
    for (QORkyvAlgoElt* element = nullptr; (element = NextElt(GetChain(i), element));)
      if (auto* streamable = element->GetAskyvStreamableAlgoElt()) elements.push_back(streamable);
  ioStream.WriteLong(int(elements.size()), "NumberOfElements");
  for (QORkyvStreamableAlgoElt* element : elements) element->Stream(ioStream);
}

void QORkyvPersistentContext::ReadElements(QORMathStream& ioStream,
                                           const std::function<QORkyvStreamableAlgoElt*()>& iCreate) {
  int count = 0;
  ioStream.ReadCount(count, "NumberOfElements");
  for (int i = 0; i < count; i++) {
    const std::unique_ptr<QORkyvStreamableAlgoElt> reader(iCreate());
    if (!reader) ioStream.Refuse("nobody reads the input data of this operator");
    reader->UnStream(ioStream, GetFactory(), _persistent ? _persistent->GetTopOperator() : nullptr);
  }
}

void QORkyvPersistentContext::WriteMultiInputData(QORMathStream& ioStream) { WriteElements(ioStream); }
void QORkyvPersistentContext::ReadMultiInputData(QORMathStream& ioStream) {
  ReadElements(ioStream, [&] { return GetInputDataObject(); });
}
QORkyvStreamableAlgoElt* QORkyvPersistentContext::GetInputDataObject() { return new QORkyvStreamableAlgoElt(this); }

QORBody* QORkyvPersistentContext::GetInputBody() const {
  return _input || !_persistent ? _input : _persistent->GetInputBody();
}

void QORkyvPersistentContext::AddKeptBody(QORPersistentBody* iBody) {
  if (QORTopRibObject::StillExists(iBody)) AddKeptBody(iBody->GetBody());
}
void QORkyvPersistentContext::AddKeptBody(QORBody* iBody) {
  if (iBody) _kept.insert(iBody);
}

void QORkyvPersistentContext::MyRemoveBodyWithCheck(QORPersistentBody*& ioBody) {
  QORPersistentBody* body = std::exchange(ioBody, nullptr);
  if (!QORTopRibObject::StillExists(body) || _kept.count(body->GetBody()) || body->GetBody() == GetInputBody()) return;
  if (_persistent && _persistent->IsInputOrResult(body)) return;
  _infra->RemoveBody(body, 1);
}

void QORkyvPersistentContext::PutNameAndColorOnInternalPBody(QORPersistentBody* iBody, const QORUnicodeString& iName,
                                                             int iRed, int iGreen, int iBlue, int iFirst, int iSecond) {
  if (iBody) QORkyvUtilDebug::PutNameAndColorOnBody(iBody->GetBody(), iName, iRed, iGreen, iBlue, 0, iFirst, iSecond);
}

// ------------------------------------------------------------------ elements

QORkyvAlgoElt* QORkyvChainMaster::GetElement(int iRank) const {
  return iRank >= 1 && iRank <= GetNumberOfElements() ? _elements[iRank - 1] : nullptr;
}

void QORkyvChainMaster::DeleteAllObjects() {
  while (!_elements.empty()) delete _elements.back();  // it unlinks itself
}

QORkyvAlgoElt* NextElt(QORkyvChainMaster* iChain, QORkyvAlgoElt* iPrevious) {
  if (!iChain) return nullptr;
  const int number = iPrevious ? iPrevious->GetNumber() : 0;
  auto next = std::upper_bound(iChain->_elements.begin(), iChain->_elements.end(), number,
                               [](int iNumber, QORkyvAlgoElt* iElement) { return iNumber < iElement->GetNumber(); });
  return next == iChain->_elements.end() ? nullptr : *next;
}

QORkyvAlgoElt::QORkyvAlgoElt(QORkyvContext* iContext, QORkyvChainMaster* iChain) : _context(iContext), _chain(iChain) {
  if (!_chain) return;
  _number = ++_chain->_lastNumber;
  _chain->_elements.push_back(this);
}

QORkyvAlgoElt::~QORkyvAlgoElt() {
  if (!_chain) return;
  auto& elements = _chain->_elements;
  auto place = std::lower_bound(elements.begin(), elements.end(), _number,
                                [](QORkyvAlgoElt* iElement, int iNumber) { return iElement->_number < iNumber; });
  if (place != elements.end() && *place == this) elements.erase(place);
}

void QORkyvAlgoElt::DumpObj(QORVUXOutput& ioOut, short, short) const { ioOut << QORkyvObjName(this) << "\n"; }

QORkyvStreamableAlgoElt::QORkyvStreamableAlgoElt(QORkyvPersistentContext* iContext, QORkyvChainMaster* iChain, short)
    : QORkyvAlgoElt(iContext, iChain), _persistent(iContext) {}

void QORkyvStreamableAlgoElt::PutNameOnBody(QORPersistentBody* iBody, const char* iName) {
  if (iBody) QORBodyPutName(iBody->GetBody(), iName);
}
void QORkyvStreamableAlgoElt::PutNameOnBodies(const QORListPtrQORPersistentBody& iBodies, const char* iName) {
  for (int i = 1; i <= iBodies.Size(); i++)
    PutNameOnBody(iBodies[i], (std::string(iName ? iName : "") + "_" + std::to_string(i)).c_str());
}

// ------------------------------------------------------------------ names in dumps

// Objects without a number of their own count in the order in which they are first printed.
static int NumberOf(const QORVUXVirtual* iObject) {
  if (auto* element = dynamic_cast<const QORkyvAlgoElt*>(iObject); element && element->GetNumber())
    return element->GetNumber();
  if (auto* cell = dynamic_cast<const QORTopRibObject*>(iObject)) return cell->GetTag();
  if (auto* geometry = dynamic_cast<const QORGeometry*>(iObject)) return int(geometry->GetPersistentTag());
  static std::mutex mutex;
  static std::unordered_map<const void*, int> printed;
  const std::lock_guard lock(mutex);
  return printed.emplace(iObject, int(printed.size()) + 1).first->second;
}

QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORkyvObjName& iName) {
  if (iName._object) ioOut << iName._object->GetMetaClass()->GetName() << "_" << NumberOf(iName._object);
  return ioOut;
}
