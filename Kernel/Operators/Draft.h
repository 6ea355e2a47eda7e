#pragma once
#include <string>
#include <vector>

#include "Base/Collection.h"
#include "Maths/PointVector.h"
#include "Operators/Fillet.h"
#include "Operators/Rules/FaceSlopes.h"
#include "Topology/RecordFields.h"

/// An attempt to incline a wall that came to nothing.
struct QORDraftRefusal {
  QORFace* wall;
  std::string why;
  bool isOfTime = false;        // nobody found out whether it can be done: the search was too long
  QORFace* inTheWay = nullptr;  // another wall, or a face beside it, where that is known
  std::string where = {};       // in the code, for a ledger
  QORFace* keptBy = nullptr;    // the wall that could not turn, where this one turns about the same line
};

/// A line round walls that a draft would incline.
struct QORDraftLine {
  enum Kind {
    Neutral = 1,  // a sharp edge from which they hang
    Reflect = 2,  // where they leave a round face that is inclined enough beyond
    Landing = 3   // where they end
  } kind;
  std::vector<QORMathPoint> points;
  QORMathVector normal;  // of the face beside them, out of the part
};

/// A solid whose walls are inclined by an angle to the way it leaves its mold. Each wall turns about a level line: at
/// its top, so that matter is added below, or at its foot, so that it is removed above. Rounds and chamfers beside it
/// go with it.
///
///   QORWallDraft draft(factory, data, solid, QORMathDirection(0, 0, 1), 3, QORWallDraft::Add);
///   draft.KeepFace(foot);
///   draft.Run();
///
/// A wall is a face that is nowhere inclined enough and overhangs nowhere by more than the angle. What could not be
/// inclined is told by warnings.
class QORExport QORWallDraft : public QORTopOperator {
  QORVUXDeclareMetaClass(QORWallDraft);
  QORDeclareRecord();

 public:
  enum Mode { Add = 1, Remove = -1 };

  QORWallDraft(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, const QORMathDirection& iPulling,
               double iDegrees, Mode iMode = Add);
  void KeepFace(QORFace* iFace);  // a wall that stays as it is
  void KeepFaces(const QORListPtrQORFace& iFaces);
  /// Walls of hollows that are open below: the other half of the mold reaches in there, and they lean the other way.
  void SetFromBelow(const QORListPtrQORFace& iWalls);
  /// For about how long it may look for better ways, in seconds. It counts its steps, so the result is the same on a
  /// slow machine.
  void SetBudget(double iSeconds) { _budget = _budgetLeft = iSeconds; }
  double GetBudget() const { return _budgetLeft; }  // after the run: what is left of it
  /// Where most walls cannot go together, columns round the places that are in the way may be left upright for the sake
  /// of all others. Without them a zone can still catch these walls.
  void SetLeavesColumns(bool iLeaves) { _leavesColumns = iLeaves; }
  /// Whether walls that touch in a corner, as a post does that is as wide as its foot, turn about one line. They go on
  /// touching, which takes more matter than a surface that hangs over the other wall.
  void SetJoinsTouching(bool iJoins) { _joinsTouching = iJoins; }
  int RunOperator() override;
  /// What a run would do, as far as places tell, without a body. Walls that would stay are told as after a run.
  void Foresee();
  /// After that: whether a run would look for such columns, with which more walls may go than are told.
  bool MayCutColumns() const { return _mayCutColumns; }

  // After the run.
  const std::vector<QORDraftRefusal>& GetLeft() const { return _left; }  // walls that had to stay
  /// All that was tried in vain, in order; also of walls that were inclined in the end.
  const std::vector<QORDraftRefusal>& GetRefusals() const { return _refusals; }

 private:
  QORBody* _solid;
  QORMathDirection _pulling;
  double _angle, _budget = 15, _budgetLeft = _budget;
  int _mode;
  bool _leavesColumns = true, _joinsTouching = true, _mayCutColumns = false;
  QORListPtrQORFace _kept, _fromBelow;
  std::vector<QORDraftRefusal> _left, _refusals;
};

/// The lines of a drafted solid, round those of its faces that the draft has inclined.
QORExport std::vector<QORDraftLine> QORFindDraftLines(QORBody* iDrafted, const QORListPtrQORFace& iInclined,
                                                      const QORMathDirection& iPulling, QORWallDraft::Mode iMode);

/// The slopes of some faces of a solid, in their order.
QORExport std::vector<QORFaceSlopes> QORMeasureSlopes(QORBody* iSolid, const QORListPtrQORFace& iFaces,
                                                      const QORMathDirection& iDirection);
/// Of some faces together. Within a run each of them is measured once.
QORExport double QORMeasureArea(const QORListPtrQORFace& iFaces);

