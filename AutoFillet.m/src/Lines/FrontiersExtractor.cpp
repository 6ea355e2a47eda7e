#include "Lines/FrontiersExtractor.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Support.h"
#include "Lines/FilletShell.h"
#include "Lines/PolyPointData.h"
#include "Lines/SkinLines.h"
#include "QORAutoConstantFilletTool.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoFilletFrontiersExtractor, QORAutoBaseFrontiersExtractor);

QORAutoFilletFrontiersExtractor::QORAutoFilletFrontiersExtractor(QORAutoBaseAtomicOperation* iShell,
                                                                 const QORAutoConstantFilletTool& iTool)
    : QORAutoBaseFrontiersExtractor(QORVUXCheck(iShell)->GetOracle()), _shell(iShell), _tool(iTool) {}

void QORAutoFilletFrontiersExtractor::ExtractFrontiers(QORAutoBaseProgressBar*,
                                                       QORListPtrQORAutoBaseFrontier& ioFrontiers) {
  GetOracle()->CheckForInterruption();
  QORShell* const shell = _shell->GetShell(GetOracle()->GetThreadContext());
  SkinLines skins(*_shell, _tool);
  if (QORAutoFilletShell* const ofFillet = _shell->GetAsAutoFilletShell()) ofFillet->SetWallShares(skins.GetShares());
  std::vector<SkinLine> lines = skins.Draw(_tool.UsesBlends());
  std::ranges::stable_sort(lines, {}, [](const SkinLine& line) { return line.support->GetNumber(); });
  for (const SkinLine& line : lines) {
    QORListPtrQORAutoBaseFrontierNode nodes;
    for (const FilletContact& contact : line.contacts) {
      short inShell = 1;
      shell->GetOrientation(contact.at.face, inShell);
      nodes.Append(new QORAutoFilletFrontierNode(contact, inShell));
    }
    ioFrontiers.Append(new QORAutoBaseFrontier(line.isClosed, line.support, nodes));
  }
}
