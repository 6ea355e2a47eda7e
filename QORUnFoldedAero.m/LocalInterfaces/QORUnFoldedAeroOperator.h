#pragma once
// Transfers between a bent sheet and its flat pattern: the place to begin reading.
//
// A wire or a point on one state of a sheet gets its image on the other. Both states are given; nothing is unfolded
// here. What tells where the image lies is the bend line, which both of them have.
//
// The steps of a run, in their order, with the files that do their work (RunOperator in
// Mapping/QORTopUnFoldedAeroOperator.cpp):
//
//   InitTransfo  Laws/ReportLaws.cpp                  which place on one bend line answers to which on the other
//                Mapping/QORUnFoldedAeroOperator.cpp  both states made ready; they stay so for further runs
//   Compensate   Compensation/QORTopCompensation.cpp  when asked for, the wire is sheared along the bend line on the
//                                                     flat side: before it is carried over, or after
//   Carry        Ground/BodyTransfer.cpp              the image: WireTransfer.cpp finds the part of the wire that has
//                                                     one, and CurveFit.cpp makes its curves through carried points
//
// Each of these points is carried by the class below: to its foot on the bend line, to the place that answers there,
// and as far from the line as before. Lengths are measured over the shells, on sections square to the line
// (Ground/ShellSections.cpp).
//
// Where to change
//   which places answer to each other    Laws/ReportLaws.cpp; callers may derive a QORUnFoldedAeroReportLaw
//   where a wire is cut off              FindSource in Ground/WireTransfer.cpp, by the outcomes of Carry below
//   how exact an image is                Ground/CurveFit.cpp
//   what older version levels do         the levels at the top of Mapping/QORTopUnFoldedAeroOperator.cpp
//
// Wires holds two operators of their own, which find the part of a wire above another one, and cut a wire by planes.
// Toolkit is a box of single functions, most of them for callers.
//
// What the terms mean stands in TERMS.md, under Flat patterns.
#include <memory>
#include <optional>

#include "Base/TopData.h"
#include "QORUnFoldedAeroCompositeWire.h"
#include "ShellSections.h"

class QORGeoFactory;
class QORUnFoldedAeroReportLaw;
class QORLaw;

/// One state of a sheet: the shell, and on it the line along which it is bent.
struct SheetState {
  QORBody *shell = nullptr, *bendLine = nullptr;
  QORBody* spine = nullptr;               // sections stand square to it; null: to the bend line
  const QORMathVector* across = nullptr;  // leaves the bend line on the side that answers to the other state's; or null
};

/// Carries points of one state of a sheet to the other: an image lies as far from the bend line, measured over the
/// shell square to the line, and at the place on the line that answers to it.
class QORUnFoldedAeroOperator {
 public:
  /// The law leads from the first bend line, or spine, to the second one. It stays the caller's.
  QORUnFoldedAeroOperator(QORGeoFactory* iFactory, const QORTopData& iData, const SheetState& iFrom,
                          const SheetState& iTo, QORUnFoldedAeroReportLaw* iLaw);
  ~QORUnFoldedAeroOperator();

  /// Points beyond the ends of the bend line are measured from the section at that end. Else they have no image.
  void SetBeyondEnds(bool iYes) { _beyondEnds = iYes; }
  void SetFarthest(double iDistance) { _farthest = iDistance; }  // of a point from its shell
  /// Sections on the second shell are turned by an angle about an axis, and lengths on them change with its cosine.
  void SetTurn(const QORLaw* iAngles, const QORMathVector& iAxis, bool iShorter) {
    _angles = iAngles, _axis = iAxis, _shorter = iShorter;
  }

  /// Points beside the first shell are measured over its continuation, as far as there is one.
  void ExtendFirstShell();
  bool LiesBeside(const QORMathPoint& iPoint) const;  // the first shell, as it was given

  struct Image {
    QORMathPoint point;
    QORFace *from, *to;  // the faces of both states
    double beyond = 0;   // the ends of the spine, or the border of the second shell
  };
  /// Whether both directions across the bend lines lie in their shells.
  bool HasDirectionsInShells() const { return _from.hasAcrossInShell && _to.hasAcrossInShell; }

  enum Outcome { Done, BesideShell, BesideSpine, NoSection, BeyondBorder };
  Outcome Carry(const QORMathPoint& iPoint, Image& oImage) const;

 private:
  struct Side {
    explicit Side(const SheetState& iState, const QORTopData& iData);
    ~Side();
    /// The shell, without slits that have no width, and without its holes: a section runs on over them.
    QORBody *shellBody, *closed, *filled;
    ShellSections shell;
    QORUnFoldedAeroCompositeWire bendLine;
    std::optional<QORUnFoldedAeroCompositeWire> spine;
    QORBody* widerBody = nullptr;
    std::unique_ptr<ShellSections> wider;  // goes on beyond the border
    double sense = 0;                      // +1: the side that answers is the left of the line; 0: not known
    bool hasAcrossInShell = true;
    const QORUnFoldedAeroCompositeWire& Spine() const { return spine ? *spine : bendLine; }
    /// Through a place on the spine; it starts at the bend line.
    ShellSections::Section Cut(double iPlace, double iMost = HUGE_VAL) const { return Cut(shell, iPlace, iMost); }
    ShellSections::Section Cut(const ShellSections& iShell, double iPlace, double iMost) const;
    void SetAcross(const QORMathVector& iAcross);
    double GetOnlySide() const;  // as sense; 0 when the shell lies on both
  };
  Outcome CarryBeyond(const ShellSections::Place& iFrom, bool iAtEnd, Image& oImage) const;
  bool CarryPlace(double iPlace, double& oPlace) const;

  QORGeoFactory* _factory;
  QORSoftwareConfiguration* _configuration;
  Side _from, _to;
  QORUnFoldedAeroReportLaw* _law;
  bool _beyondEnds = false, _shorter = false;
  double _farthest = -1, _sense;  // -1: what is left of one line is right of the other
  const QORLaw* _angles = nullptr;
  QORMathVector _axis;
};
