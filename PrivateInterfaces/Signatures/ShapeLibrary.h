#pragma once
#include "Base/CellLists.h"
#include "Base/Result.h"
#include "Signatures/Settings.h"

class QORMathPoint;
class QORTopData;

/// Groups of cells that match a given group, each in its order. The caller ends it by Release.
class QORExport SimilarCellGroups {
 public:
  virtual ~SimilarCellGroups() = default;
  virtual int GetCount() const = 0;
  /// Group i from 1 replaces the content of the list; E_FAIL and unchanged out of range.
  virtual long GetItem(int iRank, QORListPtrQORCell& oCells) const = 0;
  virtual void Release() = 0;
};

/// Which cells of one body look like a given cell of another one, by the signatures of both. A body that is asked about
/// and was never added is added then. Answers are appended, the most similar first. For one thread.
///
///   ShapeLibrary* library = ShapeLibrary::New(10000, 32, &data);
///   library->FindSimilarFaces(face, body, other, QORListPtrQORFace(), candidates, distances, 1.0);
///   library->Release();
class QORExport ShapeLibrary {
 public:
  /// Random points for each histogram and its number of bins. The data are copied. Null when memory is exhausted.
  static ShapeLibrary* New(unsigned int iNbSamples, unsigned int iNbDivisions, const QORTopData* iData);

  virtual ~ShapeLibrary() = default;
  virtual long AddBody(QORBody* iBody) = 0;  // E_FAIL when it cannot be measured
  /// Measures faces on all cores at once, before many questions about them: otherwise each is measured when its turn
  /// comes.
  virtual long MeasureFaces(QORBody* iBody, const QORListPtrQORCell& iFaces) = 0;
  virtual long GetCentreOfMass(QORBody* iBody, QORMathPoint& oCentre) = 0;  // of its surface; E_FAIL when not added

  // A cell, its body, the other body, cells of the other body to skip.
  virtual long FindSimilarCells(QORCell* iCell, QORBody* iBody, QORBody* iOther, const QORListPtrQORCell& iSkipped,
                                QORListPtrQORCell& ioCells) = 0;  // adds the bodies, finds nothing
  virtual long FindSimilarVertices(QORVertex* iVertex, QORBody* iBody, QORBody* iOther,
                                   const QORListPtrQORVertex& iSkipped, QORListPtrQORVertex& ioVertices) = 0;
  virtual long FindSimilarEdges(QOREdge* iEdge, QORBody* iBody, QORBody* iOther, const QORListPtrQOREdge& iSkipped,
                                QORListPtrQOREdge& ioEdges) = 0;
  /// Those within the threshold, with their distances; the walk ends early at a gap that sets the rest apart.
  virtual long FindSimilarFaces(QORFace* iFace, QORBody* iBody, QORBody* iOther, const QORListPtrQORFace& iSkipped,
                                QORListPtrQORFace& ioFaces, QORRawColldouble& ioDistances, double iThreshold,
                                const SignatureWeights& iWeights = {}) = 0;
  /// Bodies of the library, the given one included unless it is left out.
  virtual long FindSimilarBodies(QORBody* iBody, const QORListPtrQORBody& iLeftOut, QORListPtrQORBody& ioBodies) = 0;
  /// The cells are taken as a ring. The groups are new, also when there are none.
  virtual long FindSimilarFaceGroups(const QORListPtrQORCell& iCells, QORBody* iBody, QORBody* iOther,
                                     const QORListPtrQORCell& iSkipped, SimilarCellGroups*& oGroups) = 0;
  /// The same among some cells of the other body. It takes no longer for a larger body.
  virtual long FindSimilarFaceGroupsAmong(const QORListPtrQORCell& iCells, QORBody* iBody, QORBody* iOther,
                                          const QORListPtrQORCell& iAllowed, SimilarCellGroups*& oGroups,
                                          const SignatureWeights& iWeights = {}) = 0;
  virtual void Release() = 0;  // the end of the library
};
