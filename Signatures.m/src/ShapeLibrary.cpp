/*
 * Keeps one list of measured bodies and answers questions of likeness from it. Most queries first
 * pass through FindOrAdd or Require, which measure a body on its first use, and then let the
 * signature of the searched body do the comparing. Results go into the caller's lists, or into a
 * CellGroups object that the caller releases. Signatures stay until the library itself is
 * released, so the bodies are compared by address for all that time.
 */
#include "Signatures/ShapeLibrary.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <optional>

#include "Base/TopData.h"
#include "BodySignature.h"
#include "Signatures/Measures.h"
#include "Topology/Body.h"
#include "Topology/CellTables.h"

namespace {

// Result object for groups of cells. The search fills the public vector directly, and the caller
// reads it through the interface with ranks from 1 to GetCount().
class CellGroups : public SimilarCellGroups {
 public:
  int GetCount() const override { return int(groups.size()); }
  long GetItem(int iRank, QORListPtrQORCell& oCells) const override {
    // A rank outside the range leaves oCells as it was.
    if (iRank < 1 || iRank > GetCount()) return E_FAIL;
    return oCells = groups[iRank - 1], S_OK;
  }
  // The object deletes itself, so it must come from new and must not be used afterwards.
  void Release() override { delete this; }
  std::vector<QORListPtrQORCell> groups;
};

class SignatureLibrary : public ShapeLibrary {
 public:
  SignatureLibrary(unsigned int iNbSamples, unsigned int iNbDivisions, const QORTopData* iData)
      : _nbSamples(iNbSamples), _nbDivisions(iNbDivisions) {
    // Copied, so the library does not depend on how long the caller's object lives. Without it the
    // signatures are created with a null pointer.
    if (iData) _data = *iData;
  }

  long AddBody(QORBody* iBody) override;
  long MeasureFaces(QORBody* iBody, const QORListPtrQORCell& iFaces) override;
  long GetCentreOfMass(QORBody* iBody, QORMathPoint& oCentre) override;
  long FindSimilarCells(QORCell*, QORBody* iBody, QORBody* iOther, const QORListPtrQORCell&,
                        QORListPtrQORCell&) override {
    // Success only says that both bodies could be measured; the list of results is left as it
    // came.
    return Require(iBody, iOther);
  }
  // Only faces have signatures of their own: nothing is known to be similar to a vertex or an edge.
  long FindSimilarVertices(QORVertex*, QORBody* iBody, QORBody* iOther, const QORListPtrQORVertex&,
                           QORListPtrQORVertex&) override {
    return Require(iBody, iOther);
  }
  long FindSimilarEdges(QOREdge*, QORBody* iBody, QORBody* iOther, const QORListPtrQOREdge&,
                        QORListPtrQOREdge&) override {
    return Require(iBody, iOther);
  }
  long FindSimilarFaces(QORFace* iFace, QORBody* iBody, QORBody* iOther, const QORListPtrQORFace& iSkipped,
                        QORListPtrQORFace& ioFaces, QORRawColldouble& ioDistances, double iThreshold,
                        const SignatureWeights& iWeights) override;
  long FindSimilarBodies(QORBody* iBody, const QORListPtrQORBody& iLeftOut, QORListPtrQORBody& ioBodies) override;
  long FindSimilarFaceGroups(const QORListPtrQORCell& iCells, QORBody* iBody, QORBody* iOther,
                             const QORListPtrQORCell& iSkipped, SimilarCellGroups*& oGroups) override;
  long FindSimilarFaceGroupsAmong(const QORListPtrQORCell& iCells, QORBody* iBody, QORBody* iOther,
                                  const QORListPtrQORCell& iAllowed, SimilarCellGroups*& oGroups,
                                  const SignatureWeights& iWeights) override;
  void Release() override { delete this; }

 private:
  const QORBodySignature* Find(const QORBody* iBody) const;
  const QORBodySignature* FindOrAdd(QORBody* iBody);  // null when the body cannot be measured
  // Stops at the first failure: the second body is not measured if the first one cannot be.
  long Require(QORBody* iBody, QORBody* iOther) { return FindOrAdd(iBody) && FindOrAdd(iOther) ? S_OK : E_FAIL; }

