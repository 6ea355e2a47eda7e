#include "Fillet/FilletMemory.h"

#include <algorithm>

#include "Base/OcctGuard.h"

namespace fillets {

Change Layings::Strips(const Skin& iSkin, const std::vector<Lay>& iLays, bool iThoroughly,
                       const std::vector<Knot>& iKnots, KnownSpans* ioSpans) {
  Key key;
  const auto addEdge = [&](const TopoDS_Edge& edge) {
    key.first.push_back(edge.TShape().get());
    key.second.push_back(edge.Orientation());
  };
  for (const Lay& lay : iLays) {
    for (const TopoDS_Edge& edge : lay.chain.edges) addEdge(edge);
    key.second.insert(key.second.end(), {double(lay.chain.closed), lay.radius});
    for (int end : {0, 1})
      key.second.insert(key.second.end(), {lay.setbacks[end].value_or(-1), double(lay.enters[end])});
  }
  for (const Knot& knot : iKnots) {
    for (const TopoDS_Vertex& vertex : knot.vertices) key.first.push_back(vertex.TShape().get());
    for (const TopoDS_Edge& edge : knot.inner) addEdge(edge);
  }
  key.second.push_back(iThoroughly);

  const auto [first, last] = _answers.equal_range(key);
  for (auto it = first; it != last; ++it) {
    const Answer& answer = it->second;
    if (!std::ranges::all_of(answer.faces, [&](const TopoDS_Face& face) { return iSkin.Has(face); })) continue;
    if (!answer.change) std::rethrow_exception(answer.refusal);
    Change change = *answer.change;
    for (size_t i = 0; i < change.gone.size(); i++) change.gone[i] = iSkin.FindFace(answer.gone[i]);
    return change;
  }

  Answer answer{iLays, {}, {}, {}, {}};
  const Skin::Watch watch(iSkin);
  try {
    answer.change = LayStrips(iSkin, iLays, iThoroughly, iKnots, ioSpans);
    for (const int face : answer.change->gone) answer.gone.push_back(iSkin.GetFace(face));
  } catch (const Refusal&) {
    answer.refusal = std::current_exception();
  } catch (const Standard_Failure& failure) {
    QORPassOnMishap(failure);
    answer.refusal = std::make_exception_ptr(RefusalOf(failure));
  }
  for (const int face : watch.GetSeen()) answer.faces.push_back(iSkin.GetFace(face));
  const Answer& kept = _answers.emplace(key, answer)->second;
  if (!kept.change) std::rethrow_exception(kept.refusal);
  return *kept.change;
}

}  // namespace fillets
