#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BOPAlgo_PaveFiller.hxx>

namespace hanging {

/// How much may still be done. One unit takes about a millisecond; counting instead of measuring gives the same result
/// on every machine.
struct Patience {
  double left;
  double share = .5;  // of it that one step may take
};

/// OCCT crosses all edges and faces whose boxes meet. The box of a ribbon that goes round a part holds all of the part;
/// here its pieces must meet those of the other cell, too. Refuses to start on what would take too long.
class NearFiller : public BOPAlgo_PaveFiller {
 public:
  explicit NearFiller(Patience& ioPatience) : _patience(ioPatience) {}
  bool TakesTooLong() const { return _tooLong; }

 protected:
  void Init(const Message_ProgressRange& iProgress) override;

 private:
  Patience& _patience;
  bool _tooLong = false;
};

}  // namespace hanging
