#pragma once
// The steps of a run of parallels. Each takes values and gives values back.
#include <memory>
#include <vector>

#include "Operators/ParallelRow.h"
#include "QORTopAutoParallel.h"

/// Where the parallels of a run are, by the caller's rank from 0.
struct ParallelPlan {
  std::vector<double> distances;  // from the guide, positive on the side of the distance tool
  std::vector<int> numbers;       // on its side, counted from the guide: negative on the other side
  std::vector<bool> isGuide;      // no farther than the resolution
};
ParallelPlan SplitOffsetsBySide(const QORRawColldouble& iOffsets, double iResolution);

struct ParallelResult {
  QORBody* body = nullptr;
  std::unique_ptr<QORVUXJournalList> journal;
  QORListPtrQOREdge hole;  // that cuts it
  bool isProjected = false;
};

struct ParallelPlace {
  QORGeoFactory* factory;
  QORTopData data;  // without a journal
  QORBody *support, *guide;
  QORDistanceTool* distance;
};

/// The first wire of a body, lying on the support; the body itself where it does. Another one is removed at the end.
class LaidGuide {
 public:
  LaidGuide(const ParallelPlace& iPlace);
  ~LaidGuide();
  LaidGuide(const LaidGuide&) = delete;
  QORBody* Get() const { return _made.empty() ? _given : _made.back(); }  // null when it lies elsewhere
  bool IsWhole() const { return _whole; }
  /// For what is made of it: begins with what became of the wire that was given.
  std::unique_ptr<QORVUXJournalList> NewJournal(QORSoftwareConfiguration* iConfiguration) const;

 private:
  QORBody* _given;
  std::vector<QORBody*> _made;
  bool _whole = true;
  QORVUXJournalList _steps;
};

/// The guide itself, as a result.
ParallelResult MakeGuideResult(const ParallelPlace& iPlace, const LaidGuide& iGuide);

enum class ParallelForm { OnFaces, OnFacesOrNone, Projected, InSpace, Points };
/// All that have to be computed, the guide itself left out. Beyond a hole that cuts the parallel of an open guide there
/// are none on that side: their places all lie in its shadow. The caller gets the warnings.
void GenerateResultBodies(const ParallelPlace& iPlace, const LaidGuide& iGuide, const ParallelPlan& iPlan,
                          ParallelForm iForm, std::vector<ParallelResult>& ioResults, QORTopOperator& ioCaller);

/// For a look at them: the parallels give way to vertices along them, which stay in the factory.
void MakePoints(const ParallelPlace& iPlace, std::vector<ParallelResult>& ioResults);

/// All in one body with one journal.
std::vector<ParallelResult> MergeResults(const ParallelPlace& iPlace, std::vector<ParallelResult> iResults);

/// A parallel made by itself, not in a row.
class QORAutoParFallbackParallel {
 public:
  explicit QORAutoParFallbackParallel(const ParallelPlace& iPlace,
                                      const QORAutoParallelFallback& iSpec = QORAutoParallelFallback())
      : _place(iPlace), _spec(iSpec) {}
  virtual ~QORAutoParFallbackParallel() = default;
  void SetEndsAtBorders() { _endsAtBorders = true; }  // preset: it leaves the support, whose border faces then go on
  /// Without a body where there is none. An operator gets the reasons as warnings.
  ParallelResult Compute(double iDistance, QORTopOperator* ioToTell = nullptr) const;

 private:
  virtual QORDistanceTool* CreateDistanceTool(const ParallelPlace& iPlace, short iSide, QORLaw* iLaw) const = 0;
  const ParallelPlace& _place;
  QORAutoParallelFallback _spec;
  bool _endsAtBorders = false;
};

/// At a distance through space.
class QORAutoParEuclidianFallback : public QORAutoParFallbackParallel {
  using QORAutoParFallbackParallel::QORAutoParFallbackParallel;
  QORDistanceTool* CreateDistanceTool(const ParallelPlace& iPlace, short iSide, QORLaw* iLaw) const override;
};
/// At a distance over the faces.
class QORAutoParGeodesicFallback : public QORAutoParFallbackParallel {
  using QORAutoParFallbackParallel::QORAutoParFallbackParallel;
  QORDistanceTool* CreateDistanceTool(const ParallelPlace& iPlace, short iSide, QORLaw* iLaw) const override;
};

/// Makes parallels of other kinds in place of those that are missing.
class QORAutoParFallbackBuilder {
 public:
  /// The caller's kinds: the first one that works is taken.
  QORAutoParFallbackBuilder(const ParallelPlace& iPlace, const QORListPtrQORAutoParallelFallback& iSpecs) {
    CreateFallbacks(iPlace, iSpecs);
  }
  void Run(const ParallelPlan& iPlan, std::vector<ParallelResult>& ioResults) const;

 private:
  void CreateFallbacks(const ParallelPlace& iPlace, const QORListPtrQORAutoParallelFallback& iSpecs);
  std::vector<std::unique_ptr<QORAutoParFallbackParallel>> _kinds;
};
