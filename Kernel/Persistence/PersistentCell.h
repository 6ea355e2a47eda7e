#pragma once
// Names of cells. A name stays the same while the cell that it stands for is modified, divided and joined from body to
// body: compare names, not cells, to find something again.
//
//   QORPersistentFace* top = QORPersistentFace::GetPersistentFaceFromQORFace(factory, face);
//   …                                                 // whatever the run does to the body
//   top->GetFaceRepresentationInContainer(context, result, faces);
#include <memory>
#include <vector>

#include "Base/Collection.h"
#include "Persistence/RibObject.h"

class QORGeoFactory;
class QORNameBook;
class QORPersistentBody;
class QORPersistentCell;
class QORPersistentCellFactory;
class QORPersistentEdge;
class QORPersistentFace;
class QORPersistentShell;
class QORPersistentVertex;

QORDeclareListPtr(QORPersistentBody);
QORDeclareListPtr(QORPersistentCell);
QORDeclareListPtr(QORPersistentFace);
QORDeclareListPtr(QORPersistentEdge);
QORDeclareListPtr(QORPersistentVertex);
QORDeclareListPtr(QORPersistentShell);

/// What one thread of a run works with.
class QORExport QORAutoBaseThreadContext : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORAutoBaseThreadContext);

 public:
  explicit QORAutoBaseThreadContext(QORGeoFactory* iFactory, int iIndex = 0) : _factory(iFactory), _index(iIndex) {}
  QORGeoFactory* GetFactory() const { return _factory; }
  int GetIndex() const { return _index; }

 private:
  QORGeoFactory* _factory;
  int _index;
};

/// The name of a cell over the successive bodies of a run. Names belong to their factory.
class QORExport QORPersistentCell : public QORTopRibObject {
  QORVUXDeclareMetaClass(QORPersistentCell);

 public:
  short GetDimension() const { return _dimension; }
  QORPersistentFace* GetAsPersistentFace();  // itself, or null when it is another kind; so for the next two
  QORPersistentEdge* GetAsPersistentEdge();
  QORPersistentVertex* GetAsPersistentVertex();

  /// The cells that it stands for in a body; +1 or -1 tells how each runs against the name.
  void GetRepresentationInContainer(QORAutoBaseThreadContext*, QORPersistentBody* iBody, QORListPtrQORCell& ioCells,
                                    QORRawCollint* ioDirections = 0);
  /// From now on it stands for this cell there, and for no other.
  void SetRepresentationInContainer(QORAutoBaseThreadContext*, QORPersistentBody* iBody, QORCell* iCell, int iDirection,
                                    const QORRawCollint* = 0, short = 0);
  void InvertRepresentationInContainer(QORAutoBaseThreadContext*, QORPersistentBody* iBody);
  QORPersistentBody* GetDefaultContainer() const { return _home; }  // where it was named; null when that has gone

  /// Refinements: names of a part of what this one stands for.
  bool HasChildren() const;
  void GetAllChildren(QORListPtrQORPersistentCell& ioCells) const;  // of all depths
  void SetColor(const QORAutoBaseColor& iColor) { _color = iColor; }
  const QORAutoBaseColor& GetColor() const { return _color; }

  static QORPersistentCell* GetPersistentCellFromQORCell(QORPersistentCellFactory* iFactory, QORCell* iCell);  // first
  static void GetPersistentCellListFromQORCell(QORPersistentCellFactory* iFactory, QORCell* iCell,
                                               QORListPtrQORPersistentCell& ioCells);
  /// The exact name: it stands for this cell and no other. Made when there are only wider ones, or (create) none.
  static QORPersistentCell* GetUniquePersistentCellFromQORCell(QORPersistentCellFactory* iFactory, QORCell* iCell,
                                                               bool iCreate = true);
  static void GetPersistentCells(QORPersistentCellFactory* iFactory, const QORListPtrQORCell& iCells,
                                 QORListPtrQORPersistentCell& ioCells);  // exact names

  ~QORPersistentCell() override;

