#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <map>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

/// A result with the cells of the model that each of its cells comes from.
struct Built {
  TopoDS_Shape shape;
  // By the ranks of the model. A section edge has no edge of the model, but the faces on both sides.
  struct Origins {
    std::set<int> faces, edges, vertices;
  };
  std::vector<std::pair<TopoDS_Shape, Origins>> cells;
  std::set<int> cut = {};  // faces that others have cut: pieces of them may have gone by mistake
};

/// What is known of a place without counting: 1 inside the result, -1 outside, 0 not known. Of a place on a moved face:
/// on which side of the result's border it lies, 0 when it may be that border.
struct Verdict {
  std::function<int(const gp_Pnt&)> ofPlace, ofBorder;
};

/// The moved faces as they are: one solid, or a shell when there are free borders.
Built Assemble(const Model& iModel);

/// Moved faces may cross others or themselves: closed slots, folded corners. All of them cut space into cells; those
/// that the moved faces go round once or more make the result. So its border is closed whatever the crossings are.
/// The model has no free border. Faces in `iLonger` reach beyond their outline, to faces that were no neighbours.
/// The work is taken from `ioWork` first; when that is used up, nothing is done. `iOnly`: when given, all other faces
/// are right as they moved, and only bound the cells; to cut all of a large shape by each other takes minutes.
Built Arrange(const Model& iModel, const Verdict& iVerdict, const std::set<int>& iLonger,
              const Message_ProgressRange& iProgress, double& ioWork, const std::set<int>& iOnly = {});

}  // namespace offsets
