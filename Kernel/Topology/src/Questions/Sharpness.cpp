#include <algorithm>
#include <cmath>

#include "Geometry/Factory.h"
#include "Geometry/OcctGeometry.h"
#include "Model/Access.h"
#include "Questions/EdgeMeeting.h"
#include "Topology/Smoothness.h"

namespace {

void Set(QORTopSharpness& ioSharpness, const QORMeeting& iMeeting, double iAngTol) {
  ioSharpness.kind = iMeeting.angle > iAngTol ? 1 : 2;
  ioSharpness.convexity = ioSharpness.kind == 1 ? iMeeting.convexity : 0;
}

}  // namespace

QORShell* QORTopoAccess::CommonShell(QORFace* iFace1, QORFace* iFace2) {
  std::lock_guard lock(iFace1->GetFactory()->GetMutex());  // other threads make bodies that share the faces
  QORDomain* found = nullptr;
  for (QORDomain* shell : iFace1->_holders)
    if (shell->Locate(iFace2) && (!found || (!HolderCell(found) && HolderCell(shell)))) found = shell;
  return found ? found->CastToShell() : nullptr;
}

QORBody* QORTopoAccess::AnyBody(QORFace* iFace) {
  std::lock_guard lock(iFace->GetFactory()->GetMutex());
  QORBody* first = nullptr;
  auto visit = [&](auto&& iVisit, QORDomain* iDomain) -> void {
    for (QORGeometry* holder : iDomain->_holders) {
      if (auto* volume = dynamic_cast<QORCell*>(holder))
        for (QORDomain* lump : volume->_holders) iVisit(iVisit, lump);
      auto* body = dynamic_cast<QORBody*>(holder);
      if (body && (!first || body->GetPersistentTag() < first->GetPersistentTag())) first = body;
    }
  };
  for (QORDomain* shell : iFace->_holders) visit(visit, shell);
  return first;
}

// The ends are left out: a face may shrink to nothing there. Splines get more places, for they may be smooth at all of
// a few and sharp between.
long QOREdge::GetSharpness(const QORTopData&, QORFace* iFace1, QORFace* iFace2, QORTopSharpness& ioSharpness,
                           QORShell* iShell, int, double iAngTol) {
  if (!iFace1 || !iFace2 || !GetSide(iFace1) || !GetSide(iFace2)) return E_FAIL;
  QOREdgeMeeting meeting(this, iFace1, iFace2, iShell);
  double first = meeting.First(), length = meeting.Last() - first;
  const int places = meeting.IsEven() ? 1 : 9;
  QORMeeting worst;
  for (int i = 0; i < places; i++) {
    QORMeeting here = meeting.At(first + length * (i + 0.5) / places);
    if (here.isKnown && (!worst.isKnown || here.angle > worst.angle)) worst = here;
  }
  if (!worst.isKnown) return E_FAIL;
  Set(ioSharpness, worst, iAngTol);
  return 0;
}

long QOREdge::GetSharpness(const QORCrvParam& iParam, const QORTopData&, QORFace* iFace1, QORFace* iFace2,
                           QORTopSharpness& ioSharpness, QORShell* iShell, int, double iAngTol) {
  if (!iFace1 || !iFace2 || !GetSide(iFace1) || !GetSide(iFace2)) return E_FAIL;
  QORMeeting here = QOREdgeMeeting(this, iFace1, iFace2, iShell).At(QOROcctGeometry::ToOcct(GetCurve(), iParam));
  if (!here.isKnown) return E_FAIL;
  Set(ioSharpness, here, iAngTol);
  return 0;
}

bool QORIsSmooth(QOREdge* iEdge, QORFace* iOne, QORFace* iOther, double iAngTol, QORShell* iShell) {
  QORTopSharpness sharpness;
  return iEdge->GetSharpness(QORTopData(), iOne, iOther, sharpness, iShell, 1, iAngTol) >= 0 && sharpness.kind == 2;
}

bool QORIsSharp(QOREdge* iEdge, QORFace* iOne, QORFace* iOther, double iAngTol, QORShell* iShell) {
  QORTopSharpness sharpness;
  return iEdge->GetSharpness(QORTopData(), iOne, iOther, sharpness, iShell, 1, iAngTol) >= 0 && sharpness.kind == 1;
}

double QOREdge::GetAngle(const QORCrvParam& iParam, const QORTopData&, QORFace* iFace1, QORFace* iFace2,
                         double iAngTol) {
  if (!iFace1 || !iFace2 || !GetSide(iFace1) || !GetSide(iFace2)) return 0;
  QORMeeting here = QOREdgeMeeting(this, iFace1, iFace2, nullptr).At(QOROcctGeometry::ToOcct(GetCurve(), iParam));
  if (!here.isKnown || here.angle <= iAngTol) return 0;
  return here.convexity < 0 ? -here.angle : here.angle;
}

// Faceted faces are one face to the kernel, whatever the number of their facets: each edge is a true border.
short QOREdge::GetMeshBorderCode() { return 1; }
