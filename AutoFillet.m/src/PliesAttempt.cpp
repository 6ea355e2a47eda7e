// One call of the fillet operator for the ribbons that were chosen.
#include <list>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Fillet.h"
#include "Persistence/RibObject.h"
#include "PliesTools.h"
#include "PliesWork.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/ShapeUtilities.h"

/// Ribbons in the form of the fillet operator, which must not outlive it.
class RibbonConverter {
 public:
  QORDynEdgeFilletRibbon* Convert(const QORFOPRibbon& iRibbon, double iRadius, double iSmallest) {
    _ribbons.push_back({&iRibbon, QORDynFilletRadius(iRadius), nullptr});
    Converted& made = _ribbons.back();
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&made.radius);
    // The chain is complete. The operator's own propagation would go on along faces that are to be kept.
    made.ribbon = std::make_unique<QORDynEdgeFilletRibbon>(iRibbon.GetEdges(), radii, 0, QORListPtrQOREdge());
    made.ribbon->SetReconfigFillFunction(QORGetFreeFormFillFunction(), 1);
    made.ribbon->SetSmallestRadius(iSmallest);
    return made.ribbon.get();
  }
  QORDynEdgeFilletRibbon* Find(const QORFOPRibbon* iRibbon) const {
    for (const Converted& one : _ribbons)
      if (one.from == iRibbon) return one.ribbon.get();
    return nullptr;
  }

 private:
  struct Converted {
    const QORFOPRibbon* from;
    QORDynFilletRadius radius;
    std::unique_ptr<QORDynEdgeFilletRibbon> ribbon;
  };
  std::list<Converted> _ribbons;
};

// ------------------------------------------------------------------ radii

// With one slope edge among them all take the slope range, which lies above the other.
const QORFOPRange& QORTopAutoFilletOnPliesImpl::RangeOf(const QORFOPRibbon& iRibbon) const {
  const bool isSlope = iRibbon.SharesEdges(_propagatedSlopeEdges);
  if (iRibbon.GetConvexity() == 1) return isSlope ? _slopeConvex : _convex;
  return isSlope ? _slopeConcave : _concave;
}

// ------------------------------------------------------------------ vertices for patch

void QORTopAutoFilletOnPliesImpl::OfferPatches(const QORFOPNet& iNet) {
  static const int always = plies::ReadSwitch("AutoFilletOnPliesWithVertexPatch");
  QORListPtrQORVertex vertices(_patchVertices);
  if (!vertices.Size() && (_previewOnly || always)) FindSpecialVertices(iNet, vertices);
  for (QORVertex* vertex : vertices) _openPatches.push_back({vertex, vertex});
}

// The fillets stop a little before they would overlap. A vertex with an edge too short for that gets no patch.
void QORTopAutoFilletOnPliesImpl::AddPatches(const QORFOPChoice& iChoice, RibbonConverter& ioConverter,
                                             QORDynAdvancedFillet& ioFillet) {
  QORListPtrQORDynFilletBlendVertex blends;
  for (QORFOPVertex* vertex : iChoice.patches) {
    QORListPtrQORFOPRibbon ribbons;
    QORListPtrQORDynFilletRibbon converted;
    QORRawColldouble relative, lengths, shares;
    QORRawCollint senses;
    QORListPtrQOREdge edges;
    vertex->GetRibbons(&ribbons);
    for (QORFOPRibbon* ribbon : ribbons) {
      converted.Append(ioConverter.Find(ribbon));
      relative.Append(1.3);
    }
    QORVUXOutput::GetOut() << "Vertex: " << vertex->GetVertex()->GetPersistentTag() << "\n";
    bool fits =
        ioFillet.ConvertSetbacksFromRelativeToAbsolute(converted, relative, lengths, edges, shares, senses) == 0;
    if (!fits) QORVUXOutput::GetOut() << "Convertion not possible\n";
    for (int i = 1; fits && i <= edges.Size(); i++)
      if (std::min(shares[i], 1 - shares[i]) < 2 * Resolution()) {
        QORVUXOutput::GetOut() << "Convertion Filtered\n";
        fits = false;
      }
    if (!fits) continue;
    QORListPtrQORDynFilletBlendVertexSpec specs;
    for (int i = 1; i <= edges.Size(); i++)
      specs.Append(QORCreateDynFilletBlendVertexSpec(edges[i], shares[i], senses[i]));
    blends.Append(QORCreateDynFilletBlendVertex(0, specs));
    for (QORDynFilletBlendVertexSpec* spec : specs) delete spec;
  }
  ioFillet.SetBlendVertices(blends);
  for (QORDynFilletBlendVertex* blend : blends) delete blend;
}

// A vertex that is still there has no patch.
void QORTopAutoFilletOnPliesImpl::EndPatches(const QORFOPChoice& iChoice, QORBody* iResult) {
  for (const QORFOPVertex* vertex : iChoice.patches) {
    const auto patch = std::ranges::find(_openPatches, vertex->GetVertex(), &Patch::now);
    if (!iResult || iResult->Contains(patch->now)) _failedPatchVertices.AppendUnique(patch->given);
    _openPatches.erase(patch);
  }
  // Without patches their ribbons have another chance.
  if (iChoice.patches.Size() && !iResult) _failures.clear();
}

