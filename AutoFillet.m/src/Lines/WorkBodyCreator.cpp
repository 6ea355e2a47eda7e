/*
 * Queues one fillet shell creation for each shell that the work body hands out, each on a
 * persistent skin made for that shell.
 */
#include "Lines/WorkBodyCreator.h"

#include "Lines/FilletShell.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoKeepFaceWorkBodyCreator, QORAutoWorkBodyCreator);

void QORAutoKeepFaceWorkBodyCreator::Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORListPtrQORDomain shells;
  GetWorkBody()->GetBody(context)->GetDomains(shells, 2, 3);
  for (QORDomain* shell : shells) {
    QORPersistentSkin* const skin = QORVUXCheck(
        GetOracle()->GetPersistentCellFactory()->CreatePersistentSkinFromQORShell(context, shell->CastToShell()));
    skin->CreateCellsFromQORBody(context, true, false, false);
    // The operation gets the tool as SetTool left it, null by default, so SetTool has to come
    // before Run.
    ioOperations.Append(QORAutoFilletShellCreationData(GetOracle(), skin).CreateShell(_tool, GetWorkBody()));
  }
}
