#pragma once
// The work of an automatic operator on one shell: it owns the regions of the shell and the polylines on them.
#include <memory>

#include "AutoBase/Objects.h"
#include "Geometry/Attributes.h"

class QORAutoDraftShell;
class QORAutoFilletShell;

/// Supports in their order, on which frontiers are looked for.
class QORExport QORAutoBaseFrontierSet : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseFrontierSet);

 public:
  QORAutoBaseFrontierSet(QORTopOracle* iOracle, bool iOwns) : QOROracleObject(iOracle), _owns(iOwns) {}
  ~QORAutoBaseFrontierSet() override { Clear(); }
  void Clear();  // those that are its own end
  QORAutoBaseFrontierSet(const QORAutoBaseFrontierSet&) = delete;
  void Append(QORAutoBasePolyLineSupport* iSupport);  // their numbers are their positions
  const QORListPtrQORAutoBasePolyLineSupport& GetSupports() const { return _supports; }

 private:
  QORListPtrQORAutoBasePolyLineSupport _supports;
  bool _owns;
};

class QORExport QORAutoBaseAtomicOperation : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseAtomicOperation);

 public:
  explicit QORAutoBaseAtomicOperation(QORTopOracle* iOracle);
  ~QORAutoBaseAtomicOperation() override;

  // For the operator's own shells.
  virtual double GetWeight() const { return _supports.GetSupports().Size(); }  // its share of the progress
  /// False when there is nothing to extract. The frontiers are the caller's.
  virtual bool RunFrontiersExtractor(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& oFrontiers);
  virtual QORAutoDraftShell* GetAsAutoDraftShell() { return nullptr; }
  virtual QORAutoFilletShell* GetAsAutoFilletShell() { return nullptr; }
  virtual void OnSkinSet() {}
  virtual bool IsValid() { return true; }
  /// How far the points of a polyline may lie from their faces.
  virtual double GetPolyLineBound(QORAutoBasePolyLine* iPolyLine);

  // Its skin: normally one, a persistent body of one shell.
  void SetSkin(QORPersistentSkin* iSkin);           // the first and only one; taken over
  void AppendSkinToList(QORPersistentSkin* iSkin);  // a further one; taken over
  int GetNumberOfSkins() const { return int(_skins.size()); }
  QORPersistentSkin* GetSkinRepresentation() const;              // the only one
  QORShell* GetShell(QORAutoBaseThreadContext* iContext) const;  // of the only one

  // Its supports, taken over. Their numbers are their positions.
  void AppendPolyLineSupport(QORAutoBasePolyLineSupport* iSupport) { _supports.Append(iSupport); }
  int GetNumberOfPolyLineSupports() const { return _supports.GetSupports().Size(); }
  QORAutoBasePolyLineSupport* GetPolyLineSupportAt(int iRank) const {
    return QORVUXCheck(_supports.GetSupports()[iRank]);
  }
  QORAutoBasePolyLineSupportConnexion* GetPolyLineSupportConnexion() const { return _connexion; }
  void SetPolyLineSupportConnexion(QORAutoBasePolyLineSupportConnexion* iConnexion);  // taken over

  // Bodies of the run.
  QORPersistentBody* GetWorkBody() const { return QORVUXCheck(_workBody); }
  void SetWorkBody(QORPersistentBody* iBody) { _workBody = iBody; }
  QORPersistentBody* GetConstructionBody() const { return QORVUXCheck(_constructionBody); }
  void SetConstructionBody(QORPersistentBody* iBody) { _constructionBody = iBody; }

  /// The tool that makes the extractor of frontiers.
  void SetFrontiersExtractorFactory(QORAutoTool* iTool) { _extractors = iTool; }
  QORAutoTool* GetFrontiersExtractorFactory() const { return _extractors; }

  /// A polyline for each frontier. A frontier that makes none costs the others nothing. False: no extractor ran, or all
  /// that it found were single points.
  bool CreatePolyLines(QORAutoBaseProgressBar* iBar, int iStep);
  int GetNumberOfPolyLines() const { return _polyLines.Size(); }
  QORAutoBasePolyLine* GetPolyLine(int iRank) const { return QORVUXCheck(_polyLines[iRank]); }

 protected:
  QORAutoBaseAttributeManager& GetAttributeManager() { return _attributes; }  // of QORFaceAutoBaseAttr

 private:
  std::unique_ptr<QORAutoBasePolyLine> CreatePolyLineFromFrontier(QORAutoBaseFrontier* iFrontier);

  QORAutoBaseFrontierSet _supports{GetOracle(), true};
  QORAutoBasePolyLineSupportConnexion* _connexion = nullptr;
  std::vector<QORPersistentSkin*> _skins;
  QORPersistentBody *_workBody = nullptr, *_constructionBody = nullptr;
  QORListPtrQORAutoBasePolyLine _polyLines;
  QORAutoTool* _extractors = nullptr;
  QORAutoBaseAttributeManager _attributes;
};

/// Something that belongs to one shell.
class QORExport QORAutoBaseShellObject : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseShellObject);

 public:
  QORAutoBaseShellObject(QORTopOracle* iOracle, QORAutoBaseAtomicOperation* iOperation)
      : QOROracleObject(iOracle), _operation(iOperation) {}
  QORAutoBaseAtomicOperation* GetAtomicOperation() const { return QORVUXCheck(_operation); }

 private:
  QORAutoBaseAtomicOperation* _operation;
};

/// On a face: the support it belongs to.
class QORExport QORFaceAutoBaseAttr : public QORVUXAttribute {
  QORVUXDeclareMetaClass(QORFaceAutoBaseAttr);

 public:
  explicit QORFaceAutoBaseAttr(QORAutoBasePolyLineSupport* iSupport = 0) : _support(iSupport) {}
  QORAutoBasePolyLineSupport* GetOwner() const { return _support; }
  QORVUXAttrId* GetVUXAttrId() const override { return &_UAID; }
  static QORVUXAttrId _UAID;
  static short QORVUXAttrIdSecureInit();

 private:
  QORAutoBasePolyLineSupport* _support;
};
