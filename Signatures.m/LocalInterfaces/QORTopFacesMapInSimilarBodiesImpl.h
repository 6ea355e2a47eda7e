#pragma once
// Face matching: the place to begin reading.
//
// Two bodies are similar: one is a copy of the other that was moved, mirrored, rebuilt or changed in places. Which face
// of one is which face of the other? What lies in the same place is matched first, then what looks alike; each match
// decides further ones in its surroundings.
//
// The steps of a run, in their order (MatchFaces in FacesMapRun.cpp):
//
//   FindImages         FacesMapRun.cpp  unless the caller has named matches: the motion that carries most of one body
//                                       onto the other, and the faces that lie in place then
//   TakeKnownMatches   FacesMapRun.cpp  these, or what the caller said
//   MatchPartsInPlace  MatchReview.cpp  further parts of such faces
//   Measure            BoxRelation.cpp  the box of each body: faces that look the same may lie at opposite ends
//   SearchMatches      FacesMapRun.cpp  the rest by its looks, from the surest to the boldest way: MatchSearch.cpp, and
//                                       MatchNearest.cpp for places beside matched faces
//   ReviewMatches      MatchReview.cpp  matches are looked at together: what their neighbours say completes them or
//                                       gives them up
//   ConvertFromPerfectToPartialMatch    matches in surroundings that differ
//
// How much two faces look alike is the distance of their signatures. FaceSimilarity.h asks for it; SignatureRecords.h
// says what is measured, and FaceRecords.h measures a face when it is first asked about.
//
// Where to change
//   what makes faces look alike          Distance and GetFeatures in SignatureRecords.cpp, which go together
//   how near is near enough              ComputeSignatureThresholdValue in FaceSimilarity.cpp
//   which ways are tried, in what order  SearchSimilarFaces in MatchSearch.cpp, ReviewMatches in MatchReview.cpp
//   what perfect means                   ConvertFromPerfectToPartialMatch in MatchReview.cpp
//
// The module also turns surfaces into grids of points and back, which has nothing to do with this (GridOperators.cpp).
//
// What the terms mean stands in TERMS.md, under Face matching.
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
  std::optional<Images> FindImagesInSize(double iGrowth);
  Report Compare(QORBody* iBody);
  FaceMatches MatchFaces();

  QORBody* const _bodies[2];
  SimilarFaceSetsMap _said;  // by the caller, since the last run
  FaceMatches _matches;      // of the last run

  // Kept from run to run.
  FaceSimilarity _similarity;
  std::optional<Images> _images;
};
