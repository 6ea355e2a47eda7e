#pragma once
// Real parts, to test on what people really designed. They are no part of the project; tests skip when they are absent:
//
//   for (const std::string& part : Parts::List()) { SCOPED_TRACE(part); QORBody* solid = Parts::Read(&factory, part); …
//   } if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
#include <string>
#include <vector>

#include "Base/Export.h"

class QORBody;
class QORGeoFactory;
class TopoDS_Shape;

namespace Parts {

/// STEP files in the folder $HALVO_PARTS, else ../shared/parts beside the sources; in the order of their names.
QORExport std::vector<std::string> List();
/// The first solid of a file, frozen; null when there is none.
QORExport QORBody* Read(QORGeoFactory* iFactory, const std::string& iPath);
/// A body as it comes back from a STEP file to which its faces were written in reverse order.
QORExport QORBody* ReadAgain(QORGeoFactory* iFactory, QORBody* iBody);
QORExport TopoDS_Shape ReadShape(const std::string& iPath);
QORExport double Volume(const std::string& iPath);  // of that solid, as OCCT reads it

}  // namespace Parts
