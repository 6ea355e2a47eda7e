#include "QORFilletWithBlend.h"

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "QORFilletWithBlendImpl.h"
#include "QORHalvoOpStreamFactory.h"
#include "RecordedRun.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORFilletWithBlend, QORPersistentOperator);

QORFilletWithBlend::QORFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData,
                                       QORFilletWithBlendImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation) {}

QORExtVUXReplay* QORFilletWithBlend::IsRecordable(short& oLevel, short& oVersion) {
  oLevel = oVersion = 1;
  return new QORHalvoOpStreamFactory;
}

QORFilletWithBlend* QORCreateFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             const QORListPtrQOREdge& iEdges, double iRadius) {
  auto* implementation = new QORFilletWithBlendImpl(iFactory, iBody, iData.GetSoftwareConfiguration(), iEdges, iRadius);
  return new QORFilletWithBlend(iFactory, iData, QORVUXCheck(implementation));
}

extern "C" QORExport QORVUXOperator* QORLoadFilletWithBlend(QORVUXStream& ioStream, short, short) {
  RecordedRun run(ioStream);
  long long position = 0;
  short mark = 0, version = -1;
  int count = -1;
  double radius = 0;
  if (!ioStream.OpenReadStreamHeader(1, "", position, mark)) return nullptr;
  ioStream.ReadShort(version, "iVersion");
  ioStream.ReadLong(count, "NbEdges");
  ioStream.ReadDouble(radius, "Radius");
  ioStream.CloseReadStreamHeader(position, mark);
  auto* body = run.main.Size() == 1 ? dynamic_cast<QORBody*>(run.main[1]) : nullptr;
  if (version < 0 || version > 1 || count != run.others.Size() || !run.factory || !body) return nullptr;
  QORListPtrQOREdge edges;
  if (!run.TakeCells(count, edges)) return nullptr;
  for (QOREdge* edge : edges) QORVUXDebug::PutColor(edge, 9, 7, 15);
  return run.Complete(QORCreateFilletWithBlend(run.factory, run.data, body, edges, run.ratio * radius));
}
