// The graph in GEXF, the exchange format of viewers of graphs.
#include <map>
#include <string>

#include "AutoMidSurface/MacroJunction.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Graph/GraphUtil.h"
#include "Ground/Debug.h"

using Arc = QORAutoMidSurfaceArc;
using Graph = QORAutoMidSurfaceGraph;

namespace {

// Values are written between single quotes, so an apostrophe in a name would end the attribute
// early. All five signs special to XML are replaced, and a null text gives an empty string.
std::string Escaped(const QORUnicodeString& iText) {
  static const std::map<char, const char*> signs = {
      {'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'\'', "&apos;"}, {'"', "&quot;"}};
  std::string escaped;
  for (const char* sign = iText.CastToCharPtr(); sign && *sign; sign++) {
    const auto found = signs.find(*sign);
    found == signs.end() ? escaped += * sign : escaped += found->second;
  }
  return escaped;
}
std::string NameOf(const QORVUXVirtual* iObject) { return Escaped(QORAutoMidSurfaceDebug::GetObjectName(iObject)); }

// The number refers to an attribute declared in kHead: 0 is the type and 1 the AlgoElt, for nodes
// and edges alike.
std::string Value(int iWhich, const std::string& iValue) {
  return "\t\t\t\t\t<attvalue for='" + std::to_string(iWhich) + "' value='" + iValue + "'/>\n";
}
std::string Values(const std::string& iValues) { return "\t\t\t\t<attvalues>\n" + iValues + "\t\t\t\t</attvalues>\n"; }
std::string Color(const int (&iColor)[3], const char* iOpacity) {
  return "\t\t\t\t<viz:color r='" + std::to_string(iColor[0]) + "' g='" + std::to_string(iColor[1]) + "' b='" +
         std::to_string(iColor[2]) + "' a='" + iOpacity + "'></viz:color>\n";
}
std::string Shape(const char* iShape) {
  return std::string("\t\t\t\t<viz:shape value='") + iShape + "'></viz:shape>\n";
}
const char* const kSize = "\t\t\t\t<viz:size value='10.0'></viz:size>\n";

// The graph element stays open at the end of this text; GetText closes it after the nodes and
// edges.
const char* const kHead =
    "<?xml version='1.0' encoding='UTF-8'?>\n"
    "<gexf xmlns='http://gexf.net/1.3' version='1.3' xmlns:viz='http://gexf.net/1.3/viz' "
    "xmlns:xsi='http://www.w3.org/2001/XMLSchema-instance' "
    "xsi:schemaLocation='http://gexf.net/1.3 http://gexf.net/1.3/gexf.xsd'>\n"
    "\t<meta>\n\t\t<creator>QORAutoMidSurface</creator>\n\t</meta>\n"
    "\t<graph defaultedgetype='undirected' mode='static'>\n"
    "\t\t<attributes class='node'>\n"
    "\t\t\t<attribute id='0' title='NodeType' type='string'>\n\t\t\t\t<default>Node</default>\n\t\t\t</attribute>\n"
    "\t\t\t<attribute id='1' title='AlgoElt' type='string'>\n\t\t\t\t<default>NULL</default>\n\t\t\t</attribute>\n"
    "\t\t</attributes>\n"
    "\t\t<attributes class='edge'>\n\t\t\t<attribute id='0' title='EdgeType' type='string'/>\n"
    "\t\t\t<attribute id='1' title='AlgoElt' type='string'>\n\t\t\t\t<default>NULL</default>\n\t\t\t</attribute>\n"
    "\t\t</attributes>\n";

// Several types share a label, such as 4, 19 and 23 for Y. A type that isn't listed gives null,
// and AddJunction then leaves the junction out.
const char* LabelOf(int iType) {
  static const std::map<int, const char*> labels = {{1, "Rib"}, {2, "L"},   {3, "T"},   {4, "Y"},    {19, "Y"},
                                                    {23, "Y"},  {5, "K"},   {6, "5BB"}, {8, "X"},    {24, "X"},
                                                    {9, "5B"},  {10, "6B"}, {12, "FF"}, {13, "SFF"}, {14, "DFF"}};
  const auto found = labels.find(iType);
  return found == labels.end() ? nullptr : found->second;
}

// Nodes and edges grow in separate strings, because a junction adds to both while the file needs
// all nodes before the edges. An object must be added before anything that links to it, as edges
// find their ends by the numbers given out earlier.
class Document {
 public:
  std::string GetText() const {
    return kHead + ("\t\t<nodes>\n" + _nodes) + "\t\t</nodes>\n\t\t<edges>\n" + _edges +
           "\t\t</edges>\n\t</graph>\n</gexf>\n";
  }
  // No value is written for attribute 0, so viewers use the default Node from the head.
  void AddNode(const QORAutoMidSurfaceNode* iNode) {
    BeginNode(iNode, "F_" + std::to_string(iNode->GetSkinFirstFaceTag()));
    _nodes += Values(Value(1, NameOf(iNode))) + kSize + Color({255, 255, 255}, "0.75") + "\t\t\t</node>\n";
  }
  void AddArc(const Arc* iArc) {
    QORAutoMidSurfaceNode *one, *other;
    iArc->GetNodes(one, other);
    BeginEdge(one, other);
    std::string type = "Pair";
    if (iArc->GetFlag() == Arc::Pair) {
      _edges += Color({255, 0, 0}, "0.75") + Shape("double");
    } else {
      const int convexity = iArc->GetEquivalentConvexity();
      type = convexity == Arc::NoConvexity ? "Convex" : QORAutoMidSurfaceDebug::ConvexityToString(convexity);
      // Blue stands for concave, magenta for ambiguous and green for free form; everything else is
      // black.
      _edges += convexity == Arc::Concave     ? Color({0, 0, 255}, "0.75")
                : convexity == Arc::Ambiguous ? Color({255, 0, 255}, "0.75")
                : convexity == Arc::FreeForm  ? Color({0, 255, 0}, "0.75")
                                              : Color({0, 0, 0}, "0.75");
    }
    _edges += Values(Value(0, type) + Value(1, NameOf(iArc))) + "\t\t\t</edge>\n";
  }
  void AddJunction(const QORAutoMidSurfaceMicroJunction* iJunction, int iPosition) {
    // A skipped junction still uses up its position. If the second of three has no label, the
    // others are shown with 1 and 3.
    const char* const label = LabelOf(iJunction->GetType());
    if (label) AddJunction(iJunction, iPosition, label, "square", iJunction->GetListOfNodes());
  }
  /// After its micro junctions.
  void AddJunction(const QORAutoMidSurfaceMacroJunction* iJunction, int iPosition) {
    // The macro type is the index, so it has to lie between 0 and 4.
    static constexpr const char* labels[] = {"", "MacroL", "MacroT", "MacroRib", "MacroL"};
    QORListPtrQORAutoMidSurfaceMicroJunction members;
    iJunction->GetListOfMicroJunctions(members);
    AddJunction(iJunction, iPosition, labels[iJunction->GetMacroType()], "diamond", members);
  }

