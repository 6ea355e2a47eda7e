#include <algorithm>

#include "Base/Trace.h"
#include "QORTopAutoParallelImpl.h"

void DumpParallelRequest(QORVUXOutput& ioOut, const ParallelRequest& iRequest, QORBody* iSupport, QORBody* iGuide,
                         const char* iOtherKind) {
  constexpr double kLeastDeviation = 0.001;
  const auto tagOf = [](QORBody* body) { return body ? int(body->GetPersistentTag()) : 0; };
  ioOut << "- Curve : " << tagOf(iGuide) << "\n- Support : " << tagOf(iSupport) << "\n";
  if (!iRequest.distance) return;
  const int side = iRequest.distance->GetSide();
  ioOut << "- Distance Type : "
        << (iRequest.distance->GetType() == QORDistanceTool::QOREuclidian ? "Euclidian" : "Geodesic")
        << "\n- Orientation : "
        << (side == 1    ? "Positive"
            : side == -1 ? "Negative"
                         : "UnKnown")
        << "(GetSide=" << side << ")\nNumber of Parallels : " << iRequest.offsets.Size() << "\n";
  for (double offset : iRequest.offsets) ioOut << "offset distance : " << offset << "\n";
  if (!iRequest.offsets.Size()) ioOut << "offset distance : " << 0.0 << "\n";
  if (!iRequest.specs.Size()) {
    ioOut << "-> No Fallback \n";
    return;
  }
  ioOut << "Number of Fallback types: " << iRequest.specs.Size() << "\n";
  for (int i = 1; i <= iRequest.specs.Size(); i++) {
    const QORAutoParallelFallback* const spec = iRequest.specs[i];
    if (!spec) continue;
    const short kind = spec->GetType(), smoothing = spec->GetSmoothing();
    ioOut << "-> Fallback type " << i << "\n"
          << (kind == 0   ? "Euclidian "
              : kind == 1 ? "Geodesic "
                          : iOtherKind)
          << (smoothing == 1   ? "; Smoothing in Tangency "
              : smoothing == 2 ? "; Smoothing in Curvature "
                               : "; No Smoothing ")
          << "; Deviation of  " << std::max(spec->GetDeviation(), kLeastDeviation) << " mm. \n";
  }
}

void DumpParallels(QORVUXOutput& ioOut, std::span<QORBody* const> iBodies,
                   std::span<QORVUXJournalList* const> iJournals) {
  for (QORBody* body : iBodies)
    if (body) ioOut << "Body  : " << int(body->GetPersistentTag()) << "\n";
  ioOut << "\nThe result journals are: \n";
  for (const QORVUXJournalList* journal : iJournals) {
    if (!journal) continue;
    ioOut << "\n";
    journal->Dump(ioOut, 0);
    ioOut << "\n";
  }
}

void DumpParallelCounts(QORVUXOutput& ioOut, const QORDistanceTool& iDistance, const QORRawCollint& iProjected) {
  ioOut << "Total Parallels = " << iDistance.GetNumberOfAutoParallels() << " \n"
        << "LayDown failures = " << iProjected.Size() << " \n";
  for (int rank : iProjected) ioOut << "Used Projection for parallel number = " << rank << " \n";
}
