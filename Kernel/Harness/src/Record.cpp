#include "Harness/Record.h"

#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Harness/Loaders.h"

namespace {

QORStreamSection Section(const char* iType, const QORMathStreamBuffer& iStream) {
  const std::string bytes(iStream.GetBytes(), iStream.GetSize());
  uint32_t highest = 0;
  for (const QORStreamSection& inner : QORStreamFile::FromBytes(bytes).sections)
    highest = std::max(highest, inner.highestTag);
  return {iType, highest, bytes};
}

}  // namespace

// ------------------------------------------------------------------ one case

/// Appends runs to a file. The input is on the disk before the run starts, so that a crash leaves it.
class QORCaseWriter {
 public:
  explicit QORCaseWriter(std::string iFile) : _path(std::move(iFile)) {}
  const std::string& GetPath() const { return _path; }

  /// False when this operator cannot be recorded.
  bool WriteInput(QORVUXOperator& iOperator) {
    short level = 0, version = 0;
    QORExtVUXReplay* replay = iOperator.IsRecordable(level, version);
    if (!replay) return false;
    replay->Release();
    const QORString* id = iOperator.GetOperatorId();
    if (!id || !QORIsOperatorId(id->CastToCharPtr())) return false;
    QORVUXStream input(1);
    iOperator.WriteInput(input);
    QORMathStream head;
    head.WriteString(*id, "Operator");
    head.WriteShort(level, "Level");
    head.WriteShort(version, "Version");
    head.WriteLong(_runs, "Run");
    head.WriteBoolean(iOperator.GetNumberOfReplay() > 0, "HasRun");
    Append({"HEAD", 0, head.GetFields()});
    Append(Section("INPT", input.GetBuffer()));
    _runs++;
    return true;
  }

  void WriteOutput(QORVUXOperator& iOperator, int iStatus, const QORError* iError) {
    QORVUXStream output(1);
    output.WriteLong(iStatus, "Status");
    output.WriteBoolean(iError != nullptr, "Failed");
    if (iError) {
      output.WriteString(iError->GetKey(), "Key");
      output.WriteString(iError->GetCatalogue(), "Catalogue");
      output.WriteString(iError->GetMessageText(), "Text");
    } else {
      iOperator.WriteTopOutput(output);
      iOperator.WriteOutput(output);
    }
    Append(Section("OUTP", output.GetBuffer()));
  }

 private:
  void Append(const QORStreamSection& iSection) {
    std::ofstream file(_path, std::ios::binary | (_started ? std::ios::app : std::ios::trunc));
    if (!_started) file << QORStreamFile::ToBytes(uint64_t(0));
    _started = true;
    file << QORStreamFile::ToBytes(iSection);
    file.close();
    if (!file)
      QORError::Throw(new QORVUXInputError(("The case cannot be written: " + _path).c_str(), "QORMathematics"));
  }

  std::string _path;
  bool _started = false;
  int _runs = 0;
};

int QORVUXReplayRecord::Run(QORVUXOperator& ioOperator, const char* iFile) {
  QORCaseWriter writer(iFile);
  if (!writer.WriteInput(ioOperator))
    QORError::Throw(new QORVUXInputError("This operator cannot be recorded", "QORMathematics"));
  int status = int(E_FAIL);
  QORError* error = VUXTkCompatCtx::Run([&] { status = ioOperator.Run(); });
  writer.WriteOutput(ioOperator, status, error);
  if (error) QORError::Throw(error);
  return status;
}

// ------------------------------------------------------------------ all runs of the process

namespace {

class Observer : public QORVUXRunObserver {
 public:
  std::mutex mutex;
  std::string folder, keepName;
  std::atomic<bool> on{false};

  // What goes wrong while recording is traced and never disturbs the run.
  void* Before(QORVUXOperator& iOperator) override {
    force = 0;
    if (!on) return nullptr;
    std::ostringstream path;
    {
      const std::lock_guard lock(mutex);
      path << folder << "/run" << ++_count << ".case";
    }
    auto writer = std::make_unique<QORCaseWriter>(path.str());
    bool written = false;
    Trace(VUXTkCompatCtx::Run([&] { written = writer->WriteInput(iOperator); }));
    return written ? writer.release() : nullptr;
  }

  void After(QORVUXOperator& iOperator, void* iRun, int iStatus, const QORError* iError) override {
    const std::unique_ptr<QORCaseWriter> writer(static_cast<QORCaseWriter*>(iRun));
    if (!writer) return;
    std::string wanted;
    {
      const std::lock_guard lock(mutex);
      wanted = keepName;
    }
    const std::string id = iOperator.GetOperatorId()->CastToCharPtr();
    if (std::exchange(force, 0) || (!wanted.empty() && id.find(wanted) != std::string::npos))
      Trace(VUXTkCompatCtx::Run([&] { writer->WriteOutput(iOperator, iStatus, iError); }));
    else
      std::remove(writer->GetPath().c_str());
  }

  static thread_local int force;

 private:
  static void Trace(QORError* iError) {
    if (!iError) return;
    QORVUXOutput::GetErr() << "Recording: " << iError->GetMessageText() << "\n";
    iError->Flush();
  }
  int _count = 0;
};

thread_local int Observer::force = 0;

Observer& OnlyObserver() {
  static auto* const only = new Observer;  // runs may end later than the statics of this library
  return *only;
}

}  // namespace

void QORVUXReplayRecord::Init() {
  static std::once_flag once;
  std::call_once(once, [] {
    const char* const keepName = QORVUXDebugAvailable() ? QORGetEnv("QORVUXReplay") : nullptr;
    if (!keepName || IsRecording()) return;
    // A folder of our own in one that all may write to: nobody else reads the model or leads the files elsewhere.
    const char* const place = GetKYVTmpAddressForDebug();
    std::string folder = std::string(place ? place : "/tmp") + "/halvo-XXXXXX";
    if (!mkdtemp(folder.data())) {
      QORVUXOutput::GetErr() << "Recording: no folder can be made in " << (place ? place : "/tmp") << "\n";
      return;
    }
    QORVUXOutput::GetErr() << "Recording in " << folder << "\n";
    Start(folder.c_str(), keepName);
  });
}

bool QORVUXReplayRecord::IsRecording() { return OnlyObserver().on; }

void QORVUXReplayRecord::Start(const char* iFolder, const char* iKeepName) {
  {
    const std::lock_guard lock(OnlyObserver().mutex);
    OnlyObserver().folder = iFolder;
    OnlyObserver().keepName = iKeepName ? iKeepName : "";
  }
  OnlyObserver().on = true;
  QORVUXRunObserver::Register(&OnlyObserver());
}

void QORVUXReplayRecord::Stop() { OnlyObserver().on = false; }

const char* QORVUXReplayRecord::GetKeepName() {
  const std::lock_guard lock(OnlyObserver().mutex);
  return OnlyObserver().keepName.c_str();
}

void QORVUXReplayRecord::ForceKeepWritingRecord(int iKeep) { Observer::force = iKeep; }
