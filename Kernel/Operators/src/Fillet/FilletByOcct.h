#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletOcct.h"
#include "Fillet/FilletWork.h"

namespace fillets {

constexpr size_t kMostAtOnce = 60;   // edges in one call of OCCT: more seldom succeed, and take long
constexpr size_t kMostMeeting = 12;  // edges in chains that meet: larger groups fail as a whole

/// Plain shapes, the most frequent by far: OCCT does all edges in one call.
bool RoundAtOnce(Work& ioWork);

/// What our strips leave goes to OCCT, which knows some ends and corners that we do not: chain by chain, or all chains
/// together that meet, for where two edges of a corner are wished and the third is not, one after the other finds no
/// end. False = nothing more was rounded.
enum class Leftovers { ChainByChain, Together, UrgentTogether };
bool RoundLeftovers(Work& ioWork, Leftovers iWhich, KnownRequests& ioKnown, const std::function<void()>& iPoll);

/// Asks for all chains together that meet, and changes nothing: what groups will ask for one after the other is known
/// then, and they need not wait for a single worker each.
void AskAhead(const Work& iWork, KnownRequests& ioKnown, const std::function<void()>& iPoll);

}  // namespace fillets
