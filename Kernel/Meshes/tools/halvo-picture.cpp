// Turns a shape in a .brep or .stp file into a picture: halvo-picture in.brep out.png [x y z], the direction to the
// viewer.
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <STEPControl_Reader.hxx>
#include <cstdio>
#include <cstdlib>

#include "Base/Error.h"
#include "Meshes/ShapePicture.h"

static TopoDS_Shape Read(const std::string& iPath) {
  VUXTkCompatCtx::CatchSignals();  // damaged files may crash the reader
  TopoDS_Shape shape;
  if (iPath.ends_with(".stp") || iPath.ends_with(".step")) {
    STEPControl_Reader reader;
    if (reader.ReadFile(iPath.c_str()) != IFSelect_RetDone) return {};
    reader.TransferRoots();
    return reader.OneShape();
  }
  BRepTools::Read(shape, iPath.c_str(), BRep_Builder());
  return shape;
}

int main(int iCount, char** iArguments) {
  if (iCount != 3 && iCount != 6) {
    std::fprintf(stderr, "usage: halvo-picture in.brep|in.stp out.png [x y z: direction to the viewer, 1 -1 1]\n");
    return 2;
  }
  TopoDS_Shape shape = Read(iArguments[1]);
  if (shape.IsNull()) {
    std::fprintf(stderr, "%s: no shape in it\n", iArguments[1]);
    return 1;
  }
  gp_Vec view(1, -1, 1);
  if (iCount == 6) view = gp_Vec(std::atof(iArguments[3]), std::atof(iArguments[4]), std::atof(iArguments[5]));
  if (QORShapeWritePicture(shape, iArguments[2], view)) return 0;
  std::fprintf(stderr, "%s: no picture written\n", iArguments[2]);
  return 1;
}
