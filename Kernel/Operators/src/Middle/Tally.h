#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <climits>
#include <limits>
#include <optional>

#include "Middle/Census/Flaws.h"
#include "Middle/Road.h"
#include "Middle/Sides/BuiltSide.h"

namespace middles {

inline constexpr double kWallsCount = 1 / 3.;  // share of the volume between walls: with less a solid is made of lumps
inline constexpr double kMostlyWalls = 0.5;    // the same: with less, lumps part them, and what ends there hangs in air
inline constexpr double kBetter = 0.003;       // of the worth, of the walls, or of the edges: a dozen of the places
inline constexpr double kSameShare = 1e-6;     // of all walls
inline constexpr double kMissed = 0.015;       // of the worth: with less missing a second try is not worth its time
inline constexpr double kHalf = 0.5;           // share of all walls, or of one

/// In what a middle has to be better than the one before it to take its place, and what may get worse for that.
struct Terms {
  double won = -std::numeric_limits<double>::infinity();  // of the worth: it has to be better by more
  double lost = 1;                                        // share of all walls that it may hold less,
  double forWon = 0;                                      // or of what is won, where that is more
  int more = INT_MAX;                                     // pieces
  /// Those beside what it holds. Steps are narrow, which is a flaw elsewhere.
  enum { Ignored, NotMore, NotMoreButSteps, ForWon } flaws = Ignored;
  /// What has to get less: the share of it that may stay, and how much has to go at least.
  double (*fault)(const walls::Pairing& iPairing, const Found& iFound) = nullptr;
  double stays = 1, goes = 0;
};
bool Accepts(const walls::Pairing& iPairing, const Found& iNext, const Found& iBefore, const Terms& iTerms);

/// Counts what a step has made, and takes off what is unsound or too much.
class Tally {
 public:
  Tally(const walls::Pairing& iPairing, const Options& iOptions) : _pairing(iPairing), _options(iOptions) {}
  const walls::Pairing& GetPairing() const { return _pairing; }
  const Options& GetOptions() const { return _options; }

  /// These sides were moved as they are: each of their faces was looked at then.
  void NoteMoved(const BuiltSide& iBuilt);
  void SetFlat(bool iOn) { _isFlat = iOn; }
  bool IsFlat() const { return _isFlat; }

  Found Counted(const TopoDS_Shape& iShape) const;
  /// A shape in which only places were put right. None where that left it null or not sound.
  std::optional<Found> AsIs(const TopoDS_Shape& iShape) const;
  /// Without faces that are not sound: their walls count as missing.
  Found Sound(Found iFound) const;
  /// Nothing was cut or joined since its faces were moved.
  bool IsMovedWhole(const Found& iFound) const;
  /// Next to nothing of what is too much lies midway, but at a slight bend a fifth does: that goes where no wall is
  /// lost with it.
  Found Trimmed(Found iFound) const;
  /// With strips in its slits.
  Found WithoutSlits(const Found& iFound) const;
  /// These sheets cut by each other.
  Found Cut(const QORShapes& iSheets) const;
  /// The same without what runs on beside them, and their slits closed.
  Found Joined(const QORShapes& iSheets) const { return WithoutSlits(Sound(Trimmed(Cut(iSheets)))); }

  /// Faces of all that was counted, over and over where it was changed: about what cutting and judging them takes.
  int GetCountedFaces() const { return _countedFaces; }

  /// For steps that copy faces.
  MeshedFaces& GetMeshed() const { return *_meshed; }

 private:
  Found TrimmedBy(Found iFound, double iCore) const;

  const walls::Pairing& _pairing;
  const Options& _options;
  const std::shared_ptr<MeshedFaces> _meshed = std::make_shared<MeshedFaces>();
  TopTools_IndexedMapOfShape _moved;
  mutable std::vector<std::pair<TopoDS_Shape, Found>> _closed;  // what became of shapes whose slits were to be closed
  mutable int _countedFaces = 0;
  bool _isFlat = false;  // steps were left out: walls are held off their middles, too
};

}  // namespace middles
