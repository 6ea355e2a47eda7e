#pragma once
// A region of a shell on which frontiers may lie.
#include <memory>
#include <vector>

#include "AutoBase/Objects.h"

class QORAutoDraftPolyLineSupport;
class QORAutoFilletPolyLineSupport;

/// Fillet and draft derive theirs, and give each its faces.
class QORExport QORAutoBasePolyLineSupport : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineSupport);

 public:
  /// The faces are named in this body; the shell holds them.
  QORAutoBasePolyLineSupport(QORTopOracle* iOracle, QORPersistentBody* iBody, QORShell* iShell);
  ~QORAutoBasePolyLineSupport() override;

  /// Finds the borders, too. Where more than two faces of the shell meet, the error "not manifold" is attached to the
  /// oracle.
  virtual void SetFaces(const QORListPtrQORPersistentFace& iFaces);
  virtual QORAutoFilletPolyLineSupport* GetAsAutoFilletSupport() { return nullptr; }
  virtual QORAutoDraftPolyLineSupport* GetAsAutoDraftSupport() { return nullptr; }
  virtual int GetMaxSegmentationIndex() { return 0; }  // points have segmentation indexes from 0 to this one

  const QORListPtrQORPersistentFace& GetFaces() const { return _faces; }
  void GetFaces(QORListPtrQORPersistentFace& oFaces) const { oFaces = _faces; }
  QORPersistentBody* GetPersistentBody() const { return _body; }
  QORShell* GetShell() const { return _shell; }
  int GetNumber() const { return _number; }  // its position in its atomic operation
  void SetNumber(int iNumber) { _number = iNumber; }

  // Borders.
  const QORListPtrQOREdge& GetBorderEdgesList() const { return _borderEdges; }  // with one face of the support
  const QORListPtrQOREdge& GetFreeEdgesList() const { return _freeEdges; }      // of these, where the shell ends
  const QORListPtrQOREdge& GetSharpEdges() const { return _sharpEdges; }        // between two of its faces
  bool HasSharpEdges() const { return _sharpEdges.Size() > 0; }
  bool HasFreeEdges() const { return _freeEdges.Size() > 0; }
  void ComputeBorderEdges(QORPersistentBody* iBody, QORListPtrQOREdge& oEdges) const;  // as another body shows them
  void GetCommonBorderEdges(const QORAutoBasePolyLineSupport* iOther, QORListPtrQOREdge& oEdges,
                            QORListPtrQORVertex* oEnds = 0) const;
  bool HasUniformBorderConvexity() const;

  // Polylines on it, not its own.
  void AddPolyLine(QORAutoBasePolyLine* iPolyLine) { _polyLines.Append(iPolyLine); }
  void RemovePolyLine(QORAutoBasePolyLine* iPolyLine) { _polyLines.RemoveValue(iPolyLine); }
  const QORListPtrQORAutoBasePolyLine& GetPolyLines() const { return _polyLines; }

  // Bodies of its faces.
  QORBody* GetBody(QORAutoBaseThreadContext* iContext);  // kept, one for each factory
  QORBody* CreateFacesBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody) const;  // new, or null
  void ReleaseBodies();

  static QORAutoBasePolyLineSupport* GetSupportOfCell(QORFace* iFace);  // by the attribute of the face

 private:
  QORListPtrQORPersistentFace _faces;
  QORListPtrQOREdge _borderEdges, _freeEdges, _sharpEdges;
  QORListPtrQORAutoBasePolyLine _polyLines;
  QORPersistentBody* _body;
  QORShell* _shell;
  int _number = 0;
  std::vector<std::pair<QORAutoBaseThreadContext*, QORBody_var>> _bodies;
};
