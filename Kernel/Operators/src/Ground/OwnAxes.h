#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <gp_Dir.hxx>
#include <gp_Trsf.hxx>
#include <optional>

namespace cutting {

/// How large a part is by its vertices: the same however it is turned, which a box is not.
double SizeOf(const TopoDS_Shape& iPart);

/// Of the surfaces of a part. Only mirror images have left ones.
enum class Hand { Right, Left };

/// Brings a part from wherever it lies to a place, turn and size that follow from its form alone, and from a direction
/// where one is given. Most of its edges run along the axes then, and so does the direction unless it is tilted against
/// all of them. A part and its mirror image come to the same place. Where several turns do so, the part is symmetric,
/// and looks the same in all of them. Of these, one is taken that gives its surfaces this hand if there is any: else
/// the image of a symmetric part would stand there like the part, but with all its curves running the other way round.
gp_Trsf FindOwnAxes(const TopoDS_Shape& iPart, double iSize, const std::optional<gp_Dir>& iUp = {},
                    Hand iHand = Hand::Right);

/// The same way, on to where the lowest corner of the part lies in the origin, so that round measures stay round.
gp_Trsf FromLowest(const TopoDS_Shape& iPart, const gp_Trsf& iWay);

}  // namespace cutting
