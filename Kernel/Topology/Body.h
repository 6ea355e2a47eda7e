#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "Base/Text.h"
#include "Topology/Domains.h"
#include "Topology/JournalList.h"

class QORBodyIndex;
class QORCellSet;
class QORSmartBodyDuplicator;
class QORSoftwareConfiguration;

enum QORBodyFreezeMode { QORBodyFreezeOff = 0, QORBodyFreezeOn = 1 };

/// A shape: lumps, shells, wires and single vertices in any mixture, made of cells that it may share with other bodies.
/// Build it, complete it once, then ask. A frozen body never changes again and may be read by several threads.
class QORExport QORBody : public QORGeometry {
  QORVUXDeclareMetaClass(QORBody);
  QORDeclareGeometryType(QORBody, QORGeometry, 0x8000004);

 public:
  // Domains.
  int GetNbDomains() const { return int(_domains.size()); }
  QORDomain* GetDomain(int iRank, short* oLocation = 0) const;
  /// Domains of one dimension held by something of another: (2, 3) all shells, those of volumes included; (1, 2) the
  /// loops of faces; (1, 3) free wires; (-1) the body's own domains.
  void GetDomains(QORListPtrQORDomain& ioDomains, int iDimension = -1, int iHolderDimension = 3) const;

  // Cells, each once, in order of construction.
  void GetCells(int iDimension, QORListPtrQORCell& ioCells) const;  // -1 = all
  QORListPtrQORFace GetFaces() const;
  QORListPtrQOREdge GetEdges() const;
  QORCellHashTable* GetCellTable(int iDimension = -1) const;  // new, null when there are none
  void GetNbCells(int& oVertices, int& oEdges, int& oFaces, int& oVolumes) const;
  int Contains(const QORCell* iCell) const;
  /// Sets of cells joined by a shared or a bounding cell, one after the other, and the size of each.
  void GetConnexSets(const QORListPtrQORCell& iCells, QORListPtrQORCell& oSorted, QORRawCollint& oSizes) const;

  // The whole.
  long GetDimension(short& oDimension, unsigned char& oAllAlike) const;  // the highest; has every domain this one
  long GetManifoldState(short& oDimension, unsigned char& oAllAlike, unsigned char& oManifold) const;
  int IsSound() const;
  int IsInfinite() const;
  long EvalMatterSide(QORVertex* iVertex, QORMathVector& oDirection) const;  // unit, into the solid
  long EvalMatterSide(const QORMathPoint& iPoint, QORMathVector& oDirection) const;
  long GetBox(QORMathBox& oBox) const;  // negative when the body is empty or infinite
  double GetTolerance() const;          // the largest gap between its cells

  // Editing.
  QORDomain* CreateDomain(int iDimension, int iHolderDimension = 3, short iLocation = 3);  // not yet in the body
  void AddDomain(QORDomain* iDomain, short iLocation = 3);
  void RemoveDomain(QORDomain* iDomain, int iDiscard = 0);  // 0: the domain lives on
  QORVertex* CreateVertex(QORPoint* iPoint = 0);
  QOREdge* CreateEdge();
  QORFace* CreateFace(QORSurface* iSurface = 0, short iOrientation = 1);
  QORVolume* CreateVolume();
  QORSmartBodyDuplicator* CreateDuplicator(QORGeometry* iBodyOrCell, const QORTopData& iData);  // fills this body

  // Tearing. Faces and all other cells stay the same objects; negative when there is nothing to tear.
  /// A new edge for each face that meets there; the lists of faces and new edges run in parallel. New domains are those
  /// that the tear cuts off.
  long UnMergeEdge(QOREdge* iEdge, QORSoftwareConfiguration* iConfiguration, QORListPtrQORDomain& ioNewDomains,
                   QORListPtrQORCell* ioSides = 0, QORListPtrQOREdge* ioNewEdges = 0);
  /// A new vertex for each set of faces that is joined across edges there, the first one in place of the given one.
  /// With one set nothing changes.
  long UnMergeVertex2(QORVertex*& ioVertex, QORSoftwareConfiguration* iConfiguration,
                      QORListPtrQORVertex* ioNewVertices = 0);

  // Closing.
  long Complete(int iCheck = 1, const QORUnicodeString& iMaker = "", const QORTopData& iData = QORTopData());
  long Finish() { return _complete ? 0 : Complete(); }
  void Freeze();
  int IsFrozen() const { return _frozen; }
  void Prepare() {}

  ~QORBody() override;

  // Accepted, without effect.
  void SetState(const char*) {}

 private:
  friend struct QORTopoAccess;
  friend class QORDomain;
  explicit QORBody(QORGeoFactory* iFactory);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  const QORBodyIndex& Index() const;  // cells and their neighbours, built when first asked for
  void Changed();                     // refuses when frozen, drops what was built from the former state
  void SplitShells(const QORCellSet& iTorn, QORListPtrQORDomain& ioNewDomains);

  std::vector<std::pair<QORDomain*, short>> _domains;
  mutable std::atomic<QORBodyIndex*> _index{nullptr};
  bool _complete = false, _frozen = false;
};

/// Counts the body's own domains.
QORExport void GetNbDomainsPerDimension(QORBody* iBody, int& oLumps, int& oShells, int& oWires, int& oPoints);

/// An edge between two vertices on a curve; null when these do not fit. A face gets its p-curve.
QORExport QOREdge* CreateEdge(QORBody* iBody, QOREdgeCurve* iCurve, short iOrientation, QORPoint* iStartOnCurve,
                              QORVertex* iStart, QORPoint* iEndOnCurve, QORVertex* iEnd, QORFace* iFace = 0);

/// Freezes the body and gives it back; null stays null.
QORExport QORBody* FreezeQORBody(QORBody* iBody);
