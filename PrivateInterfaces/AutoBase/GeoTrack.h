#pragma once
// The geometry of tracks, by names: the edges along a track, the faces on its sides, the points at its ends. Several
// tracks share it. Zones that are built in several threads may hold it and name its points at the same time; all else
// belongs to one of them.
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "AutoBase/Objects.h"
#include "Maths/PointVector.h"

class QORExport QORAutoBaseTrackPiece : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseTrackPiece);

 public:
  explicit QORAutoBaseTrackPiece(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  void SetCell(QORPersistentCell* iEdge, int iOrientation) { _cell = iEdge, _orientation = iOrientation; }
  QORPersistentCell* GetCell() const { return _cell; }
  int GetOrientation() const { return _orientation; }  // of the edge along the track
  QORPersistentCell* GetSideFace(int iSide) const;     // or null
  void SetSideFace(int iSide, QORPersistentCell* iFace);
  void MergeSides(const QORAutoBaseTrackPiece& iOther);  // takes over the side faces that it lacks
  void ReportSideInJournal(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                           QORPersistentBody* iTrackBody, QORPersistentBody* iSideBody, int iSide) const;

  /// Appends new pieces. Side faces and sides may be empty; false when they do not match the cells.
  static bool CreateTrackPieces(QORTopOracle* iOracle, const QORListPtrQORPersistentCell& iCells,
                                const QORRawCollint& iOrientations, const QORListPtrQORPersistentCell& iSideFaces,
                                const QORRawCollint& iSides, QORListPtrQORAutoBaseTrackPiece& ioPieces);

 private:
  QORPersistentCell *_cell = nullptr, *_faces[2] = {};
  int _orientation = 0;
};

/// Counted; starts at 0. Holders call AddRef and Release.
class QORExport QORAutoBaseGeoTrack : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrack);

 public:
  explicit QORAutoBaseGeoTrack(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  static QORAutoBaseGeoTrack* CreateDegenerated(QORTopOracle* iOracle);  // a track of no length
  unsigned AddRef() { return ++_references; }
  unsigned Release();  // the last one deletes it

  void SetTrackPieces(const QORListPtrQORAutoBaseTrackPiece& iPieces);  // taken over, in track order
  const QORListPtrQORAutoBaseTrackPiece& GetTrackPieces() const { return _pieces; }
  void GetCells(QORListPtrQORPersistentCell& ioCells, QORRawCollint* ioOrientations = 0) const;
  void GetSideFaces(int iSide, QORListPtrQORPersistentCell& ioFaces) const;  // one for each piece, nulls included
  QORPersistentCell* GetSideFaceOfPiece(int iRank, int iSide) const { return _pieces[iRank]->GetSideFace(iSide); }
  void RemovePiecesOf(const QORAutoBaseGeoTrack& iOther);
  bool MergeIfSamePieces(const QORAutoBaseGeoTrack& iOther);  // false: they differ, nothing was done

  // Bodies that show its cells and side faces. Owned ones are removed with it.
  QORPersistentBody* GetPersistentBody() const { return _body; }
  void SetPersistentBody(QORPersistentBody* iBody) { _body = iBody; }
  QORPersistentBody* GetSidePersistentBody(int iSide) const;
  void SetSidePersistentBody(QORPersistentBody* iBody, int iSide);
  void AddOwnedBody(QORPersistentBody* iBody);

  /// The faces of a body along the track, as its side faces. False when a piece has none there.
  bool ComputeSideFaces(QORAutoBaseThreadContext* iContext, int iSide, QORPersistentBody* iContainer,
                        QORPersistentBody* iFaces);
  void GetRepresentationInContainer(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer,
                                    QORListPtrQORCell& oEdges, QORRawCollint* oOrientations = 0,
                                    QORRawCollint* oPieces = 0) const;
  bool GetExtremityVertices(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer, QORVertex*& oStart,
                            QORVertex*& oEnd, QORListPtrQOREdge* oEndEdges = 0) const;
  QORBody* CreateExtractBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                             QORListPtrQORPersistentCell* oCells = 0) const;
  void ReportSideInJournal(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal, int iSide) const;

  bool IsDegenerated() const { return _degenerated; }

 protected:
  ~QORAutoBaseGeoTrack() override;

 private:
  QORListPtrQORAutoBaseTrackPiece _pieces;
  std::vector<QORPersistentBody*> _owned;
  QORPersistentBody *_body = nullptr, *_sideBodies[2] = {};
  bool _degenerated = false;
  std::atomic<unsigned> _references{0};
};

/// Geo tracks of a ribbon: along its borders and at its ends.
class QORExport QORAutoBaseGeoTrackBag : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseGeoTrackBag);

 public:
  enum Key { BorderPlus = 0, BorderMinus = 1, EndPlus = 2, EndMinus = 3 };

  explicit QORAutoBaseGeoTrackBag(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  ~QORAutoBaseGeoTrackBag() override { Clear(); }
  QORAutoBaseGeoTrackBag(const QORAutoBaseGeoTrackBag&) = delete;
  void AddGeoTrack(QORAutoBaseGeoTrack* iTrack, int iKey);  // keeps a reference; each key once
  void AppendTo(QORAutoBaseGeoTrackBag& ioOther) const;
  void Clear();
  QORAutoBaseGeoTrack* GetGeoTrack(int iKey) const;  // or null
  QORAutoBaseGeoTrack* GetBorderGeoTrack(int iSide) const;
  QORAutoBaseGeoTrack* GetEndGeoTrack(int iSide) const;
  bool IsEmpty() const { return _tracks.empty(); }

 private:
  std::vector<std::pair<int, QORAutoBaseGeoTrack*>> _tracks;
};

/// A point where tracks meet: a named vertex, or just a place. Counted; starts at 0.
class QORExport QORAutoBaseGeoVertex : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseGeoVertex);

 public:
  explicit QORAutoBaseGeoVertex(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  unsigned AddRef() { return ++_references; }
  unsigned Release();  // the last one deletes it

  QORPersistentVertex* GetPersistentVertex() const { return _vertex; }
  /// The same; a new name when it has none yet. Whoever builds a zone there gives its own vertex this name: by it the
  /// zones are joined.
  QORPersistentVertex* ProvidePersistentVertex(QORPersistentCellFactory& iNames);
  QORPersistentBody* GetContainer() const { return _container; }  // that shows the vertex
  void SetPersistentVertex(QORPersistentVertex* iVertex, QORPersistentBody* iContainer) {
    _vertex = iVertex, _container = iContainer;
  }
  void SetPoint(const QORMathPoint& iPoint) { _point = std::make_unique<QORMathPoint>(iPoint); }
  const QORMathPoint* GetPoint() const { return _point.get(); }
  long GetMathPoint(QORAutoBaseThreadContext* iContext, QORMathPoint& oPoint) const;  // of the vertex; E_FAIL without

 private:
  std::mutex _naming;
  std::atomic<QORPersistentVertex*> _vertex{nullptr};
  std::atomic<QORPersistentBody*> _container{nullptr};
  std::unique_ptr<QORMathPoint> _point;
  std::atomic<unsigned> _references{0};
};
