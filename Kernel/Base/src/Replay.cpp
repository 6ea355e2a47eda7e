/*
 * Turns the name of a recorded operator back into an operator. Loaders register themselves in a
 * map by name when QORReplayLoader objects are constructed; MakeOperator looks there first and
 * then for an exported function, at last in the library that GetSharedlibOfOperator names. The
 * loader found reads the operator from the stream. The replay also owns the tools given to it and
 * deletes them at its end.
 */
#include "Base/Replay.h"

#include <cctype>
#include <cstring>
#include <map>
#include <memory>
#include <string>

#include "Base/Error.h"
#include "Base/Operator.h"
#include "Base/Stream.h"

QORMetaClass* QORExtVUXReplay::MetaObject() {
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, "QORExtVUXReplay", 1, QORBaseUnknown::MetaObject(), "QORNull", "HalvoBase",
                                   sizeof(QORExtVUXReplay));
}

QORExtVUXReplay::~QORExtVUXReplay() {
  // The latest tool goes first, so one may still use those added before it.
  for (auto tool = _tools.rbegin(); tool != _tools.rend(); ++tool) delete *tool;
}

long QORExtVUXReplay::GetSharedlibOfOperator(const char*, char*& oLibrary) {
  // This default knows no library; an override has to allocate the name with new[], since
  // MakeOperator frees it with delete[].
  oLibrary = nullptr;
  return E_FAIL;
}

long QORExtVUXReplay::GetAvailableOperators(QORListValQORString& ioOperators) {
  QORReplayLoader::GetOperators(ioOperators);
  return S_OK;
}

void QORExtVUXReplay::AddToolsToDelete(QORVUXVirtual* iTool) {
  if (iTool) _tools.push_back(iTool);
}

static std::map<std::string, QORReplayLoader::Function>& Loaders() {  // filled while libraries are loaded
  // Made on first use, so loaders can register from static objects whatever the order in which
  // these are constructed.
  static std::map<std::string, QORReplayLoader::Function> loaders;
  return loaders;
}

// A second loader under the same name replaces the first.
QORReplayLoader::QORReplayLoader(const char* iOperator, Function iFunction) { Loaders()[iOperator] = iFunction; }

QORReplayLoader::Function QORReplayLoader::Find(const char* iOperator) {
  const auto found = Loaders().find(iOperator);
  return found == Loaders().end() ? nullptr : found->second;
}

void QORReplayLoader::GetOperators(QORListValQORString& ioOperators) {
  for (const auto& [id, function] : Loaders()) ioOperators.Append(id.c_str());
}

bool QORIsOperatorId(const char* iOperator) {
  const size_t length = iOperator ? std::strlen(iOperator) : 0;
  // Null, empty and names of more than 128 characters are refused.
  if (!length || length > 128) return false;
  for (const char* at = iOperator; *at; at++)
    if (!std::isalnum(static_cast<unsigned char>(*at)) && *at != '_') return false;
  return true;
}

// The identifier comes from a file: it chooses among the functions that are exported as loaders, nothing else. The
// library is named by the factory, never by the file.
QORVUXOperator* QORExtVUXReplay::MakeOperator(QORVUXStream& ioStream, const char* iOperator, short iLevel,
                                              short iVersion) {
  if (!QORIsOperatorId(iOperator)) return nullptr;
  // The stream must know its replay before the loader runs, since the loader is given only the
  // stream and two numbers.
  ioStream.SetReplay(this);
  if (const QORReplayLoader::Function known = QORReplayLoader::Find(iOperator))
    return known(ioStream, iLevel, iVersion);
  // An operator Fillet is looked up as QORLoadFillet.
  const std::string function = std::string("QORLoad") + iOperator;
  void* found = QORGetFunctionAddress(nullptr, function.c_str());
  char* library = nullptr;
  if (!found && SUCCEEDED(GetSharedlibOfOperator(iOperator, library)) && library)
    found = QORGetFunctionAddress(library, function.c_str());
  delete[] library;
  if (!found) return nullptr;
  // The cast checks nothing: an exported loader must have exactly this signature.
  return reinterpret_cast<QORVUXOperator* (*)(QORVUXStream&, short, short)>(found)(ioStream, iLevel, iVersion);
}