// ------------------------------------------------------------------ the attempt

QORBody* QORTopAutoFilletOnPliesImpl::RunFillet(const QORFOPChoice& iChoice, QORBody* iBody,
                                                QORVUXJournalList* ioJournal) {
  RibbonConverter converter;
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(GetFactory(), QORTopData(Configuration(), ioJournal), iBody));
  fillet->SetMultiRibbonSafeMode(true);
  if (_previewOnly) fillet->SetPreviewMode();
  fillet->RequireExtensible()->SetParentProgressBar(GetProgressBar(), 0, 0);
  for (const QORFOPRibbon* ribbon : iChoice.ribbons) {
    const QORFOPRange& range = RangeOf(*ribbon);
    fillet->Append(converter.Convert(*ribbon, range.Middle(), iChoice.adapts ? range.smallest : range.Middle()));
  }
  if (iChoice.patches.Size()) AddPatches(iChoice, converter, *fillet);

  _lastError.clear();
  QORBody* result = nullptr;
  QORError* error = VUXTkCompatCtx::Run([&] {
    fillet->Run();
    result = fillet->GetResult();
    if (!_previewOnly) CheckResult(iBody, result);
  });
  if (!error) {
    if (const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning()); warning) ReadReasons(*warning);
    return result;
  }
  if (result) GetFactory()->Remove(result, 1);
  if (const auto* located = dynamic_cast<QORTopOpInError*>(error)) ReadReasons(*located);
  const std::string reason = error->GetShortMessage();
  if (QORFOPRibbon::IsDebugOn()) _lastError = reason;
  if (!QORTopRibObject::FilteredFlush(error)) QORError::Throw(error);
  for (const QORFOPRibbon* ribbon : iChoice.ribbons) SetAside(ribbon->GetEdges(), reason.c_str());
  return nullptr;
}

bool QORTopAutoFilletOnPliesImpl::FilletRibbons(const QORFOPChoice& iChoice, Work& ioWork) {
  QORVUXJournalList journal(Configuration());
  QORBody* const result = RunFillet(iChoice, ioWork.body, &journal);
  EndPatches(iChoice, result);
  if (!result) return false;
  ioWork.Accept(result);
  TransferCellsToNewBody(result, journal);
  journal.Duplicate(&ioWork.journal);
  return true;
}

// Faces may vanish under a fillet, solids may not.
void QORTopAutoFilletOnPliesImpl::CheckResult(QORBody* iOld, QORBody* iNew) const {
  int vertices, edges, faces, old, now;
  iOld->GetNbCells(vertices, edges, faces, old);
  QORVUXCheck(iNew)->GetNbCells(vertices, edges, faces, now);
  if (now >= old) return;
  *_trace << "AutoFilletOnPlies Severe Fillet Selection Error. Body rejected.\n";
  QORError::Throw(new QORTopOpIntError("TopOpIntEmptyResult", plies::catalogue));
}

void QORTopAutoFilletOnPliesImpl::ReadReasons(const QORTopOpInError& iError) {
  QORListPtrQORVUXDiagnosis diagnoses;
  iError.GetDiagnosisList(diagnoses);
  for (QORVUXDiagnosis* diagnosis : diagnoses) {
    QORListPtrQORBody places, context;
    diagnosis->GetLocation(places, context);
    for (QORBody* place : places) {
      QORListPtrQORCell cells;
      QORListPtrQOREdge edges;
      place->GetCells(1, cells);
      QORGMLumoShapeUtilities::GetEdges(cells, edges);
      SetAside(edges, diagnosis->GetKey());
    }
    for (QORBody* place : places) GetFactory()->Remove(place, 1);  // nobody else will see them
    diagnosis->Release();
  }
}

// ------------------------------------------------------------------ preview

void QORTopAutoFilletOnPliesImpl::RunPreview(Work& ioWork) {
  SharpEdges edges;
  AnalyseSharpEdges(ioWork.body, edges);
  QORFOPNet net;
  BuildRibbons(ioWork.body, edges.all, net);
  OfferPatches(net);
  QORListPtrQORBody previews;
  while (!_openPatches.empty()) {
    QORFOPChoice choice;
    SelectRibbonsToFillet(net, Together, choice);
    if (!choice.patches.Size()) break;
    ShowProgress(net.ribbons.Size());
    QORBody* const preview = RunFillet(choice, ioWork.body, nullptr);
    if (preview) ioWork.bodies.push_back(preview);
    previews.Append(preview);
    EndPatches(choice, preview);
  }
  previews.RemoveNulls();
  if (previews.Size() > 1)
    SetResult(QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(Configuration(), previews));
  if (previews.Size() != 1) return;
  ioWork.bodies.clear();
  SetResult(previews[1]);
}
