// Carries out tasks that may crash, for the libraries in another process. Started by them alone.
#include "WorkMeter.h"

int main() { return QORWorkerPool::Serve(workMeter); }
