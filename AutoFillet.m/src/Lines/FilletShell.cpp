#include "Lines/FilletShell.h"

#include <algorithm>

#include "AutoBase/SupportConnexion.h"
#include "AutoBase/Utilities.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoConstantFilletTool.h"
#include "QORAutoFilletMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoFilletPolyLineSupport, QORAutoBasePolyLineSupport);
QORVUXImplementMetaClass(QORAutoFilletShell, QORAutoBaseAtomicOperation);
QORVUXImplementMetaClass(QORAutoFilletShellCreationData, QOROracleObject);

void QORAutoFilletShell::SetTool(QORAutoConstantFilletTool* iTool) {
  _tool = iTool;
  SetFrontiersExtractorFactory(iTool);
}

void QORAutoFilletShell::AddSupport(QORPersistentShell* iSkin) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORPersistentSkin* const whole = GetSkinRepresentation();
  QORListPtrQORPersistentFace names;
  QORListPtrQORFace faces;
  QORVUXCheck(iSkin)->GetPersistentFaces(names);
  auto* const support = new QORAutoFilletPolyLineSupport(GetOracle(), whole, whole->GetShell(context));
  AppendPolyLineSupport(support);
  support->SetFaces(names);
  QORPersistentFace::GetListPOfPersistentFacesRepresentation(context, names, whole, faces);
  for (QORFace* face : faces) GetAttributeManager().PutAttributeOnCell(new QORFaceAutoBaseAttr(support), face);
}

bool QORAutoFilletShell::IsValid() {
  QORListPtrQOREdge within;
  for (int i = 1; i <= GetNumberOfPolyLineSupports(); i++) within.Append(GetPolyLineSupportAt(i)->GetSharpEdges());
  if (within.Size()) {
    QORVUXDiagnosis* const warning =
        QORCreateDiagnosis(QORFilletEdgesWithinSkin, GetOracle()->GetThreadContext()->GetFactory(), within);
    GetOracle()->SendWarning(warning);
    warning->Release();
  }
  return true;
}

std::vector<QORAutoFilletShell::Contact> QORAutoFilletShell::GetContacts() {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORListPtrQOREdge edges;
  QORListPtrQORFace first, second;
  QORRawCollint convexities;
  const int count =
      QORAutoBaseUtilities(GetOracle(), context)
          .CountSharpEdges(GetSkinRepresentation()->GetBody(context), &edges, &first, &second, &convexities);
  std::vector<Contact> contacts;
  for (int i = 1; i <= count; i++)
    contacts.push_back({edges[i],
                        {QORAutoBasePolyLineSupport::GetSupportOfCell(first[i]),
                         QORAutoBasePolyLineSupport::GetSupportOfCell(second[i])},
                        convexities[i] >= 0 ? 1 : -1});  // undecided ones are rounded as convex
  // Skin by skin: those who look for steps take what comes first.
  std::unordered_map<const QOREdge*, size_t> order;
  for (int i = 1; i <= GetNumberOfPolyLineSupports(); i++)
    for (const auto* borders :
         {&GetPolyLineSupportAt(i)->GetBorderEdgesList(), &GetPolyLineSupportAt(i)->GetSharpEdges()})
      for (const QOREdge* edge : *borders) order.emplace(edge, order.size());
  std::erase_if(contacts, [&](const Contact& one) { return !order.count(one.edge); });  // no skin ends there
  std::ranges::sort(contacts, {}, [&](const Contact& one) { return order.at(one.edge); });
  return contacts;
}

double QORAutoFilletShell::GetPolyLineBound(QORAutoBasePolyLine*) {
  return std::max(QORVUXCheck(_tool)->GetConvexRadius(), _tool->GetConcaveRadius()) / 2;
}

QORAutoFilletShellCreationData::~QORAutoFilletShellCreationData() {
  if (_skin) _skin->GetPersistentCellFactory()->RemoveBody(_skin);
}

QORAutoFilletShell* QORAutoFilletShellCreationData::CreateShell(QORAutoConstantFilletTool* iTool,
                                                                QORPersistentBody* iWorkBody) {
  auto shell = std::make_unique<QORAutoFilletShell>(GetOracle());
  QORPersistentSkin* const skin = QORVUXCheck(std::exchange(_skin, nullptr));
  shell->SetSkin(skin);
  shell->SetWorkBody(iWorkBody);
  shell->SetTool(iTool);
  QORListPtrQORPersistentShell smooth;
  skin->CreateSmoothSkins(GetOracle()->GetThreadContext(), smooth);
  for (QORPersistentShell* one : smooth) shell->AddSupport(one);
  // Edges at which more than two faces meet are errors for others: here they only stay sharp.
  shell->SetPolyLineSupportConnexion(iTool->CreateSupportConnexion(shell.get(), iWorkBody));
  return shell.release();
}
