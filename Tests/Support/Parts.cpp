#include "Support/Parts.h"

#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_Printer.hxx>
#include <STEPControl_Reader.hxx>
#include <TopExp_Explorer.hxx>
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <mutex>

#include "Support/Measures.h"
#include "Topology/Body.h"
#include "Topology/OcctBridge.h"

namespace Parts {

std::vector<std::string> List() {
  const char* folder = std::getenv("HALVO_PARTS");
  std::vector<std::string> parts;
  std::error_code absent;
  for (auto& file : std::filesystem::directory_iterator(folder ? folder : "/work/shared/parts", absent))
    if (file.path().extension() == ".stp" || file.path().extension() == ".step") parts.push_back(file.path());
  std::sort(parts.begin(), parts.end());
  return parts;
}

TopoDS_Shape ReadShape(const std::string& iPath) {
  static std::mutex one;  // the reader keeps its settings in statics
  std::lock_guard lock(one);
  Message::DefaultMessenger()->RemovePrinters(Message_Printer::get_type_descriptor());
  STEPControl_Reader reader;
  if (reader.ReadFile(iPath.c_str()) != IFSelect_RetDone || !reader.TransferRoots()) return {};
  TopExp_Explorer solid(reader.OneShape(), TopAbs_SOLID);
  return solid.More() ? solid.Current() : TopoDS_Shape();
}

QORBody* Read(QORGeoFactory* iFactory, const std::string& iPath) {
  return FreezeQORBody(QOROcctBridge::CreateBody(iFactory, ReadShape(iPath)));
}

double Volume(const std::string& iPath) { return Measures::Volume(ReadShape(iPath)); }

}  // namespace Parts
