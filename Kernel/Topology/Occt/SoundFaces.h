#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Standard_Transient.hxx>
#include <TopoDS_Face.hxx>
#include <unordered_map>
#include <unordered_set>

#include "Base/Export.h"

/// Faces that have been found sound in a run of an operator, by all that checks look at. Results grow step by step,
/// each on a copy of the one before and checked as a whole: nine of ten faces come again just as they were.
class QORExport QORSoundFaces {
 public:
  /// Those of the thread's run. Null outside of any.
  static QORSoundFaces* OfRun();

  /// What is looked at: all of a face, or whether it can be meshed.
  enum Check { Whole, Mesh };
  /// 0: faces like this one are not remembered.
  size_t GetKey(const TopoDS_Face& iFace, Check iCheck = Whole);
  bool Has(size_t iKey) const { return iKey && _sound.count(iKey); }
  void Add(size_t iKey) { _sound.insert(iKey); }

  struct Content {
    Handle(Standard_Transient) shape;  // keeps its address taken
    size_t key;
  };
  using Contents = std::unordered_map<const void*, Content>;  // of surfaces and curves

 private:
  Contents _contents;
  std::unordered_set<size_t> _sound;
};
