#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "Base/CellLists.h"
#include "Base/Collection.h"
#include "Base/Export.h"
#include "Geometry/Objects.h"
#include "Maths/Tolerance.h"

class QORLoop;
class QORMathBox;
class QORMathOBB;
class QORShell;
class QORTopData;
class TopoDS_TShape;

/// How two faces meet along an edge. Presets: smooth, undecided.
struct QORTopSharpness {
  short kind = 2;       // 1 sharp, 2 smooth
  short convexity = 0;  // +1 convex: the matter fills less than half a turn; -1 concave; 0 undecided
};

/// Cells around another one, in turning order.
class QORExport QORCellIterator {
 public:
  QORCellIterator(std::vector<QORCell*> iCells, std::vector<short> iSides);
  virtual ~QORCellIterator();
  QORCell* Next(short* oSide = 0);  // null at the end

 private:
  std::vector<QORCell*> _cells;
  std::vector<short> _sides;
  size_t _next = 0;
};

/// A vertex, an edge, a face or a volume. One cell is one object, in every body that holds it; what changes becomes a
/// new cell. It lives while a domain holds it or somebody keeps a reference.
class QORExport QORCell : public QORGeometry {
  QORVUXDeclareMetaClass(QORCell);
  QORDeclareGeometryType(QORCell, QORGeometry, 0x8010004);

 public:
  virtual int GetDimension() const = 0;
  virtual QORGeometry* GetGeometry(int = 0);  // point, edge curve or surface that carries it
  QORVertex* CastToVertex();                  // itself, or null when it is another kind; so for the next three
  QOREdge* CastToEdge();
  QORFace* CastToFace();
  QORVolume* CastToVolume();
  int IsDead(int = 1) const;  // 0 while it is usable
  long GetBox(QORMathBox& oBox);
  long GetOBB(QORMathOBB& oBox);
  long GetReferencePoint(QORMathPoint& oPoint);  // a fixed point on the cell, inside it when it has an inside
  void GetSortKeys(int oKeys[4]);                // type of the carrier, number of loops, edges and vertices

  // What bounds it.
  int GetNbDomains() const;
  QORDomain* GetDomain(int iRank, short* oLocation = 0) const;  // loops of a face, shells of a volume, outer one first
  void GetCells(int iDimension, QORListPtrQORCell& ioCells);    // on its boundary
  void GetCommonCells(QORCell* iOther, int iDimension, QORListPtrQORCell& ioCells);
  void AddDomain(QORDomain* iDomain, short iLocation = 1);  // while the cell is being built

  // What it bounds.
  int Bounds(QORCell* iOther);  // 1 when it lies on the boundary of the other
  int IsIn(QORBody* iBody);
  void GetBoundedCells(QORBody* iBody, QORListPtrQORCell& ioCells, QORRawCollint* ioSides = 0);  // one dimension up
  int GetNbBoundedCells(QORBody* iBody);  // in a wire: end vertex 1, inner vertex 2
  /// Round an edge its faces with their sides; round a vertex edge, face, edge …, fan after fan. The caller deletes it.
  QORCellIterator* CreateNeighbourIterator(QORBody* iBody);

  // Cells of other bodies on which this one is known to lie.
  void GetSupports(QORBody* iSupport, QORListPtrQORCell& ioCells);  // lowest dimension first; searched when not known
  QORGeometry* GetGeometryOn(QORCell* iSupport, short* oOrientation = 0);  // point on its edge curve, or p-curve
  void AddSupport(QORCell* iSupport, short iOrientation);
  void RemoveSupports(QORBody* iSupport = 0);  // null = all

  void Prepare(QORBody*) {}

  ~QORCell() override;

 protected:
  friend struct QORTopoAccess;
  friend class QORDomain;
  explicit QORCell(QORGeoFactory* iFactory);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  void Changed();  // refuses when frozen, drops what was built from the former state
  struct Support;

