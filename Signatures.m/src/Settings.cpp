/*
 * Gives each thread its own settings, so a change in one thread stays unseen in the others.
 */
#include "Signatures/Settings.h"

constinit thread_local double TiltSignatureWeight = 1.0;
constinit thread_local double LoopSignatureWeight = 1.0;
constinit thread_local bool LoopCountCheck = true;
