#pragma once
// Recorded runs of operators, called cases. A case holds the whole model, the operator's own data and what came out.
#include <string>

#include "Base/Operator.h"

class QORExport QORVUXReplayRecord {
 public:
  /// Runs the operator and writes the case, whatever else is recorded. Gives what Run gives; errors come through.
  static int Run(QORVUXOperator& ioOperator, const char* iFile);

  // Recording of all runs of the process, inner ones too. A case is deleted after its run unless the keep name is part
  // of the operator's identifier, or the run asked for it. In debug mode the variable "QORVUXReplay" starts it; its
  // value is the keep name. The cases lie in a new folder for temporary files, which only the user can read.
  static void Init();
  static bool IsRecording();
  static void Start(const char* iFolder, const char* iKeepName);
  static void Stop();
  static const char* GetKeepName();  // empty when there is none
  static void ForceKeepWritingRecord(int iKeep);
};

/// What came of a replayed run.
struct QORReplayedRun {
  std::string id, message;
  int faces = 0;
  double size = 0;  // volume of solids, area of shells, length of wires
  const char* unit = "";
  double seconds = 0;  // of the run alone
};

class QORExport QORVUXReplayHarness {
 public:
  /// Rebuilds the operator, runs it and compares: 0 the same, 1 different, 2 refused. The output says why.
  static int Play(const char* iFile, QORVUXOutput& ioOut, QORReplayedRun* oLast = 0);
};