  std::atomic<TopoDS_TShape*> _shape{nullptr};  // null while it has changed and nobody has asked for its shape
  std::vector<std::pair<QORDomain*, short>> _domains;
  std::vector<QORDomain*> _holders;  // shells of a face, lumps of a volume
  std::vector<Support> _supports;
  mutable std::atomic<QORMathBox*> _box{nullptr};  // computed once for each shape
  std::atomic<bool> _frozen{false};
};

class QORExport QORVertex : public QORCell {
  QORVUXDeclareMetaClass(QORVertex);
  QORDeclareGeometryType(QORVertex, QORCell, 0x8010005);

 public:
  int GetDimension() const override { return 0; }
  QORGeometry* GetGeometry(int = 0) override;
  QORPoint* GetPoint();
  void SetPoint(QORPoint* iPoint);  // usually a QORMacroPoint, with one point for each edge that ends here
  long GetMathPoint(QORMathPoint& oPoint);
  // Its place on an edge or a face; side +1 the start of the edge, -1 its end, 0 whichever it is.
  QORPoint* GetPointOnEdge(QOREdge* iEdge, short iSide = 0);
  void SetPointOnEdge(QOREdge* iEdge, short iSide, QORPoint* iPoint);
  long GetParamOnEdge(QOREdge* iEdge, QORCrvParam& oParam, short iSide = 0);
  long GetParamOnFace(QORFace* iFace, QORSurParam& oParam);
  /// oCode 2 when the second edge continues the first smoothly, 1 at a corner; angle 0 straight on, pi turning back.
  long GetContinuity(QOREdge* iFirst, QOREdge* iSecond, short& ioCode, double iAngTol = QORSmoothAngle,
                     double* oAngle = 0);

 protected:
  friend struct QORTopoAccess;
  explicit QORVertex(QORGeoFactory* iFactory);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  struct End;

  std::atomic<QORPoint*> _point{nullptr};  // made when first asked for
  std::vector<End> _ends;                  // of edges of all bodies; a macro point has a point for each
  size_t _endsInPoint = 0;
};

/// An edge runs with its curve, from its start to its end vertex; a closed edge has one vertex for both.
class QORExport QOREdge : public QORCell {
  QORVUXDeclareMetaClass(QOREdge);
  QORDeclareGeometryType(QOREdge, QORCell, 0x8011005);

 public:
  int GetDimension() const override { return 1; }
  QORGeometry* GetGeometry(int = 0) override;
  QORVertex* GetStartVertex() const { return _ends[0]; }
  QORVertex* GetEndVertex() const { return _ends[1]; }
  void SetVertex(QORVertex* iVertex, short iSide, QORPoint* iPointOnCurve);  // side +1 start, -1 end
  QOREdgeCurve* GetCurve(short* oOrientation = 0);                           // null when it has none yet
  void SetCurve(QOREdgeCurve* iCurve, short iOrientation);
  QORGeometry* GetUsableGeometry(int = 0, int = 8);  // null on an edge without a curve in space
  long GetLimits(QORCrvLimits& oLimits);
  long GetParam(short iSide, QORCrvParam& oParam);                        // +1 start, -1 end
  long EvalTangent(const QORCrvParam& iParam, QORMathVector& oTangent);   // unit, along the edge
  long EvalTangentAtVertex(QORVertex* iVertex, QORMathVector& oTangent);  // unit, along the edge
  double GetLength();

  // On a face.
  short GetSide(QORFace* iFace);  // +1 when it runs with the loop, -1 against it, 0 on another face, 2 both ways
  QORPCurve* GetPCurve(QORFace* iFace, short iSide = 0, short* oOrientation = 0, QORCrvParam* oStart = 0,
                       QORCrvParam* oEnd = 0);
  void SetPCurve(QORFace* iFace, short iSide, QORPCurve* iCurve, short iOrientation);
  long ConvertParam(const QORCrvParam& iParam, QORPCurve* iTo, QORCrvParam& oParam);    // curve → p-curve
  long ConvertParam(QORPCurve* iFrom, const QORCrvParam& iParam, QORCrvParam& oParam);  // p-curve → curve

