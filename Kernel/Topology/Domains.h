#pragma once
#include <unordered_map>
#include <vector>

#include "Topology/Cells.h"

class QORCellHashTable;
class QORLump;
class QORVUXJournalList;
class QORWire;

/// Cells of one dimension that belong together, each with its orientation: the loops of a face, the shells of a volume,
/// and what stands free in a body: wires, shells, lumps, single vertices. Domains may belong to several bodies.
class QORExport QORDomain : public QORGeometry {
  QORVUXDeclareMetaClass(QORDomain);

 public:
  unsigned int GetType() const override;  // 0x81dc005: dimension d, of what holds it c
  int GetDimension() const { return _dimension; }
  short GetLocation() const { return _location; }  // 1 outer loop or shell, -1 inner loop or void, 3 free in space
  void SetLocation(short iLocation);
  int GetNbCells() const { return int(_cells.size()); }
  QORCell* GetCell(int iRank, short* oOrientation = 0) const;  // null out of range
  void GetCells(int iDimension, QORListPtrQORCell& ioCells) const;
  int Locate(QORCell* iCell, short* ioOrientation = 0) const;  // rank, 0 = absent
  void AddCell(QORCell* iCell, short iOrientation = 1);
  void RemoveCell(QORCell* iCell);
  void Invert();  // all orientations change sign, wires run backwards
  bool IsEmpty() const { return _cells.empty(); }
  bool IsClosed() const;  // no free edge, no end vertex
  long Complete();        // puts the edges of a wire or loop in order; negative when they are none
  QORLump* CastToLump();  // itself, or null when it is another kind; so for the next three
  QORShell* CastToShell();
  QORWire* CastToWire();
  QORLoop* CastToLoop();

  ~QORDomain() override;

 protected:
  friend struct QORTopoAccess;
  friend class QORBody;
  friend class QORCell;
  QORDomain(QORGeoFactory* iFactory, int iDimension, int iHolderDimension);
  struct Use {
    QORCell* cell;
    short orientation;
  };

  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  void Changed();  // refuses when frozen

  std::vector<Use> _cells;
  std::unordered_map<const QORCell*, int> _ranks;  // of large domains, made by Complete
  short _dimension, _holderDimension, _location = 3;
  std::atomic<bool> _frozen{false};
  std::vector<QORGeometry*> _holders;  // bodies, and the face or volume that it bounds
};

/// Border of a face; its edges stand in travel order, with the face on their left.
class QORExport QORLoop : public QORDomain {
  QORVUXDeclareMetaClass(QORLoop);

 protected:
  friend struct QORTopoAccess;
  explicit QORLoop(QORGeoFactory* iFactory);
};

/// Free edges in travel order.
class QORExport QORWire : public QORDomain {
  QORVUXDeclareMetaClass(QORWire);

 public:
  int GetNbEdges() const { return GetNbCells(); }
  QOREdge* GetEdge(int iRank, short* oOrientation = 0) const;
  QORVertex* GetVertex(int iRank) const;  // from 0: the start of the wire; rank n: the end of edge n
  /// A closed wire gives the same vertex twice. Tangents are unit, both in travel direction.
  long GetExtremities(QORVertex*& oStart, QORVertex*& oEnd, QORMathVector* oStartTangent = 0,
                      QORMathVector* oEndTangent = 0) const;

 protected:
  friend struct QORTopoAccess;
  explicit QORWire(QORGeoFactory* iFactory);
};

/// Faces joined across edges. The oriented normal of a face here is its normal × its orientation; in the shell of a
/// volume it points into the matter.
class QORExport QORShell : public QORDomain {
  QORVUXDeclareMetaClass(QORShell);

 public:
  long GetOrientation(QORFace* iFace, short& ioOrientation) const;  // negative when the face is not in it
  void RemoveFace(QORFace* iFace, QORVUXJournalList* ioJournal = 0);
  bool IsConnected() const;

 protected:
  friend struct QORTopoAccess;
  explicit QORShell(QORGeoFactory* iFactory);
};

/// Volumes that stand free in a body, normally one.
class QORExport QORLump : public QORDomain {
  QORVUXDeclareMetaClass(QORLump);

 protected:
  friend struct QORTopoAccess;
  explicit QORLump(QORGeoFactory* iFactory);
};
