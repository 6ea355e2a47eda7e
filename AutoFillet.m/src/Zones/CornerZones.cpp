/*
 * Chooses the constructor for each corner zone, for the init that prepares it and for the cutting
 * element of an odd ribbon. The objects here hold little more than flags and links, which the
 * constructors read back when they do the work. A zone's flags, and an init's link to its zone,
 * must be set before CreateConstructor runs, for the choice is made at that moment.
 */
#include "Zones/CornerZones.h"

#include <cmath>

#include "Maths/Tolerance.h"
#include "Operators/FilletResolution.h"
#include "Zones/CornerConstructors.h"

QORVUXImplementMetaClass(QORAutoFilletHardZone, QORAutoBaseHardZone);
QORVUXImplementMetaClass(QORAutoFilletTritangentZone, QORAutoFilletHardZone);
QORVUXImplementMetaClass(QORAutoFilletMultiConvexityCornerZone, QORAutoFilletHardZone);
QORVUXImplementMetaClass(QORAutoFilletTurningBackZone, QORAutoFilletHardZone);
QORVUXImplementMetaClass(QORAutoFilletHardZoneInit, QORAutoBaseHardZoneInit);
QORVUXImplementMetaClass(QORAutoFilletTritangentZoneInit, QORAutoFilletHardZoneInit);
QORVUXImplementMetaClass(QORAutoFilletMultiConvexityCornerCuttingElement, QORAutoBaseCuttingElement);

// ------------------------------------------------------------------ how they are prepared

QORAutoFilletHardZone::QORAutoFilletHardZone(QORTopOracle* iOracle) : QORAutoBaseHardZone(iOracle) {
  SetSewWithoutShell(true);
}
// Pointed wins when both flags are set. A filled corner has no branch of its own: without either
// flag it gets the general constructor.
void QORAutoFilletHardZone::CreateConstructor() {
  if (_pointed)
    SetConstructor(new QORAutoFilletPointedHardZoneConstructor(this));
  else if (_besideSharpEdges)
    SetConstructor(new QORAutoBaseDegeneratedHardZoneConstructor(this));
  else
    SetConstructor(new QORAutoFilletCornerConstructor(this));
}
void QORAutoFilletTritangentZone::CreateSphericalZoneConstructor() {
  SetConstructor(new QORAutoFilletSphericalZoneConstructor(this));
}
// Two links to one init: the typed one kept here and the base class's own. They must change
// together.
void QORAutoFilletTritangentZone::SetTritangentZoneInit(QORAutoFilletTritangentZoneInit* iInit) {
  _init = iInit;
  SetHardZoneInit(iInit);
}
void QORAutoFilletMultiConvexityCornerZone::CreateCornerConstructor() {
  SetConstructor(new QORAutoFilletMultiConvexityCornerZoneConstructor(this));
}
void QORAutoFilletTurningBackZone::CreateConstructor() {
  SetConstructor(new QORAutoFilletTurningBackZoneConstructor(this));
}
void QORAutoFilletMultiConvexityCornerCuttingElement::CreateConstructor() {
  SetConstructor(new QORAutoFilletMultiCvCuttingElementConstructor(this));
}

// ------------------------------------------------------------------ their points

void QORAutoFilletHardZoneInit::CreateConstructor() {
  if (GetHardZone()->GetAsMultiConvexityCornerZone())
    SetConstructor(new QORAutoFilletIntersectionInitConstructor(this));
  else
    SetConstructor(new QORAutoFilletGeneralized3XInitConstructor(this));
}

QORAutoFilletTritangentZoneInit::QORAutoFilletTritangentZoneInit(QORTopOracle* iOracle,
                                                                 QORAutoFilletTritangentZone* iZone)
    : QORAutoFilletHardZoneInit(iOracle, iZone) {
  if (iZone) iZone->SetTritangentZoneInit(this);
}
void QORAutoFilletTritangentZoneInit::CreateReconvergerConstructor() {
  SetConstructor(new QORAutoFillet3XReconvergerConstructor(this));
}
// Holds the first ribbon of each pair against that of the front pair, not against its predecessor,
// so small differences cannot add up. With radii 5, 5 and 8, and a resolution below 3, the third
// pair gives E_FAIL though oRadius is already 5, so the result must be looked at first. Without
// pairs it gives S_OK and leaves both outputs untouched.
long QORAutoFilletTritangentZoneInit::GetRadiusAndOrientation(double& oRadius, int& oOrientation) const {
  for (const Pair& pair : GetInitPairs()) {
    double radius = 0;
    int orientation = 0;
    QORVUXCheck(pair.first->GetAsBitangentLinearZoneInit())->GetRadiusAndOrientation(radius, orientation);
    if (&pair == &GetInitPairs().front())
      oRadius = radius, oOrientation = orientation;
    else if (std::abs(radius - oRadius) > QORFilletResolution() || orientation != oOrientation)
      return E_FAIL;
  }
  return S_OK;
}