  // In a body.
  int GetNbUses(QORBody* iBody);  // by faces; an edge that a face meets twice counts twice
  void GetAdjacentEdges(QORVertex* iVertex, QORBody* iBody, QORListPtrQOREdge& ioEdges);  // null: at both ends
  QOREdge* GetNextBorderEdge(QORVertex* iVertex, QORBody* iBody, int = 0);  // the one other free border there, or null

  // Between two faces.
  /// Over the whole edge: sharp as soon as one place is.
  long GetSharpness(const QORTopData& iData, QORFace* iFace1, QORFace* iFace2, QORTopSharpness& ioSharpness,
                    QORShell* iShell = 0, int = 1, double iAngTol = QORSmoothAngle);
  long GetSharpness(const QORCrvParam& iParam, const QORTopData& iData, QORFace* iFace1, QORFace* iFace2,
                    QORTopSharpness& ioSharpness, QORShell* iShell = 0, int = 1, double iAngTol = QORSmoothAngle);
  /// 0 when the faces continue each other, up to ±pi when they fold back; positive at convex edges.
  double GetAngle(const QORCrvParam& iParam, const QORTopData& iData, QORFace* iFace1, QORFace* iFace2,
                  double iAngTol = QORSmoothAngle);
  short GetMeshBorderCode();  // ±1 on a true border of a faceted face, 0 between facets

 protected:
  friend struct QORTopoAccess;
  friend class QORVertex;
  explicit QOREdge(QORGeoFactory* iFactory);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  struct PCurve;
  QORPCurve* MakePCurve(QORFace* iFace, short iSide);

  QORVertex* _ends[2] = {nullptr, nullptr};
  std::atomic<QORPoint*> _endPoints[2]{};      // on the curve, given or made when first asked for
  std::atomic<QOREdgeCurve*> _curve{nullptr};  // made when first asked for
  short _curveOrientation = 1;
  std::vector<PCurve> _pcurves;  // those that were asked for or set
};

/// Walks round the loops of a face.
class QORExport QORBoundaryIterator {
 public:
  explicit QORBoundaryIterator(QORFace* iFace);
  void Restart(QORFace* iFace);
  QOREdge* Next(QORLoop** oLoop = 0, short* oSide = 0);  // null at the end

 private:
  QORFace* _face;
  int _loop = 1, _edge = 0;
};

class QORExport QORFace : public QORCell {
  QORVUXDeclareMetaClass(QORFace);
  QORDeclareGeometryType(QORFace, QORCell, 0x8012005);

 public:
  int GetDimension() const override { return 2; }
  QORGeometry* GetGeometry(int = 0) override;
  QORSurface* GetSurface(short* oOrientation = 0);
  void SetSurface(QORSurface* iSurface, short iOrientation);
  short GetOrientation() const { return _orientation; }  // face normal = surface normal × this
  long GetLimits(QORSurLimits& oLimits);
  long GetInnerParam(QORSurParam& oParam);  // strictly inside, the same at each call
  long EvalNormal(const QORSurParam& iParam, QORMathVector& oNormal, int iOfFace = 1);  // unit; 0: that of the surface
  QORBoundaryIterator* CreateBoundaryIterator();                                        // the caller deletes it
  void GetNeighbours(QORBody* iBody, QORListPtrQORFace& ioFaces);                       // across all its edges
  QORFace* GetNeighbour(QOREdge* iEdge, QORBody* iBody);  // the one face across, null on a free border

 protected:
  friend struct QORTopoAccess;
  explicit QORFace(QORGeoFactory* iFactory);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  QORSurface* _surface = nullptr;
  short _orientation = 1;
};

/// Matter between shells.
class QORExport QORVolume : public QORCell {
  QORVUXDeclareMetaClass(QORVolume);
  QORDeclareGeometryType(QORVolume, QORCell, 0x8013005);

 public:
  int GetDimension() const override { return 3; }

 protected:
  friend struct QORTopoAccess;
  explicit QORVolume(QORGeoFactory* iFactory);
};

/// Order by tag, for maps keyed by cells: the same in every run.
struct QORExport QORCellLess {
  bool operator()(const QORCell* iFirst, const QORCell* iSecond) const;
};
