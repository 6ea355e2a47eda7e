#pragma once
#include <map>
#include <memory>

#include "QORCheckLayersOpe.h"

class QORVUXVoBLayerResult;

/// The run of a check of layers: what each check was given and what it has found.
class QORCheckLayersImpl : public QORExtTopOperator {
 public:
  struct Results {
    std::vector<QORVar<QORCheckLayersIntersectionsResult>> intersections;  // one for each pair of layers that meet
    std::vector<QORCheckLayersOffsetabilityResult> offsetability;
    std::vector<QORCheckLayersCracksResult> cracks;
    void Describe(QORRecordFields& ioFields);
  };

  using QORExtTopOperator::QORExtTopOperator;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  void DumpResults(Results& iResults, const char* iReference, QORVUXOutput& ioOut) const;
  bool IsSame(Results& iReference, QORVUXOutput& ioOut);
  void SetFactoryOf(QORBody* iBody);  // when the caller gave none

  std::vector<QORLayerBodyIntersectionsData> intersectionInputs;
  std::vector<QORLayerBodyOffsetabilityData> offsetabilityInputs;
  std::vector<QORLayerBodyCracksData> crackInputs;
  QORBuildErrorBodyOption option;
  Results results;

 private:
  using Contacts = std::vector<QORVUXVoBLayerResult>;

  int CheckIntersections();
  QORBody* CreateAllLayersBody() const;
  bool FindContacts(QORBody* iAllLayers, Contacts& oContacts);  // false: they could not be found
  std::vector<bool> FindAdditionalValid(const Contacts& iContacts) const;
  std::pair<QORCheckLayersIntersectionsResult&, bool> PairInOrder(size_t iOne, size_t iOther);  // true: turned
  QORCheckLayersIntersectionsResult& PairOf(const QORLayerBodyIntersectionsData& iFirst,
                                            const QORLayerBodyIntersectionsData& iSecond);
  QORVar<QORLayerIntersectionResultData> CreatePlace(QORFace* iFirst, QORFace* iSecond, int iType) const;
  QORBody* CreatePhotoBody(QORFace* iFirst, QORFace* iSecond, const QORUnicodeString& iName) const;
  QORBody* ComputeIntersectionBody(QORFace* iFirst, QORFace* iSecond) const;

  void CheckOffsetability(const QORLayerBodyOffsetabilityData& iLayer);
  void TryToMove(QORCheckLayersOffsetabilityResult& ioResult) const;
  void CheckCracks(const QORLayerBodyCracksData& iLayer);

  std::map<std::pair<int, int>, size_t> _pairs;  // layers by rank → intersection result, of this run
};
