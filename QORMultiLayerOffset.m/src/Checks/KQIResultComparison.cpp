/*
 * Compares the result of a run with that of a reference, writes a report and returns the findings
 * as a set of status bits. The filter of the result, not that of the reference, decides what is
 * looked at. The number of layers is checked first; only if it agrees are the layers compared by
 * ID and then the intersecting pairs. Matching follows one idea throughout: what only the
 * reference has is gone and counts as Progression, what only the result has is new and counts as
 * Regression. Details are collected before they are printed, because the heading above them shows
 * their status.
 */
#include <algorithm>
#include <array>
#include <string>

#include "Base/Trace.h"
#include "MultiLayer/KQIResult.h"
#include "QORCheckLayersRecords.h"

// The quality of a run beside that of an earlier one: what is gone, and what is new.

namespace {

using Result = QORMLOKQIResult;
using Counts = std::array<int, OverlappingFaces + 1>;  // by type of contact

// A type outside the range is counted in slot 0, which keeps the index inside the array.
int Slot(const QORMLOKQIIntersection& iOne) {
  const int type = iOne._IntersectionType;
  return type >= 0 && type <= OverlappingFaces ? type : 0;
}

// One type belongs to the Crossings bit and all the rest to the Penetrations bit.
bool IsSelected(const QORMLOKQIIntersection& iOne, int iFilter) {
  return iFilter & (iOne._IntersectionType == FaceFaceCrossing ? Result::Crossings : Result::Penetrations);
}
bool HasSelected(const Result::Intersections& iAll, int iFilter) {
  return std::any_of(iAll.begin(), iAll.end(), [&](const auto& one) { return IsSelected(one, iFilter); });
}

Counts CountTypes(const Result::Intersections& iAll) {
  Counts counts{};
  for (const QORMLOKQIIntersection& one : iAll) counts[Slot(one)]++;
  return counts;
}

// Tells whether something was written; ComparePairs sets its status by that answer. A count of
// zero gives no line.
bool WriteCrossings(const Counts& iCounts, const char* iSign, QORVUXOutput& ioOut) {
  if (!iCounts[FaceFaceCrossing]) return false;
  ioOut << "  " << iSign << " " << iCounts[FaceFaceCrossing] << " Intersections\n";
  return true;
}
bool WritePenetrations(const Counts& iCounts, const char* iSign, QORVUXOutput& ioOut) {
  // Two edge contacts, one vertex contact and no overlap with the sign "+" give "+ 3 Penetrations
  // ( 2 FE - 1 FV - 0 OF )".
  const int edges = iCounts[FaceEdgeContact], vertices = iCounts[VertexFaceContact], faces = iCounts[OverlappingFaces];
  if (!(edges + vertices + faces)) return false;
  ioOut << "  " << iSign << " " << edges + vertices + faces << " Penetrations ( " << edges << " FE - " << vertices
        << " FV - " << faces << " OF )\n";
  return true;
}

void WritePair(const char* iOpening, const Result& iNames, const Result::Pair& iPair, const QORUnicodeString& iStatus,
               QORVUXOutput& ioOut) {
  // Names are taken from the result passed in, so a pair must be given together with the side it
  // comes from. An ID without a layer gets a placeholder instead of failing.
  auto name = [&](int id) {
    const QORMLOKQILayerData* const layer = iNames.GetLayer(id);
    return layer ? layer->_LayerName : QORUnicodeString("<Missing Layer Name>");
  };
  ioOut << iOpening << name(iPair.first) << " ] (ID " << iPair.first << ") and [ " << name(iPair.second) << " ] (ID "
        << iPair.second << ") : " << iStatus << "\n";
}

/// A heading that is written once, before the first difference.
struct Heading {
  QORVUXOutput& out;
  bool isWritten = false;
  void operator()(const char* iText) {
    // The first text wins; later ones are dropped even if they differ.
    if (!isWritten) out << iText << "\n\n";
    isWritten = true;
  }
};

constexpr const char* kSomeDiffer = "Same number of intersecting layer pairs, but some pairs are different";

// The first pass goes over the pairs of the reference and finds those that changed or are gone,
// the second over those of the result and finds the new ones.
int ComparePairs(const Result& iReference, const Result& iResult, QORVUXOutput& ioOut) {
  const int filter = iResult._Filter;
  int status = 0;
  Heading head{ioOut};
  auto count = [&](const Result& result) {
    // With both bits on, each pair counts, even one whose list is empty. With one of them off, a
    // pair counts only if it holds an intersection of the selected kind.
    const bool all = (filter & Result::Crossings) && (filter & Result::Penetrations);
    return std::count_if(result._IntersectingPairs.begin(), result._IntersectingPairs.end(),
                         [&](const auto& pair) { return all || HasSelected(pair.second, filter); });
  };
  // More pairs than before are worse: 3 in the reference and 5 in the result set Regression, 5 and
  // 3 set Progression.
  if (const auto ref = count(iReference), res = count(iResult); ref != res) {
    status |= ref < res ? Result::Regression : Result::Progression;
    ioOut << "Different number of intersecting layer pairs.   Ref = " << ref << " | Res = " << res << "\n\n";
    // The headings below claim an equal number of pairs, so they are suppressed once the numbers
    // are known to differ.
    head.isWritten = true;
  }
  for (const auto& [pair, intersections] : iReference._IntersectingPairs) {
    const auto now = iResult._IntersectingPairs.find(pair);
    if (now != iResult._IntersectingPairs.end()) {
      QORVUXOutput lines("", 3);
      // A pair known to both sides is judged by its intersections alone. It gets a heading only if
      // they differ, which is why the details wait in lines.
      const int one = Result::CompareIntersections(intersections, now->second, filter & Result::Crossings,
                                                   filter & Result::Penetrations, lines);
      if (!one) continue;
      head("Same number of intersecting layer pairs");
      WritePair("Intersections/Penetrations between layers [ ", iReference, pair, Result::GetStatusText(one), ioOut);
      ioOut << lines.Get() << "\n";
      status |= one;
    } else if (HasSelected(intersections, filter)) {
      // The pair has vanished from the result, so all that it held is listed with a minus and
      // counts as Progression.
      head(kSomeDiffer);
      WritePair("Intersections between layers [ ", iReference, pair, "KO - Progression", ioOut);
      const Counts counts = CountTypes(intersections);
      if ((filter & Result::Crossings) && WriteCrossings(counts, "-", ioOut)) status |= Result::Progression;
      if (!(filter & Result::Penetrations)) continue;
      if (WritePenetrations(counts, "-", ioOut)) status |= Result::Progression;
      ioOut << "\n";
    }
  }
  for (const auto& [pair, intersections] : iResult._IntersectingPairs) {
    // Pairs present on both sides were dealt with in the first pass; skipping them here keeps them
    // from being reported twice.
    if (iReference._IntersectingPairs.count(pair) || !HasSelected(intersections, filter)) continue;
    head(kSomeDiffer);
    WritePair("Intersections between layers [ ", iResult, pair, "KO - Regression", ioOut);
    const Counts counts = CountTypes(intersections);
    if (WriteCrossings(counts, "+", ioOut)) status |= Result::Regression;
    if (WritePenetrations(counts, "+", ioOut)) status |= Result::Regression;
    ioOut << "\n";
  }
  return status;
}

// Walking over the reference alone is enough because the caller has made sure that both sides have
// the same number of layers: an ID that is new in the result implies one that is missing from it,
// and that one is reported.
int CompareLayers(const Result& iReference, const Result& iResult, QORVUXOutput& ioOut) {
  int status = 0;
  for (const auto& [id, layer] : iReference._Layers) {
    QORVUXOutput lines("", 3);
    const QORMLOKQILayerData* const now = iResult.GetLayer(id);
    // Stands as the status when the layer is not found, and is replaced by the outcome of the
    // comparison otherwise.
    int one = Result::CannotCompare;
    if (now)
      one = Result::CompareLayer(layer, *now, iResult._Filter, lines);
    else
      lines << "Error: could not find the layer in the result\n";
    // Drops the text of a layer whose status is zero. Differences that CompareLayer writes without
    // setting a bit, such as offsetability, therefore appear only beside one that does.
    if (!one) continue;
    ioOut << "===== Layer [ " << layer._LayerName << " ] (ID " << id << ") : " << Result::GetStatusText(one) << "\n"
          << lines.Get() << "\n";
    status |= one;
  }
  if (status) ioOut << "\n";
  return status;
}

// Informs about the result alone; the reference is not looked at and the status stays as it is.
// The first line is written whatever the filter, the details only with the UnmappedDetails bit.
void WriteUnmapped(const Result& iResult, QORVUXOutput& ioOut) {
  const double most = iResult._MaxUnmappedDeviation;
  if (!(most > 0) && !iResult._HasCompletelyUnmappedFaces) return;
  ioOut << "Some faces are unmapped after Bodies Mapping\n";
  if (iResult._Filter & Result::UnmappedDetails) {
    if (most > 0) ioOut << "  Max deviation: " << most << "\n";
    // A positive deviation means that other faces are unmapped by a finite amount, hence "some";
    // without one, the completely unmapped faces are all there are.
    if (iResult._HasCompletelyUnmappedFaces)
      ioOut << (most > 0 ? "  Some faces are completely unmapped (deviation = infinity)\n"
                         : "  All unmapped faces are completely unmapped (deviation = infinity)\n");
  }
  ioOut << "\n";
}

}  // namespace

