#pragma once
#include "AutoBase/Operation.h"
#include "QORAutoConstantFilletTool.h"

/// A run of the engine that rounds a part, or only finds out where its fillets will lie.
class QORAutoFilletBody : public QORAutoBaseOperation {
  QORVUXDeclareMetaClass(QORAutoFilletBody);

 public:
  QORAutoFilletBody(QORTopOracle* iOracle, QORAutoConstantFilletTool* iTool) : QORAutoBaseOperation(iOracle) {
    SetTool(iTool);
  }
  bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport* iSupport) override;
  /// Attaches an error when nothing can be rounded.
  void CheckPolyLinesCreated(bool iAnySucceeded, int iMostPolyLines) override;
};
