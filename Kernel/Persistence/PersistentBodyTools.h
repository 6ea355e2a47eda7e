#pragma once
// Questions on whole bodies, copies, and bodies in streams.
#include "Base/Collection.h"
#include "Geometry/Parameters.h"
#include "Persistence/PersistentCell.h"
#include "Topology/CellTables.h"

class QORMathPoint;
class QORMathStream;
class QORSoftwareConfiguration;
class QORVUXJournalList;
class QORListValQORMathPoint;

class QORExport QORkyvBodyUtil {
 public:
  static void GetAllDomains(QORBody* iBody, QORListPtrQORDomain& ioDomains);
  static void GetDomainsFromDimension(QORBody* iBody, int iDimension, QORListPtrQORDomain& ioDomains);
  static int GetNbDomains(QORBody* iBody);
  static void GetAllFaces(QORBody* iBody, QORListPtrQORFace& ioFaces);
  static void GetAllFaces(QORBody* iBody, QORFaceHashTable& ioFaces);
  static void GetAllEdges(QORBody* iBody, QORListPtrQOREdge& ioEdges);
  static void GetAllEdges(QORBody* iBody, QOREdgeHashTable& ioEdges);
  static void GetAllVertices(QORBody* iBody, QORListPtrQORVertex& ioVertices);
  static void GetAllVertices(QORBody* iBody, QORVertexHashTable& ioVertices);
  /// Lowest and highest dimension of their domains; -1 when there are none.
  static void GetBodyDimensions(const QORListPtrQORBody& iBodies, int& oLow, int& oHigh);

  static QORBody* CreateVertexBody(QORGeoFactory* iFactory, const QORMathPoint& iPoint, QORVertex*& oVertex);
  static QORBody* CreateVerticesBody(QORGeoFactory* iFactory, const QORListValQORMathPoint& iPoints);
  static QORBody* CreateDuplicatedBody(QORBody* iBody, QORGeoFactory* iFactory = 0);  // shares nothing
  static QORBody* CallBodyDatumiser(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                                    void* = 0, QORVUXJournalList* ioJournal = 0);  // the same without history
  static void CleanTouch(const QORListPtrQORBody&) {}
  static void PutColorOnCellList(const QORListPtrQORCell& iCells, int iRed, int iGreen, int iBlue);

  // A body for each domain, in their order; a body with one domain answers itself. Cells are shared, names kept.
  static void ExplodeBodyPerDomain(QORBody* iBody, QORListPtrQORBody& ioBodies);
  static void ExplodePersistentBodyPerDomain(QORPersistentBody* iBody, QORListPtrQORPersistentBody& ioBodies);
  static void GetAllDomainPersistentBodies(QORPersistentBody* iBody, QORListPtrQORPersistentBody& ioBodies);

  // Objects go into the stream by their tags and are found again in the factory; nulls are allowed. UnStream appends.
  static void StreamBody(QORMathStream& ioStream, QORBody* iBody);
  static void StreamBodyList(QORMathStream& ioStream, const QORListPtrQORBody& iBodies);
  static void StreamCellList(QORMathStream& ioStream, const QORListPtrQORCell& iCells);
  static void StreamJournal(QORMathStream& ioStream, QORGeoFactory* iFactory, const QORVUXJournalList* iJournal);
  static void StreamListOfDouble(QORMathStream& ioStream, const QORRawColldouble& iValues);
  static void UnStreamBody(QORMathStream& ioStream, QORGeoFactory* iFactory, QORBody*& oBody);
  static void UnStreamCellList(QORMathStream& ioStream, QORGeoFactory* iFactory, QORListPtrQORCell& ioCells);
  static void UnStreamJournal(QORMathStream& ioStream, QORGeoFactory* iFactory, QORVUXJournalList*& oJournal);  // new
  static void UnStreamListOfDouble(QORMathStream& ioStream, QORRawColldouble& ioValues);
};
