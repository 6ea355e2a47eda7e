#pragma once
#include <functional>

#include "AutoBase/Operation.h"
#include "QORAutoConstantFilletTool.h"
#include "QORFilletAssistantGroups.h"

/// A run of the engine that rounds a part, or only finds out where its fillets will lie.
class QORAutoFilletBody : public QORAutoBaseOperation {
  QORVUXDeclareMetaClass(QORAutoFilletBody);

 public:
  QORAutoFilletBody(QORTopOracle* iOracle, QORAutoConstantFilletTool* iTool)
      : QORAutoBaseOperation(iOracle), _tool(iTool) {
    SetTool(iTool);
  }
  bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport* iSupport) override;
  /// Attaches an error when nothing can be rounded.
  void CheckPolyLinesCreated(bool iAnySucceeded, int iMostPolyLines) override;

  /// Traces how many edges are round. Unless muted above level 1, it warns of those left that lie within a skin: there
  /// a fillet finds no end.
  void ComputeScore(const std::vector<QOREdge*>& iSharp, size_t iAll, int iMute);
  /// A face of each skin that is gone, though it lay all on top of the part or all in its depth: a sliver or a crack,
  /// swallowed by fillets that are larger than it. Skins of faces that were to go are not told.
  void GetPotentiallyMissingSliversAndCracks(const std::function<bool(QORFace*)>& iIsGone, QORListPtrQORFace& oFaces);
  std::unique_ptr<QORVUXFilletAssistantGroupSet> CreateFilletAssistantGroupSet();

 private:
  QORAutoConstantFilletTool* _tool;
};