 private:
  // Members are nodes for a micro junction and micro junctions for a macro junction. Both kinds
  // get a dashed edge to each member.
  template <class Members>
  void AddJunction(const QORAutoMidSurfaceJunction* iJunction, int iPosition, const char* iLabel, const char* iShape,
                   const Members& iMembers) {
    static constexpr int colors[10][3] = {{116, 231, 185}, {255, 174, 190}, {255, 212, 95},  {179, 211, 255},
                                          {176, 236, 126}, {255, 182, 135}, {252, 192, 241}, {123, 200, 255},
                                          {226, 194, 120}, {176, 209, 137}};
    // Positions start at 1 and the ten colours repeat, so position 11 has the colour of position
    // 1.
    const std::string color = Color(colors[(iPosition - 1) % 10], "0.25");
    BeginNode(iJunction, iLabel + std::to_string(iPosition));
    _nodes +=
        kSize + color + Shape(iShape) + Values(Value(0, iLabel) + Value(1, NameOf(iJunction))) + "\t\t\t</node>\n";
    for (const auto* member : iMembers) {
      // Micro junctions without a label were never added and have no number to link to.
      if (!_numbers.count(member)) continue;
      BeginEdge(iJunction, member);
      _edges += color + Shape("dashed") + Values(Value(0, "Junction")) + "\t\t\t</edge>\n";
    }
  }
  void BeginNode(const void* iObject, const std::string& iLabel) {
    // The size is read before the object is entered, so the numbers run 0, 1, 2 without gaps.
    const int number = int(_numbers.size());
    _numbers[iObject] = number;
    _nodes += "\t\t\t<node id='" + std::to_string(number) + "' label='" + iLabel + "'>\n";
  }
  void BeginEdge(const void* iFrom, const void* iTo) {
    // Both ends must have been added already: the lookup gives an unknown object the number 0,
    // which is that of the first node.
    _edges += "\t\t\t<edge id='" + std::to_string(_nbEdges++) + "' source='" + std::to_string(_numbers[iFrom]) +
              "' target='" + std::to_string(_numbers[iTo]) + "' weight='1.0'>\n";
  }
  // The keys are plain addresses, so they hold only while the objects stay alive and in place.
  std::map<const void*, int> _numbers;
  int _nbEdges = 0;
  std::string _nodes, _edges;
};

}  // namespace

void QORAutoMidSurfaceGraphUtil::ExportGraphAsGexf(const Graph* iGraph, bool iWithJunctions) {
  if (!iGraph) return;
  Document document;
  for (const QORAutoMidSurfaceNode* node : iGraph->ListNodes()) document.AddNode(node);
  for (const Arc* arc : iGraph->ListArcs()) document.AddArc(arc);
  QORListPtrQORAutoMidSurfaceMicroJunction junctions;
  // The loop steps through the enumerators by value, so a pattern declared outside these two
  // bounds is not exported. Without junctions it ends before the first step and the list stays
  // empty.
  for (int type = Graph::RibJunction; iWithJunctions && type <= Graph::DoubleFreeFormJunction; type++)
    iGraph->GetResults(Graph::PatternType(type), junctions);
  QORListPtrQORAutoMidSurfaceMacroJunction macros;
  for (int type = Graph::MacroLWithFreeFormJunction; iWithJunctions && type <= Graph::MacroLHoleJunction; type++)
    iGraph->GetResults(Graph::MacroPatternType(type), macros);
  for (int i = 1; i <= junctions.Size(); i++) document.AddJunction(junctions[i], i);
  // Macro junctions go on counting after the micro ones: with 7 of those, the first macro junction
  // has position 8. They come last because they link to micro junctions.
  for (int i = 1; i <= macros.Size(); i++) document.AddJunction(macros[i], junctions.Size() + i);

  std::string path;
  const char* const folder = GetKYVTmpAddressForDebug();
  // If no folder is set or it doesn't exist, the path stays a bare file name, relative to the
  // working directory.
  if (folder && _QORFileAccess(folder, 0) >= 0) path = std::string(folder) + "/";
  // The two variants have different names, so exporting one leaves the other in place.
  path += iWithJunctions ? "AutoMidSurfaceGraph_WithJunction.gexf" : "AutoMidSurfaceGraph_WithoutJunction.gexf";
  QORVUXOutput(path.c_str(), 2) << document.GetText();
}