// Returns 0 when no difference counts. With different numbers of layers it returns CannotCompare
// at once, without looking at layers or pairs, but the closing lines with the status are still
// written.
int QORMLOKQIResult::CompareWithReference(const QORMLOKQIResult& iReference, const QORMLOKQIResult& iResult,
                                          QORVUXOutput& ioOut) {
  const std::string rule(62, '='), blanks(14, ' '), line(36, '-');
  ioOut << rule << "\n" << blanks << "QORMLOKQIResult Comparison Results" << blanks << "\n" << rule << "\n";
  int status = 0;
  if (iReference._Layers.size() != iResult._Layers.size()) {
    ioOut << "Different number of layers.   Ref = " << iReference._Layers.size()
          << " | Res = " << iResult._Layers.size() << "\n";
    status = CannotCompare;
  } else {
    WriteUnmapped(iResult, ioOut);
    status = CompareLayers(iReference, iResult, ioOut);
    status |= ComparePairs(iReference, iResult, ioOut);
  }
  ioOut << line << "\nQWT KQI status: " << GetStatusText(status) << "\n"
        << line << "\n\nEnd of QORMLOKQIResult Comparison Results  \n\n";
  return status;
}

int QORMLOKQIResult::CompareLayer(const QORMLOKQILayerData& iReference, const QORMLOKQILayerData& iResult, int iFilter,
                                  QORVUXOutput& ioOut) {
  int status = 0;
  // Writes the line and tells whether there was a difference, leaving it to each caller to decide
  // which bit that sets, if any.
  auto differ = [&](const char* what, const auto& ref, const auto& res) {
    if (ref == res) return false;
    ioOut << "Different " << what << ".   Ref = " << ref << " | Res = " << res << "\n";
    return true;
  };
  if (iFilter & Topology) {
    if (differ("layer names", iReference._LayerName, iResult._LayerName)) status |= Unknown;
    if (differ("number of faces", iReference._NumberOfFaces, iResult._NumberOfFaces)) status |= Unknown;
    if (differ("number of shells", iReference._NumberOfShells, iResult._NumberOfShells)) status |= Unknown;
    if (differ("number of loops", iReference._NumberOfLoops, iResult._NumberOfLoops)) status |= Unknown;
    // Does not set a bit here, since new or deleted cracks change the number of borders too; the
    // last test of the method takes them into account.
    differ("number of border edges", iReference._NumberOfBorders, iResult._NumberOfBorders);
  }
  if (iFilter & Offsetability) {
    auto word = [](const QORMLOKQILayerData& layer) -> std::string {
      return layer._IsOffsetable ? "Offsetable" : "Not offsetable";
    };
    differ("layer offsetability", word(iReference), word(iResult));
    differ("number of non-offsetable faces", iReference._NonOffsetableFaces.size(), iResult._NonOffsetableFaces.size());
  }

  std::vector<const QORMLOKQICrack*> before;
  for (const QORMLOKQICrack& crack : iReference._Cracks)
    if (iFilter & (crack._CrackType == 3 ? MissingFaces : Cracks)) before.push_back(&crack);
  // More cracks are worse: 2 before and 3 now set Regression.
  if (differ("number of cracks", before.size(), iResult._Cracks.size()))
    status |= before.size() < iResult._Cracks.size() ? Regression : Progression;
  int newEdges = 0;  // those of new cracks, less those of cracks that are gone
  // Returns the number of edges so that the same call can write the line and correct newEdges.
  auto write = [&](const char* what, const QORMLOKQICrack& crack) {
    ioOut << what << " crack Type: " << crack._CrackType << " | " << crack._EdgeTags.size() << " edges\n";
    return int(crack._EdgeTags.size());
  };
  // Two cracks match if type and number of edges agree; their tags are not compared. The marks
  // make sure that a crack of the result is used once. If the reference has two cracks of type 1
  // with 4 edges and the result only one, the second is written as deleted and newEdges drops by
  // 4.
  std::vector<bool> isMatched(iResult._Cracks.size(), false);
  for (const QORMLOKQICrack* crack : before) {
    size_t i = 0;
    while (i < isMatched.size() && (isMatched[i] || iResult._Cracks[i]._CrackType != crack->_CrackType ||
                                    iResult._Cracks[i]._EdgeTags.size() != crack->_EdgeTags.size()))
      i++;
    if (i < isMatched.size())
      isMatched[i] = true;
    else
      status |= Progression, newEdges -= write("  Deleted", *crack);
  }
  for (size_t i = 0; i < isMatched.size(); i++)
    if (!isMatched[i]) status |= Regression, newEdges += write("  New", iResult._Cracks[i]);
  // Removes the share of the cracks from the borders before comparing. With 20 borders before, 26
  // now and one new crack of 6 edges, 26 - 6 is 20 and nothing is set. A deleted crack of 4 edges
  // works the other way: 16 + 4 is 20. What remains unexplained sets Unknown.
  if ((iFilter & Topology) && iReference._NumberOfBorders != iResult._NumberOfBorders - newEdges) status |= Unknown;
  return status;
}

