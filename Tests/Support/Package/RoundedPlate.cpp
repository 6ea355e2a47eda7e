// Writes part.stp for the test of the package: a plate 100 x 10 x 80, its four upright edges round.
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Tool.hxx>
#include <STEPControl_Writer.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
int main() {
  const TopoDS_Shape box = BRepPrimAPI_MakeBox(100, 10, 80).Shape();
  BRepFilletAPI_MakeFillet round(box);
  for (TopExp_Explorer each(box, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    const double rise = BRep_Tool::Pnt(TopExp::LastVertex(edge)).Z() - BRep_Tool::Pnt(TopExp::FirstVertex(edge)).Z();
    if (std::abs(rise) > 1) round.Add(2, edge);
  }
  STEPControl_Writer writer;
  writer.Transfer(round.Shape(), STEPControl_AsIs);
  return writer.Write("part.stp") != IFSelect_RetDone;
}
