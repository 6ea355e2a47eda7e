#include "Meshes/Flattening.h"
#include "Operators/Flattening.h"
#include "Operators/TornShell.h"

QORTopUVUnwrap::QORTopUVUnwrap(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : _factory(iFactory), _data(iData), _body(iBody) {}
QORTopUVUnwrap::~QORTopUVUnwrap() = default;

int QORTopUVUnwrap::Run() {
  QORVUXJournalList journal;
  std::unique_ptr<QORTornShell> torn;
  if (_edgesToTear.Size())
    torn = std::make_unique<QORTornShell>(_body, _edgesToTear, false, _data.GetSoftwareConfiguration(), journal);
  const QORVar<QORIPGMAdvParamOperator> flattening =
      QORPGMCreateAdvParamOperator(_factory, _data, torn ? torn->GetBody() : _body);
  flattening->Release();  // the handle keeps it
  const int status = flattening->Run();
  _map = flattening->GetMappingFunction();
  return status;
}

QORTopUVUnwrap* QORPGMCreateTopUVUnwrap(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORShell*) {
  return iFactory && iBody ? new QORTopUVUnwrap(iFactory, iData, iBody) : nullptr;
}