  const unsigned int _nbSamples, _nbDivisions;
  // Held by pointer, so that a signature returned by Find stays where it is when a later body
  // makes the vector grow.
  std::vector<std::unique_ptr<QORBodySignature>> _signatures;  // in the order in which the bodies came
  std::optional<QORTopData> _data;
};

const QORBodySignature* SignatureLibrary::Find(const QORBody* iBody) const {
  for (const auto& signature : _signatures)
    if (signature->GetBody() == iBody) return signature.get();
  return nullptr;
}

const QORBodySignature* SignatureLibrary::FindOrAdd(QORBody* iBody) {
  if (const QORBodySignature* known = Find(iBody)) return known;
  // AddBody appends, so after success the new signature is the last one.
  return AddBody(iBody) == S_OK ? _signatures.back().get() : nullptr;
}

// Does not look for an earlier entry: a body added twice has two signatures, and Find returns the
// older one. FindOrAdd is the way to measure only once.
long SignatureLibrary::AddBody(QORBody* iBody) {
  QORBodySignature* const signature =
      QORBodySignature::Create(iBody, _nbSamples, _nbDivisions, _data ? &*_data : nullptr);
  if (!signature) return E_FAIL;
  return _signatures.emplace_back(signature), S_OK;
}

long SignatureLibrary::MeasureFaces(QORBody* iBody, const QORListPtrQORCell& iFaces) {
  const QORBodySignature* const signature = FindOrAdd(iBody);
  return signature ? signature->MeasureFaces(iFaces), S_OK : E_FAIL;
}

long SignatureLibrary::GetCentreOfMass(QORBody* iBody, QORMathPoint& oCentre) {
  // Does not measure on demand, unlike MeasureFaces: it fails for a body that is not in the
  // library yet.
  const QORBodySignature* const signature = Find(iBody);
  if (!signature) return E_FAIL;
  return oCentre = signature->GetCentreOfMass2D(), S_OK;
}

long SignatureLibrary::FindSimilarFaces(QORFace* iFace, QORBody* iBody, QORBody* iOther,
                                        const QORListPtrQORFace& iSkipped, QORListPtrQORFace& ioFaces,
                                        QORRawColldouble& ioDistances, double iThreshold,
                                        const SignatureWeights& iWeights) {
  if (Require(iBody, iOther) != S_OK) return E_FAIL;
  // The search runs on the signature of iOther, with that of iBody as the pattern. Require has
  // made sure that neither Find returns null.
  return Find(iOther)->FindSimilarFaces(*Find(iBody), iFace, iSkipped, iThreshold, ioFaces, ioDistances, iWeights);
}

long SignatureLibrary::FindSimilarBodies(QORBody* iBody, const QORListPtrQORBody& iLeftOut,
                                         QORListPtrQORBody& ioBodies) {
  using Match = SignatureGeneratorUtilsBase::ShapeMatchData;
  // May add iBody to the list, so the body itself is ranked too unless iLeftOut names it.
  const QORBodySignature* const signature = FindOrAdd(iBody);
  if (!signature) return E_FAIL;
  std::vector<Match> matches;
  for (size_t i = 0; i < _signatures.size(); i++)
    if (!iLeftOut.Locate(_signatures[i]->GetBody()))
      matches.emplace_back(i, signature->ComputeDistance(*_signatures[i]));
  QORRawCollPV ranking;
  // Pointers are taken only once the vector is complete, because its growth would move the
  // matches. Distances of 0.3, 0 and 0.1 for the signatures 0, 1 and 2 rank the bodies 1, 2, 0.
  for (Match& match : matches) ranking.Append(&match);
  ranking.QuickSort(Match::Compare);
  for (const void* match : ranking) ioBodies.Append(_signatures[static_cast<const Match*>(match)->index]->GetBody());
  return S_OK;
}

long SignatureLibrary::FindSimilarFaceGroupsAmong(const QORListPtrQORCell& iCells, QORBody* iBody, QORBody* iOther,
                                                  const QORListPtrQORCell& iAllowed, SimilarCellGroups*& oGroups,
                                                  const SignatureWeights& iWeights) {
  if (Require(iBody, iOther) != S_OK) return E_FAIL;
  CellGroups* const groups = new (std::nothrow) CellGroups;
  // Set before the search, so the caller has to release the object even when the search itself
  // fails. If a body cannot be measured, oGroups is not touched.
  oGroups = groups;
  if (!groups) return E_OUTOFMEMORY;
  return Find(iOther)->FindSimilarFaceGroups(*Find(iBody), iCells, iAllowed, groups->groups, iWeights);
}

long SignatureLibrary::FindSimilarFaceGroups(const QORListPtrQORCell& iCells, QORBody* iBody, QORBody* iOther,
                                             const QORListPtrQORCell& iSkipped, SimilarCellGroups*& oGroups) {
  // Needed here already, since the faces are read from iOther before Require sees it.
  if (!iOther) return E_FAIL;
  QORCellHashTable skipped;
  skipped.Insert(iSkipped);
  QORListPtrQORCell faces, allowed;
  // Turns the skipped faces into their opposite, the allowed ones, as the other method expects.
  // The hash table spares a walk through the skipped list for each face.
  iOther->GetCells(2, faces);
  for (QORCell* face : faces)
    if (!skipped.Contains(face)) allowed.Append(face);
  return FindSimilarFaceGroupsAmong(iCells, iBody, iOther, allowed, oGroups, {});
}

}  // namespace

ShapeLibrary* ShapeLibrary::New(unsigned int iNbSamples, unsigned int iNbDivisions, const QORTopData* iData) {
  // Whoever draws from the C library later in this run gets the same numbers each time.
  std::srand(17);
  // Null when memory runs out; otherwise the caller ends the library's life with Release.
  return new (std::nothrow) SignatureLibrary(iNbSamples, iNbDivisions, iData);
}
