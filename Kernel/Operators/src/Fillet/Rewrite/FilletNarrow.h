#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Chamfers and facets so narrow that a ball has passed them as soon as it lies against the faces on both sides. They
/// give way: their neighbours are made longer until they meet in a sharp edge, which is to be rounded in the place of
/// both edges of the narrow face. So do faces along several edges: rings, such as the end of a pipe whose walls part
/// towards the ball or a ledge between a hole and its funnel, and bands, such as what a round cut leaves of the end of
/// a bent sheet. Tops of teeth that would get shorter by more than the radius stay. A face between a ridge and a notch
/// gives way where one of them turns so little that the ball of the other one covers it. False = there are none.
bool SharpenNarrow(Work& ioWork, const KeptNarrow& iKept);

/// Gives what is open to a road that lays it, once narrow faces have given way; the road is told whether any has. That
/// again and again, until no edge stays sharp that has taken the place of such a face: where one does, the face is
/// kept.
void RoundWithoutNarrow(Work& ioWork, const std::function<void(Work& ioNow, bool iIsSharpened)>& iRoad);

}  // namespace fillets
