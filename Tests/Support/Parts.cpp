#include "Support/Parts.h"

#include <unistd.h>
#include <BRep_Builder.hxx>
#include <Message.hxx>
#include <Message_Messenger.hxx>
#include <Message_Printer.hxx>
#include <STEPControl_Reader.hxx>
#include <STEPControl_Writer.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Shell.hxx>
#include <TopoDS_Solid.hxx>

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
  for (auto& file : std::filesystem::directory_iterator(folder ? folder : HALVO_SOURCES "/../shared/parts", absent))
    if (file.path().extension() == ".stp" || file.path().extension() == ".step") parts.push_back(file.path());
  std::sort(parts.begin(), parts.end());
  return parts;
}

static std::mutex stepFiles;  // reader and writer keep their settings in statics

TopoDS_Shape ReadShape(const std::string& iPath) {
  std::lock_guard lock(stepFiles);
  Message::DefaultMessenger()->RemovePrinters(Message_Printer::get_type_descriptor());
  STEPControl_Reader reader;
  if (reader.ReadFile(iPath.c_str()) != IFSelect_RetDone || !reader.TransferRoots()) return {};
  TopExp_Explorer solid(reader.OneShape(), TopAbs_SOLID);
  return solid.More() ? solid.Current() : TopoDS_Shape();
}

QORBody* Read(QORGeoFactory* iFactory, const std::string& iPath) {
  return FreezeQORBody(QOROcctBridge::CreateBody(iFactory, ReadShape(iPath)));
}

QORBody* ReadAgain(QORGeoFactory* iFactory, QORBody* iBody) {
  BRep_Builder builder;
  TopoDS_Solid solid;
  builder.MakeSolid(solid);
  for (TopExp_Explorer shell(QOROcctBridge::ToOcct(iBody), TopAbs_SHELL); shell.More(); shell.Next()) {
    std::vector<TopoDS_Shape> faces;
    for (TopExp_Explorer face(shell.Current(), TopAbs_FACE); face.More(); face.Next()) faces.push_back(face.Current());
    TopoDS_Shell reversed;
    builder.MakeShell(reversed);
    for (size_t i = faces.size(); i > 0; i--) builder.Add(reversed, faces[i - 1]);
    reversed.Closed(true);
    builder.Add(solid, reversed);
  }
  const std::string path = std::filesystem::temp_directory_path() / ("halvo" + std::to_string(getpid()) + ".stp");
  {
    std::lock_guard lock(stepFiles);
    Message::DefaultMessenger()->RemovePrinters(Message_Printer::get_type_descriptor());
    STEPControl_Writer writer;
    writer.Transfer(solid, STEPControl_ManifoldSolidBrep);
    writer.Write(path.c_str());
  }
  QORBody* body = Read(iFactory, path);
  std::filesystem::remove(path);
  return body;
}

double Volume(const std::string& iPath) { return Measures::Volume(ReadShape(iPath)); }

}  // namespace Parts
