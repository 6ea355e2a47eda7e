/*
 * Builds the input of a multi-layer offset from short lists and takes its output back into owning
 * pointers. A test joins sheets to a skin, lays stacks on its faces in one or more calls, and then
 * has an operator filled with the faces, layers and connections gathered by then. Once that
 * operator has run, each layer's result is fetched on its own.
 */
#pragma once
// Laminates on small skins:
//
//   TestLaminate laminate(Shapes::Rectangle(&run.factory, 100, 60));
//   laminate.Lay({1, 2}, {0, 2});  // on all faces
//   auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
#include <memory>
#include <set>
#include <vector>

#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "QORMultiLayerOffsetOpe.h"
#include "Support/Shapes.h"
#include "Topology/Journal.h"

struct TestLaminate {
  QORBody* skin;
  std::vector<QORMLOFaceLayeringInfo> faces;
  std::vector<QORMLOLayerConnection> connections;
  std::vector<int> order;  // of the layers; ascending when it is empty
  double thickness = 0.5;

  explicit TestLaminate(QORBody* iSkin) : skin(iSkin) {}

  /// Sheets joined at their common edges.
  static QORBody* Join(QORGeoFactory* iFactory, const std::vector<QORBody*>& iSheets) {
    QORListPtrQORBody sheets;
    for (QORBody* sheet : iSheets) sheets.Append(sheet);
    const std::unique_ptr<QORHybAssemble> join(QORCreateNewTopAssemble(iFactory, QORTopData(), sheets));
    join->Run();
    return join->GetResult();
  }

  // Each offset is the step from the layer beneath, so {0, 0.5, 0.5} puts the third layer 1 above
  // the face. A further call adds records and replaces none, even for the same face.
  void Lay(const std::vector<int>& iIDs, const std::vector<double>& iOffsets, QORFace* iFace = nullptr) {
    for (QORFace* face : skin->GetFaces())
      if (!iFace || face == iFace)
        faces.push_back({face, QORRawCollint(iIDs.data(), int(iIDs.size())),
                         QORRawColldouble(iOffsets.data(), int(iOffsets.size())), 1, 0, 0});
  }

  template <class Operator>
  std::unique_ptr<Operator> On(Operator* iOperator) const {
    std::set<int> ids(order.begin(), order.end());
    // A given order is passed on as it stands, duplicates included, and a layer that it lacks is
    // not added.
    std::vector<int> all = order;
    for (const QORMLOFaceLayeringInfo& face : faces) {
      QORRawCollint own;
      face.GetLayerIDList(own);
      for (int id : own)
        if (ids.insert(id).second && order.empty()) all.push_back(id);
      iOperator->AppendFaceInfo(face);
    }
    if (order.empty()) std::sort(all.begin(), all.end());
    for (int id : all)
      iOperator->AppendLayerInfo(
          {id, QORUnicodeString("Layer ") + QORUnicodeString::BuildFromNum(id), thickness, 0, 0});
    for (const QORMLOLayerConnection& connection : connections) iOperator->AppendLayerConnection(connection);
    return std::unique_ptr<Operator>(iOperator);
  }
};

/// What an operator made of one layer.
struct MadeLayer {
  QORBody* body = nullptr;
  std::unique_ptr<QORVUXJournalList> journal;
  std::unique_ptr<QORError> error;
  std::unique_ptr<QORTopOpInError> warning;

  // Takes over the journal, error and warning, but not the body, which stays usable when this
  // object is gone.
  MadeLayer(QORMultiLayerOffsetOpe& ioOffset, int iID) {
    QORVUXJournalList* told;
    QORError* refusal;
    QORTopOpInError* tears;
    status = ioOffset.GetResultByLayerID(iID, body, told, refusal, tears);
    journal.reset(told), error.reset(refusal), warning.reset(tears);
  }
  long status;
};
