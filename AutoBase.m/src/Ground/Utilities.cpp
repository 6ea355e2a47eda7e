#include "AutoBase/Utilities.h"

#include <memory>

#include "Base/TopData.h"
#include "Geometry/Factory.h"
#include "Operators/Domains.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseUtilities, QOROracleObject);

QORBody* QORAutoBaseUtilities::CreateBodyFromCellPack(const QORListPtrQORCell& iCells,
                                                      const QORRawCollint* iOrientations,
                                                      QORListPtrQORDomain* ioDomains) {
  if (!iCells.Size()) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(_context)->GetFactory();
  QORBody* const body = QORTopTools::CreateBodyWithTheSameTypeOf(iCells[1], factory);
  if (!body) return nullptr;
  QORListPtrQORDomain domains;
  QORError* const error = VUXTkCompatCtx::Run([&] {
    std::unique_ptr<QORTopCreateDomains> create(
        QORCreateTopCreateDomains(body, iCells, iOrientations ? *iOrientations : QORRawCollint(), domains,
                                  QORTopData(GetOracle()->GetSoftwareConfiguration())));
    create->Run();
  });
  if (error || !domains.Size()) {
    factory->Remove(body);
    if (error && !error->IsSoft()) QORError::Throw(error);
    if (error) error->Flush();
    return nullptr;
  }
  if (ioDomains) ioDomains->Append(domains);
  return body;
}
