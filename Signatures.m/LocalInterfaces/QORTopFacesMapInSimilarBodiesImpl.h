#pragma once
// How faces find their partners. What is known from the start comes first: what the caller says, and the images under
// the motion that carries one body onto the other. Then signatures of shape name candidates, and each match that is
// found decides further ones in its surroundings: neighbours first, then what lies nearest. The boxes of both bodies,
// once it is known how they are turned to each other, refuse pairs that look the same and lie elsewhere. At the end the
// matches are reviewed by their neighbours, and what does not agree is given up or called partial.
#include <optional>

#include "FaceSimilarity.h"
#include "Maths/LinePlaneFrame.h"
#include "Operators/Compare.h"
#include "Topology/Operator.h"

class QORRecordFields;

class QORTopFacesMapInSimilarBodiesImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopFacesMapInSimilarBodiesImpl);

 public:
  QORTopFacesMapInSimilarBodiesImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody1, QORBody* iBody2);

  void AddOneMapping(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2);
  void GetSimilarFaces(QORFace* iFace, QORListPtrQORFace& ioSimilarFaces, int& oMatchType) const;

  int RunOperator() override;
  bool IsMultipleRun() override { return true; }
  bool AllowMultiRun() override { return true; }

  // Recording.
  void Describe(QORRecordFields& ioFields);
  QORVUXOperator* CreateOrUpdate(QORVUXStream& ioStream, short iLevel, short iVersion) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteOutputExt(QORVUXStream& ioStream) override;
  unsigned char ValidateOutputExt(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void DumpExt(QORVUXOutput& ioOut) override;
  using QORExtTopOperator::DumpOutput;
  void DumpOutput(QORVUXOutput& ioOut) override;

 private:
  /// What one motion carries onto each other; none when there is no such motion.
  struct Images {
    SimilarFaceSetsMap faces;
    QORMathTransformation motion;  // body 1 → body 2
  };
  using Report = std::unique_ptr<QORTrdReport>;
  Images FindImages();
  Report Compare(QORBody* iBody);
  FaceMatches MatchFaces();

  QORBody* const _bodies[2];
  SimilarFaceSetsMap _said;  // by the caller, since the last run
  FaceMatches _matches;      // of the last run

  // Kept from run to run.
  FaceSimilarity _similarity;
  std::optional<Images> _images;
};