 protected:
  friend class QORNameBook;
  QORPersistentCell(QORNameBook* iBook, short iDimension) : _book(iBook), _dimension(iDimension) {}

 private:
  QORNameBook* _book;
  const short _dimension;
  bool _asked = true;                          // false: kept so that the cell can be followed once somebody asks
  QORPersistentBody* _home = nullptr;          // where it was named
  std::vector<QORCell*> _cells;                // all that it stands for, in any body
  std::vector<QORPersistentCell*> _wider;      // names that this one refines
  std::vector<QORPersistentCell*> _finer;      // its refinements
  std::vector<QORPersistentCell*> _origins;    // names of the cells from which its cell was created
  std::vector<QORPersistentCell*> _creations;  // the way back
  QORAutoBaseColor _color;
};

class QORExport QORPersistentFace : public QORPersistentCell {
  QORVUXDeclareMetaClass(QORPersistentFace);

 public:
  static QORPersistentFace* GetPersistentFaceFromQORFace(QORPersistentCellFactory* iFactory, QORFace* iFace);
  static void GetPersistentFaceListFromQORFace(QORPersistentCellFactory* iFactory, QORFace* iFace,
                                               QORListPtrQORPersistentFace& ioFaces);
  static QORPersistentFace* GetUniquePersistentFaceFromQORFace(QORPersistentCellFactory* iFactory, QORFace* iFace,
                                                               bool iCreate = true);
  static void GetPersistentFaces(QORPersistentCellFactory* iFactory, const QORListPtrQORFace& iFaces,
                                 QORListPtrQORPersistentFace& ioFaces);
  void GetFaceRepresentationInContainer(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                        QORListPtrQORFace& ioFaces);
  static void GetListPOfPersistentFacesRepresentation(QORAutoBaseThreadContext* iContext,
                                                      const QORListPtrQORPersistentFace& iNames,
                                                      QORPersistentBody* iBody, QORListPtrQORFace& ioFaces);

 private:
  friend class QORNameBook;
  explicit QORPersistentFace(QORNameBook* iBook) : QORPersistentCell(iBook, 2) {}
};

class QORExport QORPersistentEdge : public QORPersistentCell {
  QORVUXDeclareMetaClass(QORPersistentEdge);

 public:
  static QORPersistentEdge* GetUniquePersistentEdgeFromQOREdge(QORPersistentCellFactory* iFactory, QOREdge* iEdge,
                                                               bool iCreate = true);
  void GetEdgeRepresentationInContainer(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                        QORListPtrQOREdge& ioEdges);
  QOREdge* GetEdgeRepresentation(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody);  // the first, or null

 private:
  friend class QORNameBook;
  explicit QORPersistentEdge(QORNameBook* iBook) : QORPersistentCell(iBook, 1) {}
};

class QORExport QORPersistentVertex : public QORPersistentCell {
  QORVUXDeclareMetaClass(QORPersistentVertex);

 public:
  static QORPersistentVertex* GetUniquePersistentVertexFromQORVertex(QORPersistentCellFactory* iFactory,
                                                                     QORVertex* iVertex, bool iCreate = true);
  QORVertex* GetVertexRepresentation(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody);  // or null

 private:
  friend class QORNameBook;
  explicit QORPersistentVertex(QORNameBook* iBook) : QORPersistentCell(iBook, 0) {}
};

/// A set of named faces.
class QORExport QORPersistentShell : public QORPersistentCell {
  QORVUXDeclareMetaClass(QORPersistentShell);

 public:
  using QORPersistentCell::Dump;
  void GetPersistentFaces(QORListPtrQORPersistentFace& ioFaces) const;
  QORPersistentFace* ReadFirstPersistentFace() const;
  bool IsInside(QORPersistentCell* iFace) const;
  void Dump(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody, QORVUXOutput& ioOut);

 private:
  friend class QORNameBook;
  friend class QORPersistentBody;
  friend class QORPersistentCellFactory;
  explicit QORPersistentShell(QORNameBook* iBook) : QORPersistentCell(iBook, 2) {}
  std::vector<std::pair<QORPersistentFace*, int>> _faces;  // with their directions
};