// The two flags are turned back into filter bits so that IsSelected can be used here as well. With
// both off nothing is selected and the status is 0.
int QORMLOKQIResult::CompareIntersections(const Intersections& iReference, const Intersections& iResult,
                                          bool iCrossings, bool iPenetrations, QORVUXOutput& ioOut) {
  const int filter = (iCrossings ? Crossings : 0) | (iPenetrations ? Penetrations : 0);
  // The order of the layers does not matter: IDs 3 and 8 fit 8 and 3. Face tags are not compared,
  // so an intersection that moved to other faces of the same layers still matches.
  auto fits = [](const QORMLOKQIIntersection& one, const QORMLOKQIIntersection& other) {
    auto isOneOf = [&](int id) { return id == other._Layer1ID || id == other._Layer2ID; };
    return one._IntersectionType == other._IntersectionType && isOneOf(one._Layer1ID) && isOneOf(one._Layer2ID);
  };
  int status = 0;
  Counts missing{}, added{};
  std::vector<bool> isMatched(iResult.size(), false);
  // Each intersection of the reference takes the first free one that fits, so duplicates are
  // matched one to one: three before and two now leave one missing.
  for (const QORMLOKQIIntersection& one : iReference) {
    if (!IsSelected(one, filter)) continue;
    size_t i = 0;
    while (i < isMatched.size() && (isMatched[i] || !fits(iResult[i], one))) i++;
    if (i < isMatched.size())
      isMatched[i] = true;
    else
      status |= Progression, missing[Slot(one)]++;
  }
  // The filter is tested again because an intersection that is not selected could not be matched
  // above and would otherwise count as new.
  for (size_t i = 0; i < isMatched.size(); i++)
    if (!isMatched[i] && IsSelected(iResult[i], filter)) status |= Regression, added[Slot(iResult[i])]++;
  WriteCrossings(added, "+", ioOut);
  WriteCrossings(missing, "-", ioOut);
  WritePenetrations(added, "+", ioOut);
  WritePenetrations(missing, "-", ioOut);
  return status;
}
