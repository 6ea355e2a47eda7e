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

/// Edges made so that have stayed sharp: they must not get into a result, so their faces are to be kept the next time.
bool FindSharpened(const Work& iWork, KeptNarrow& ioKept);

}  // namespace fillets
