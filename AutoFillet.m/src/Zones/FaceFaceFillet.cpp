#include "Zones/FaceFaceFillet.h"

#include "Topology/Objects.h"

void QORAutoFilletFaceFaceFillet::AddLimitingBody(QORBody* iBody, int iSide) {
  _fillet.AppendLimitingShell(iBody, iBody->GetDomain(1)->CastToShell(), iSide);
}

QORBody* QORAutoFilletFaceFaceFillet::Run(const QORListPtrQORFace& iFirst, const QORListPtrQORFace& iSecond, int iSide,
                                          double iRadius) {
  QORDynFilletRadius radius(iRadius);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynFaceFaceFilletRibbon ribbon(nullptr, nullptr, iSide, iFirst, nullptr, nullptr, iSide, iSecond, radii);
  return Run(ribbon);
}

QORBody* QORAutoFilletFaceFaceFillet::Run(QORDynFilletRibbon& iRibbon) {
  _fillet.Append(&iRibbon);
  const auto error = QORTry([&] { _fillet.Run(); });
  QORBody* const strip = error ? nullptr : _fillet.GetResult();
  if (!strip) _reason = error ? error->GetMessageText().CastToCharPtr() : "no fillet lies here";
  return strip;
}
