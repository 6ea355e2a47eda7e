#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "AutoBase/Context.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/Operation.h"
#include "Base/Configuration.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoConstantFilletTool.h"
#include "QORAutoFilletBoxSizeTool.h"
#include "Support/Shapes.h"

namespace {

struct Operation : QORAutoBaseOperation {
  using QORAutoBaseOperation::QORAutoBaseOperation;
  bool IsSupportExcludedFromSewing(QORAutoBasePolyLineSupport*) override { return false; }
  void CheckPolyLinesCreated(bool, int) override {}
};

}  // namespace

// Steps that look around in a part grow with it: a thin plate counts by its area.
TEST(FilletLines, StepsFollowTheSizeOfThePart) {
  QORGeoFactory factory;
  const QORAutoFilletBoxSizeTool sizes(*factory.GetTolerance());
  EXPECT_NEAR(sizes.GetBodySize(Shapes::Box(&factory, 200, 200, 200)), std::cbrt(4), 1e-4);
  EXPECT_NEAR(sizes.GetBodySize(Shapes::Box(&factory, 2000, 1, 2000)), std::sqrt(2), 1e-4);
}

// What a ball leaves on the skins of a part is enough to tell its fillets and their corners: one for each edge, and one
// for each vertex.
TEST(FilletLines, TellFilletsAndCorners) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    int edges, vertices;
  };
  const Case cases[] = {
      {"box", [](QORGeoFactory* f) { return Shapes::Box(f, 10, 20, 30); }, 12, 8},
      {"angle",
       [](QORGeoFactory* f) {
         return Shapes::Bar(f, {{0, 0, 0}, {40, 0, 0}, {40, 0, 5}, {5, 0, 5}, {5, 0, 30}, {0, 0, 30}}, {0, 20, 0});
       },
       18, 12},
      {"plate with three ribs", [](QORGeoFactory* f) { return Shapes::RibbedPlate(f, 3); }, 48, 32},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORSoftwareConfiguration configuration;
    QORAutoBaseThreadContext thread(&factory);
    QORPersistentCellFactory names(&configuration);
    QORAutoBaseOracle oracle(&configuration, *factory.GetTolerance(), &thread, &names);
    QORAutoConstantFilletTool tool(&oracle);
    tool.SetRadii(0.9, 0.9, factory.GetResolution());
    QORBody* const part = one.make(&factory);
    QORListValQORAutoFilletRadiusData radii;
    for (QOREdge* edge : part->GetEdges()) radii.Append(QORAutoFilletRadiusData(edge, 0.9));
    tool.SetRadData(radii);
    Operation operation(&oracle);
    operation.SetTool(&tool);
    QORListPtrQORAutoBaseAtomicOperation shells;
    operation.SetInputBody(names.CreatePersistentBodyHelper(&thread, part, 1, true, true, true), shells);
    operation.AddAtomicOperations(shells);
    operation.RunAtomicOperations(false, nullptr);
    operation.GenerateBuildableObjects();
    int fillets = 0, corners = 0;
    for (QORAutoBaseZone* zone : operation.GetZones())
      (dynamic_cast<QORAutoBaseLinearZone*>(zone) ? fillets : corners)++;
    EXPECT_EQ(fillets, one.edges);
    EXPECT_EQ(corners, one.vertices);
  }
}
