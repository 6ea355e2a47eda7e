#pragma once

/// How face signatures are compared.
struct SignatureWeights {
  double tilt = 1;                // of a face about the centre of its body: 0 for bodies of other proportions
  double loops = 1;               // of the loops of a face
  bool needsFittingLoops = true;  // are faces with other numbers of loops left out?
};
