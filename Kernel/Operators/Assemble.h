#pragma once
// Bodies joined along common borders, skins sewn into solids, Booleans.
#include <memory>

#include "Topology/RecordFields.h"

struct QORShapeHistory;

/// Implementation of QORHybAssemble, for callers that set options through it.
class QORExport QORExtHybOperatorImp : public QORExtTopOperator {
 public:
  using QORExtTopOperator::QORExtTopOperator;

  // Accepted, without effect.
  void SetAllCellsReport(int) {}  // the journal always tells of all cells
};

/// Shells joined where their borders coincide within the tolerance, partly common borders too; wires joined end to end
/// whatever their order and direction. The first body gives the orientation; what touches nothing stays a domain.
class QORExport QORHybAssemble : public QORTopOperator {
  QORVUXDeclareMetaClass(QORHybAssemble);
  QORDeclareRecord();

 public:
  QORHybAssemble(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBodies);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }  // preset: the resolution
  void SetSuppressMode(int iOn) { _twinsOnce = iOn; }                // of faces lying on each other one stays
  void SetSimplifyMode(int iOn) { _simplify = iOn; }                 // the result is simplified
  int RunOperator() override;

  /// A new body of the edges where different bodies met, or null.
  QORBody* GetAllMergedEdges();
  /// The edges of the result that an edge of a body has become; with a face only those that bound its images.
  void GetImageEdgesFromInitialEdge(QOREdge* iEdge, QORBody* iBody, QORFace* iFace, QORListPtrQOREdge& ioEdges);

  // Accepted, without effect.
  void SetCheckMode(short) {}
  void SetKeepSmallEdges(int) {}
  void KeepInformationClasses() {}  // numbers on journal items survive in any case

 private:
  QORListPtrQORBody _bodies;
  double _tolerance = 0;
  bool _twinsOnce = false, _simplify = false;
  QORListPtrQORCell _seams;
  std::shared_ptr<const QORShapeHistory> _history;  // from the bodies to the result
};

QORExport QORHybAssemble* QORCreateTopAssemble(QORGeoFactory* iFactory, const QORTopData& iData,
                                               const QORListPtrQORBody& iBodies);
inline QORHybAssemble* QORPGMCreateTopAssemble(QORGeoFactory* iFactory, const QORTopData& iData,
                                               const QORListPtrQORBody& iBodies) {
  return QORCreateTopAssemble(iFactory, iData, iBodies);
}
QORExport QORHybAssemble* QORCreateNewTopAssemble(QORGeoFactory* iFactory, const QORTopData& iData,
                                                  const QORListPtrQORBody& iBodies);

/// A solid and an open shell trim each other; the shell replaces the part of the offered faces that it cuts off.
/// Normals of the shell point into the matter of the result. The setters must be called in this order.
class QORExport QORDynTrimSew : public QORTopOperator {
  QORVUXDeclareMetaClass(QORDynTrimSew);

 public:
  QORDynTrimSew(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid);
  void SetFacesToTrim(const QORListPtrQORFace& iFaces, QORBody* iBody, QORShell* iBodyShell, QORBody* iSewn,
                      QORShell* iSewnShell, int = 1);
  void SetFacesToKeep(const QORListPtrQORFace& iFaces) { _kept = iFaces; }
  void SetExact(bool iOn) { _isExact = iOn; }  // for what fits as it is: nothing is bent to meet
  /// The border of what is sewn lies on the solid. Where it does not, a refusal comes at once. Then an open skin will do
  /// for the solid, too, if its free borders are flat: where the other border reaches these it becomes part of them.
  void SetEndsOnSolid(bool iOn) { _endsOnSolid = iOn; }
  int RunOperator() override;

  // Accepted, without effect.
  void SetSewMode(int) {}
  void SetFastMode(bool) {}
  void SetTrimBody(bool) {}
  void SetTrimShell(bool) {}
  void SetCheckResult(bool) {}
  void SetPropagationMode(int) {}
  void SetCapFaces(const QORListPtrQORFace&) {}   // of the sewn body: they are found by their place
  void SetSewnFaces(const QORListPtrQORFace&) {}  // sewn earlier
  void SetFreeEndMode(bool) {}
  void SetEndVertices(const QORListPtrQORVertex&) {}

 private:
  QORBody *_solid, *_sewn = nullptr;
  QORShell* _sewnShell = nullptr;
  QORListPtrQORFace _offered, _kept;
  bool _isExact = false, _endsOnSolid = false;
};

QORExport QORDynTrimSew* QORCreateDynTrimSew(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid);

/// A skin whose border lies on a solid replaces the strip of faces that it cuts off.
class QORExport QORSewSkin : public QORTopOperator {
  QORVUXDeclareMetaClass(QORSewSkin);

 public:
  QORSewSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iSkin);
  int RunOperator() override;

  // Accepted, without effect.
  void SetSewMode(int) {}

 private:
  QORBody *_solid, *_skin;
};

QORExport QORSewSkin* QORCreateSewSkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                       QORBody* iSkin);

/// Faces of a solid or skin give way to others whose border runs along theirs. The rest stays as it is, and a solid
/// stays one; where a border does not fit, there is no result. The journal leads from the old faces to the new ones.
class QORExport QORReplaceFaces : public QORTopOperator {
  QORVUXDeclareMetaClass(QORReplaceFaces);

 public:
  QORReplaceFaces(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  /// Faces that hang together, and the skins that take their place.
  void Append(const QORListPtrQORFace& iFaces, const QORListPtrQORBody& iSkins);
  int RunOperator() override;

 private:
  struct Patch {
    QORListPtrQORFace faces;
    QORListPtrQORBody skins;
  };
  QORBody* _body;
  std::vector<Patch> _patches;
};

/// Type 1 union, 2 common part, 3 difference, of solids or skins; two coplanar skins give their common area. No result
/// when it is empty.
QORExport QORTopOperator* QORPGMCreateDynBoolean(QORGeoFactory* iFactory, const QORTopData& iData, int iType,
                                                 QORBody* iBody1, QORBody* iBody2);
