#pragma once
#include "AutoBase/Frontiers.h"

class QORAutoConstantFilletTool;

/// The lines on the skins of a shell in which its fillets will end, from sections of the ball along each edge.
class QORAutoFilletFrontiersExtractor : public QORAutoBaseFrontiersExtractor {
  QORVUXDeclareMetaClass(QORAutoFilletFrontiersExtractor);

 public:
  QORAutoFilletFrontiersExtractor(QORAutoBaseAtomicOperation* iShell, const QORAutoConstantFilletTool& iTool);
  /// In the order of the supports.
  void ExtractFrontiers(QORAutoBaseProgressBar* iBar, QORListPtrQORAutoBaseFrontier& ioFrontiers) override;

 private:
  QORAutoBaseAtomicOperation* _shell;
  const QORAutoConstantFilletTool& _tool;
};