/// Whether a solid can take the place of a former one: it is sound, and its new faces can be meshed. Faults that the
/// former one has itself may stay.
QORExport bool QORStaysSound(QORBody* iSolid, QORBody* iFormer);

// ---------------------------------------------------------------- the strip along one neutral line

/// Faces and the angle that they are to have to the pulling direction.
class QORExport QORDynDraftAngle {
 public:
  QORDynDraftAngle(const QORListPtrQORFace& iFaces, double iDegrees) : _faces(iFaces), _degrees(iDegrees) {}
  const QORListPtrQORFace& GetFaces() const { return _faces; }
  double GetDegrees() const { return _degrees; }

 private:
  QORListPtrQORFace _faces;
  double _degrees;
};
QORDeclareListPtr(QORDynDraftAngle);

class QORExport QORDynDraftRibbon {
 public:
  explicit QORDynDraftRibbon(const QORListPtrQORDynDraftAngle& iAngles, int = 1) : _angles(iAngles) {}
  const QORListPtrQORDynDraftAngle& GetAngles() const { return _angles; }

 private:
  QORListPtrQORDynDraftAngle _angles;
};
QORDeclareListPtr(QORDynDraftRibbon);

/// What is drafted, and about which line. Ribbons and angles stay the caller's and must outlive the operator.
class QORExport QORDynDraftDomain {
 public:
  enum Type {
    FromIsocline = 2,  // the line on the faces where they lean by the angle
    FromNeutral = 3    // the edges between the faces and the neutral body
  };
  QORDynDraftDomain(const QORMathDirection& iPulling, const QORListPtrQORDynDraftRibbon& iRibbons, int iType,
                    QORBody* iNeutral = 0)
      : _pulling(iPulling), _ribbons(iRibbons), _type(iType), _neutral(iNeutral) {}
  const QORMathDirection& GetPullingDirection() const { return _pulling; }
  const QORListPtrQORDynDraftRibbon& GetRibbons() const { return _ribbons; }
  int GetType() const { return _type; }
  QORBody* GetNeutral() const { return _neutral; }

 private:
  QORMathDirection _pulling;
  QORListPtrQORDynDraftRibbon _ribbons;
  int _type;
  QORBody* _neutral;
};

class QORExport QORAutomaticDraftContext {
 public:
  QORAutomaticDraftContext(QORGeoFactory*, QORSoftwareConfiguration*) {}
  void SetReverse(short iOn) { _isReversed = iOn; }  // matter is taken away above the neutral line
  void SetLength(double iLength) { _length = iLength; }
  /// Where the strip ends: -1 at its start, 1 at its end. Seen from outside it starts on the right. Without limits it
  /// is as long as its neutral line.
  void SetLimit(int iEnd, const QORMathPoint& iPoint, const QORListPtrQORFace& = {}) {
    (iEnd < 0 ? _hasStart : _hasEnd) = true;
    (iEnd < 0 ? _start : _end) = iPoint;
  }
  bool IsReversed() const { return _isReversed; }
  double GetLength() const { return _length; }
  const QORMathPoint* GetLimit(int iEnd) const {
    return iEnd < 0 ? (_hasStart ? &_start : nullptr) : (_hasEnd ? &_end : nullptr);
  }

  // The whole strip has one length, and its rulings never cross.

  // Accepted, without effect.
  void SetStoppingAngle(double) {}
  void SetCriticalPointMode(short) {}
  void SetHeights(const QORListPtrQORGeometry&, const QORRawColldouble&, const QORRawColldouble&) {}
  void SetDebugFaces(const QORListPtrQORFace&, QORBody*) {}

 private:
  bool _isReversed = false, _hasStart = false, _hasEnd = false;
  double _length = 0;
  QORMathPoint _start, _end;
};

/// The inclined strip that starts on a neutral line and goes down from it, or up when matter is taken away. It does not
/// know where it meets the part: callers trim it. An error tells why there is none.
///
/// Journal: drafted face => strip face, neutral face => border (Creation).
class QORExport QORDynAdvancedDraft : public QORTopOperator {
  QORVUXDeclareMetaClass(QORDynAdvancedDraft);

 public:
  QORDynAdvancedDraft(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  void Append(QORDynDraftDomain* iDomain);  // one
  void SetAutomaticDraftContext(QORAutomaticDraftContext* iContext) { _context = iContext; }
  int RunOperator() override;

  // Corners are closed exactly, and strips that would fold are refused.

  // Accepted, without effect.
  void SetFillFunction(QORDynFillFunction) {}
  void SetAutomaticUntwistMode(short) {}

 private:
  QORBody* _body;
  QORDynDraftDomain* _domain = nullptr;
  QORAutomaticDraftContext* _context = nullptr;
};
QORExport QORDynAdvancedDraft* QORCreateDynAdvancedDraft(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORBody* iBody, int = 0);
