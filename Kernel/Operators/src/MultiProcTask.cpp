#include "Operators/MultiProcTask.h"

#include <dlfcn.h>

#include <cstring>
#include <memory>

#include "Base/Error.h"
#include "Base/Stream.h"
#include "Geometry/Factory.h"
#include "Workers/WorkerPool.h"

namespace {

std::string BytesOf(QORVUXStream& ioStream) {
  const QORMathStreamBuffer buffer = ioStream.GetBuffer();
  return {buffer.GetBytes(), size_t(buffer.GetSize())};
}

// Runs in the worker. Texts: the library, its entry, the input; the answer is the output.
QORWorkerMessage CarryOut(const QORWorkerMessage& iMessage) {
  void* const library = dlopen(iMessage.texts.at(0).c_str(), RTLD_NOW);
  using Create = QORIPGMMultiProcTaskAdapter*();
  auto* const create = library ? reinterpret_cast<Create*>(dlsym(library, iMessage.texts.at(1).c_str())) : nullptr;
  if (!create) throw std::runtime_error(dlerror());
  QORGeoFactory factory(iMessage.numbers.at(0));
  const std::unique_ptr<QORIPGMMultiProcTaskAdapter> task(create());
  const QORMathStreamBuffer buffer(iMessage.texts.at(2));
  QORVUXStream input(66, &buffer), output(11);
  input.SetFactory(&factory);
  const long status = task->ReadInput(input);
  if (status < 0 || task->Run(output) < 0) throw std::runtime_error("the task cannot be carried out");
  return {{}, {}, {BytesOf(output)}};
}

const QORWorkerTask carryOut("operator", CarryOut);

}  // namespace

long QORRunInWorker(QORIPGMMultiProcTaskAdapter& ioTask, QORGeoFactory* iFactory, double iMostSeconds) {
  QORVUXStream input(11);
  QORString library, entry;
  for (const long status : {ioTask.WriteInput(input), ioTask.GetLibraryName(library), ioTask.GetEntryName(entry)})
    if (status < 0) return status;
  const QORWorkerMessage message{
      {}, {iFactory->GetTolerance()->GetScale()}, {library.CastToCharPtr(), entry.CastToCharPtr(), BytesOf(input)}};
  const QORWorkerAnswer answer =
      QORWorkerPool::Get().Run(carryOut, {message}, QORWorkerLimits{.cpuSeconds = iMostSeconds})[0];
  if (answer.state != QORWorkerAnswer::Done)
    QORError::Throw(QORVUXMishapCreation(answer.state == QORWorkerAnswer::Failed ? answer.reason.c_str()
                                                                                 : "An operator ended its worker"));
  const QORMathStreamBuffer buffer(answer.message.texts.at(0));
  QORVUXStream output(66, &buffer);
  output.SetFactory(iFactory);
  return ioTask.ReadOutput(output);
}
