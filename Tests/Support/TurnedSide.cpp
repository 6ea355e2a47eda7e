/*
 * Puts five faces of a box straight into a bare shell and makes a body of it, so nothing here
 * evens out their orientations.
 */
#include "Support/TurnedSide.h"

#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Builder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Shell.hxx>

#include "Topology/OcctBridge.h"

namespace Shapes {

QORBody* OpenBoxWithTurnedSide(QORGeoFactory* iFactory) {
  TopoDS_Shell shell;
  BRep_Builder().MakeShell(shell);
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(10., 10., 10.).Shape();
  // With two faces already in the shell, the third is the one added reversed.
  for (TopExp_Explorer face(box, TopAbs_FACE); face.More() && shell.NbChildren() < 5;
       face.Next())  // the last is the top
    BRep_Builder().Add(shell, shell.NbChildren() == 2 ? face.Current().Reversed() : face.Current());
  return QOROcctBridge::CreateBody(iFactory, shell);
}

}  // namespace Shapes
