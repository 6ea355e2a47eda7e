#pragma once
// Strips that balls have left on a part, as ribbons: faces in a row, with two borders along the way of the ball.
#include <optional>
#include <vector>

#include "AutoBase/CutEngine.h"
#include "AutoBase/LinearZone.h"

/// Where the ball lay at a moment: its contacts on both sides, and the strip between them.
struct BallSection {
  QORMathPoint contacts[2], middle;
  double GetWidth() const { return contacts[0].DistanceTo(contacts[1]); }
};

class QORAutoFilletBallStrip : public QORAutoBaseRibbon {
  QORVUXDeclareMetaClass(QORAutoFilletBallStrip);

 public:
  /// Among some faces of a body, all rows that balls of one radius each have left.
  static std::vector<QORListPtrQORFace> FindRows(const QORListPtrQORFace& iFaces, QORBody* iRounded);

  QORAutoFilletBallStrip(QORTopOracle* iOracle, const QORListPtrQORFace& iRow)
      : QORAutoBaseRibbon(iOracle), _row(iRow) {}
  /// A ribbon by itself: what it meets are faces, no zones.
  QORAutoBaseLinearZone* GetLinearZone() override { return &_zone; }
  /// Finds its borders. False: there are none, as on what a ball leaves in a corner.
  bool IsValid(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) override;

  const QORListPtrQORFace& GetFaces() const { return _row; }
  double GetRadius() const;
  double GetWidth() const;                 // the largest
  bool IsRing() const { return _isRing; }  // whole, without an end

  /// The longest stretch in which nothing else ends on the strip, and the ball passes no border of a face within the
  /// passages at its ends. [0] is end +1.
  struct Stretch {
    std::optional<BallSection> outer[2];  // none where the strip itself ends square to its way
    BallSection inner[2];                 // a passage lies between the outer and the inner one
    std::vector<BallSection> between = {};
  };
  std::optional<Stretch> FindStretch() const;  // of a ring, all of it
  /// Where the edge was that the ball has rolled along.
  std::vector<QORMathPoint> GetPlaces() const;

 private:
  struct Rail {
    QOREdge* edge;
    int orientation;
    QORFace* face;
  };
  struct Station {
    BallSection section;
    QORFace* face;
    double way;  // from the first one
    bool isClean;
  };
  std::vector<Station> GetStations() const;
  bool EndsSquare(int iEnd) const;

  QORListPtrQORFace _row;
  QORAutoBaseLinearZone _zone{GetOracle()};
  std::vector<Rail> _rails[2];
  bool _isRing = false;
};
