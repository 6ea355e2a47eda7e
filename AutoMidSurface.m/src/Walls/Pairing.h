/*
 * Describes two opposite faces of a wall, with one subclass for each way in which their distance
 * behaves. The common base holds the faces, the measured values and the list helpers; the
 * subclasses answer for type, distances, building type and side. Two intermediate classes share
 * code: one for pairings that learn their thickness from neighbours, one for those with a measured
 * range. Pairings come from the static Create functions, and code that needs one kind asks through
 * the GetAs methods, which give null for the others. Faces, ratios and side preferences are tied
 * together by the numbers 1 and 2.
 */
#pragma once
#include <map>
#include <memory>

#include "AutoMidSurface/Element.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"

// Named ahead because the base class returns pointers to its own subclasses, which can only be
// defined after it.
class QORAutoMidSurfacePairingExact;
class QORAutoMidSurfacePairingFillet;
class QORAutoMidSurfacePairingFromNeighbours;
class QORAutoMidSurfacePairingMirror;
class QORAutoMidSurfacePairingQuasi;
class QORAutoMidSurfacePairingVariable;
class QORAutoMidSurfacePairingWithRange;
class QORAutoMidSurfacePairingWork;

/// Two faces of the part that face each other across a wall.
///
///   for (auto* pairing : context->GetElements<QORAutoMidSurfacePairing>(QORkyvAutoMidSurfaceAlgoElt::PairingChain))
///     use(pairing->_Face1, pairing->_Face2, pairing->GetAverageDistance());
class QORExport QORAutoMidSurfacePairing : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairing);

 public:
  enum Type {
    // Also serves as the default type filter in the searches below, where it lets all kinds
    // through.
    NoPairing = 0,
    Exact = 1,     // one distance all over
    Quasi = 2,     // nearly; the neighbours say how thick
    Fillet = 3,    // round inside and outside a bend
    Generic = 4,   // they face each other somehow; no pairing is made of it
    Mirror = 5,    // alike about a plane, as the sides of a tapered wall are
    Variable = 6,  // the distance changes
    Work = 7       // added to a wall for the sake of its outline
  };
  /// How the middle between the faces is built.
  enum BuildableType { NotComputed, Constant, VariableOffset, MirrorPlane, MiddleWireExtrusion, DoNotBuild };
  /// From which face the middle is offset.
  enum Side { NoSide, Side1, Side2, BothSides, Undecided };

  // Null for a missing context or face.
  static QORAutoMidSurfacePairing* CreateExact(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                               double iDistance, int iMode);
  // The type of the last argument alone picks the overload: with a distance of 4, a final 1 is a
  // mode and leaves the offset at 0, while 0.5 is a ratio and sets it to 2.
  static QORAutoMidSurfacePairing* CreateExact(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                               double iLeast, double iRatio);  // of the distance from face 1
  // The least distance becomes _MinDistance, the other two _Max and _Average. The building type
  // stays open until ComputeThicknessMode has seen the neighbours.
  static QORAutoMidSurfacePairing* CreateFillet(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                                double iLeast, double iMost, double iMean);
  static QORAutoMidSurfacePairing* CreateQuasi(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                               double iLeast, double iMost, double iMean);
  // The plane is copied into the pairing, so the caller's own need not outlive the call.
  static QORAutoMidSurfacePairing* CreateMirror(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                                double iLeast, double iMost, double iMean, const QORMathPlane& iPlane);
  static QORAutoMidSurfacePairing* CreateVariable(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1,
                                                  QORFace* iFace2, double iLeast, double iMost, double iMean,
                                                  short iIsFillet);

  double ComputeAbsoluteWeight() override;  // area that the faces have opposite each other
  void Dump(QORVUXOutput& ioOut) const override;

  // Each concrete class returns a copy of its own type, made for the same context and
  // PairingChain. It points to the same faces and group as the original.
  virtual QORAutoMidSurfacePairing* Clone() const = 0;  // a further element
  virtual int GetType() const = 0;
  // Default arguments of a virtual method follow the static type of the pointer, so overrides must
  // repeat these values for a call to mean the same through either type.
  virtual int GetBuildableType(QORAutoMidSurfaceFacesGroup*, int = 0, bool = false) { return _BuildableType; }
  virtual int GetSidePreference(QORAutoMidSurfaceFacesGroup*, bool = false) { return _SidePreference; }
  // -1 says that the kind offers no distance. Among the concrete kinds only the work pairing
  // leaves it so, even though its _MinDistance is filled.
  virtual double GetMinDistance() const { return -1; }
  virtual double GetMaxDistance() const { return -1; }
  virtual double GetAverageDistance() const { return -1; }
  // Itself as one kind, or null.
  virtual QORAutoMidSurfacePairingExact* GetAsExact() { return nullptr; }
  virtual QORAutoMidSurfacePairingVariable* GetAsVariable() { return nullptr; }
  // Answers for two kinds at once: a fillet returns itself here and from GetAsFillet, a quasi
  // pairing here and from GetAsQuasi.
  virtual QORAutoMidSurfacePairingFromNeighbours* GetAsFilletOrQuasi() { return nullptr; }
  virtual QORAutoMidSurfacePairingQuasi* GetAsQuasi() { return nullptr; }
  virtual QORAutoMidSurfacePairingFillet* GetAsFillet() { return nullptr; }
  virtual QORAutoMidSurfacePairingWork* GetAsWork() { return nullptr; }
  virtual QORAutoMidSurfacePairingMirror* GetAsMirror() { return nullptr; }
  // Mirror and variable pairings both answer here, which gives access to their range without
  // asking which of the two it is.
  virtual QORAutoMidSurfacePairingWithRange* GetAsMirrorOrVariable() { return nullptr; }
  // The thickness mode matters only to pairings that learn from neighbours; the others ignore it.
  virtual void SetBuildableType(int iType, int /*iThicknessMode*/ = 0) { _BuildableType = iType; }
  // Fails by default because the other kinds get their building type in the constructor and have
  // nothing to compute.
  virtual long ComputeBuildableType() { return E_FAIL; }
  virtual void ComputeSidePreference(QORAutoMidSurfaceFacesGroup*) {}

  // The flag marks a preference given from outside. Recomputing in a fillet or quasi pairing does
  // not look at it and replaces the value.
  void SetSidePreference(int iSide) { _SidePreference = iSide, _SidePreferenceSet = true; }
  bool IsSidePreferenceSet() const { return _SidePreferenceSet; }
  // The values Side1 and Side2 are 1 and 2, so a side preference can be passed in directly.
  QORFace* GetFace(int iSide) const { return iSide == 1 ? _Face1 : iSide == 2 ? _Face2 : nullptr; }
  // Null is tested first, so it never matches a face that the pairing lacks. 0 means that the face
  // is not part of it.
  int GetSide(const QORFace* iFace) const { return !iFace ? 0 : iFace == _Face1 ? 1 : iFace == _Face2 ? 2 : 0; }
  QORFace* GetOppositeFace(const QORFace* iFace) const;
  int HasFaces(const QORFace* iOne, const QORFace* iOther) const;  // in any order
  // Reads the stored preference without computing it, so fillet and quasi pairings need
  // GetSidePreference first. NoSide, BothSides and Undecided name no single face and give null.
  QORFace* GetPreferredSideFace() const { return GetFace(_SidePreference); }
  // The reference points into the pairing and ends with it.
  const QORMathBox& GetBox();  // round both faces, and the resolution
  const QORListPtrQOREdge& GetBorders();
  bool HaveCommonBorders(QORAutoMidSurfacePairing* iOther);  // it begins where this one ends
  // Stores the pointer only; the group itself is not told.
  void SetFacesGroup(QORAutoMidSurfaceFacesGroup* iGroup) { _FacesGroup = iGroup; }

  // Lists of pairings. What is found is appended.
  using List = QORListPtrQORAutoMidSurfacePairing;
  static void FindPairingsOfFace(const List& iPairings, const QORFace* iFace, List& ioFound, int iType = 0);
  static void GetPairings(const List& iPairings, const QORFace* iFace, List& ioFound, int iType = 0) {
    FindPairingsOfFace(iPairings, iFace, ioFound, iType);
  }
  static void GetPairings(const List& iPairings, const QORListPtrQORFace& iFaces, List& ioFound);
  // Neither nulls nor repeated faces are filtered out. Sides outside 1 to 3 add nothing.
  static void GetFaces(const List& iPairings, QORListPtrQORFace& ioFaces, int iSide);  // 3: of both
  // Either list may be null when only the other side is wanted.
  static void GetFaces(const List& iPairings, QORListPtrQORFace* ioFaces1, QORListPtrQORFace* ioFaces2);
  /// All of the run that have the face. Levels of trust count only under the test level PairingsTL.
  static void GetListOfPairings(QORkyvAutoMidSurfaceContext* iContext, const QORFace* iFace, List& oFound,
                                bool iFirstOnly = false, short iLeastTrust = 0, short iMostTrust = 4);
  // Positions start at 1, as the lists do, and can be used as an index directly.
  static int GetPosition(const List& iPairings, const QORFace* iFace);  // of the first one, 0 = none
  static int GetPosition(const List& iPairings, const QORFace* iOne, const QORFace* iOther);
  /// Turns those whose first face is not among the faces.
  static void OrientPairings(const QORListPtrQORFace& iFaces, const List& ioPairings);

  // Plain pointers that the pairing does not delete. Methods test them for null, and whoever
  // exchanges them must exchange the side ratios and preferences too, as OrientPairings does.
  QORFace *_Face1, *_Face2;
  // Mirror and variable pairings usually leave this at 0 and keep their least distance in _Min, so
  // GetMinDistance is the surer way to ask.
  double _MinDistance = 0;                                                   // as first measured
  // Remains 0 until a ratio is given at creation or the neighbours have been examined.
  double _OffsetDistance = 0;                                                // from a face to the middle
  // A ratio still at 0 is counted as 0.01 in the weight, not as nothing.
  double _MaxFacingRatio = 0, _Side1FacingRatio = 0, _Side2FacingRatio = 0;  // share that has the other opposite
  // The default lies within the default limits of GetListOfPairings, 0 to 4, so a new pairing is
  // found there.
  short _TrustLevel = 4;                                                     // 4 full, 0 no wall
  // Zero means not yet known in each of them, which is what makes the getters of fillet and quasi
  // pairings compute.
  int _BuildableType = NotComputed, _SidePreference = NoSide, _InitialSidePreference = NoSide;
  QORAutoMidSurfaceFacesGroup* _FacesGroup = nullptr;

 protected:
  // Protected, as only the subclasses build on it. It does not check its arguments; the Create
  // functions do that before.
  QORAutoMidSurfacePairing(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast = 0)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, PairingChain), _Face1(iFace1), _Face2(iFace2), _MinDistance(iLeast) {}
  QORAutoMidSurfacePairing(const QORAutoMidSurfacePairing& iOther);

 private:
  bool _SidePreferenceSet = false;
  // Null until GetBox is first called, which tells a box not yet made from one that is empty.
  std::unique_ptr<QORMathBox> _Box;
  QORListPtrQOREdge _Borders;
};

// One distance holds all over, so least, greatest and mean are the same _MinDistance. These
// pairings are the reference from which fillet and quasi neighbours take their thickness.
class QORExport QORAutoMidSurfacePairingExact : public QORAutoMidSurfacePairing {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingExact);

 public:
  QORAutoMidSurfacePairingExact(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                double iDistance, int iMode = 0);
  // The generated copy constructor copies the mode and leaves the rest to the one written for the
  // base. The other kinds clone in the same way.
  QORAutoMidSurfacePairing* Clone() const override { return new QORAutoMidSurfacePairingExact(*this); }
  int GetType() const override { return Exact; }
  double GetMinDistance() const override { return _MinDistance; }
  double GetMaxDistance() const override { return _MinDistance; }
  double GetAverageDistance() const override { return _MinDistance; }
  QORAutoMidSurfacePairingExact* GetAsExact() override { return this; }

  int _PairingMode;  // of QORFacePairingAnalyzerOpe, 0 when it was not asked
};

/// Takes its thickness from the exact pairings beside it.
class QORExport QORAutoMidSurfacePairingFromNeighbours : public QORAutoMidSurfacePairing {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingFromNeighbours);

 public:
  // Neither group nor side influences the result here; only the thickness mode does.
  int GetBuildableType(QORAutoMidSurfaceFacesGroup* iGroup, int iSide = 0, bool iRecompute = false) override;
  // Computes when nothing is known yet or when told to. The group is needed for that, since the
  // preference depends on the other pairings in it.
  int GetSidePreference(QORAutoMidSurfaceFacesGroup* iGroup, bool iRecompute = false) override;
  double GetMinDistance() const override { return _MinDistance; }
  double GetMaxDistance() const override { return _Max; }
  double GetAverageDistance() const override { return _Average; }
  QORAutoMidSurfacePairingFromNeighbours* GetAsFilletOrQuasi() override { return this; }
  void SetBuildableType(int iType, int iThicknessMode = 0) override;
  long ComputeBuildableType() override;
  void ComputeSidePreference(QORAutoMidSurfaceFacesGroup* iGroup) override;
  // Has to run before the building type is asked for, unless SetBuildableType has supplied a mode.
  // Neighbours of other kinds than exact are skipped.
  long ComputeThicknessMode(const List& iNeighbours);

  /// What the exact neighbours say.
  enum ThicknessMode { Unknown, OneThickness, SeveralThicknesses, OneNeighbour, NoNeighbour };
  // Measured on the two faces themselves and not touched by what the neighbours say, which goes
  // into _OffsetDistance.
  double _Max, _Average;
  // As long as this is Unknown, ComputeBuildableType returns E_FAIL.
  int _ThicknessMode = Unknown;

 protected:
  QORAutoMidSurfacePairingFromNeighbours(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                         double iLeast, double iMost, double iMean)
      : QORAutoMidSurfacePairing(iContext, iFace1, iFace2, iLeast), _Max(iMost), _Average(iMean) {}
};

// Adds only its type to the shared behaviour. When it chooses a side, work pairings in the group
// count as well.
class QORExport QORAutoMidSurfacePairingFillet : public QORAutoMidSurfacePairingFromNeighbours {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingFillet);

 public:
  using Base = QORAutoMidSurfacePairingFromNeighbours;
  QORAutoMidSurfacePairingFillet(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast,
                                 double iMost, double iMean)
      : Base(iContext, iFace1, iFace2, iLeast, iMost, iMean) {}
  QORAutoMidSurfacePairing* Clone() const override { return new QORAutoMidSurfacePairingFillet(*this); }
  int GetType() const override { return Fillet; }
  QORAutoMidSurfacePairingFillet* GetAsFillet() override { return this; }
};

// Differs from a fillet in the choice of side, where it leaves work pairings out of the count.
class QORExport QORAutoMidSurfacePairingQuasi : public QORAutoMidSurfacePairingFromNeighbours {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingQuasi);

 public:
  using Base = QORAutoMidSurfacePairingFromNeighbours;
  QORAutoMidSurfacePairingQuasi(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast,
                                double iMost, double iMean)
      : Base(iContext, iFace1, iFace2, iLeast, iMost, iMean) {}
  QORAutoMidSurfacePairing* Clone() const override { return new QORAutoMidSurfacePairingQuasi(*this); }
  int GetType() const override { return Quasi; }
  QORAutoMidSurfacePairingQuasi* GetAsQuasi() override { return this; }
};

/// The distance changes between two measured values.
class QORExport QORAutoMidSurfacePairingWithRange : public QORAutoMidSurfacePairing {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingWithRange);

 public:
  // Comes from _Min and not from the inherited _MinDistance, which is filled only from a certain
  // test level on.
  double GetMinDistance() const override { return _Min; }
  double GetMaxDistance() const override { return _Max; }
  double GetAverageDistance() const override { return _Average; }
  QORAutoMidSurfacePairingWithRange* GetAsMirrorOrVariable() override { return this; }

  // Kept as given: the constructor does not check that the mean lies between the other two.
  double _Min, _Max, _Average;

 protected:
  QORAutoMidSurfacePairingWithRange(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                    double iLeast, double iMost, double iMean);
};

// The middle is the stored plane itself, so neither an offset nor a side is needed to build it.
class QORExport QORAutoMidSurfacePairingMirror : public QORAutoMidSurfacePairingWithRange {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingMirror);

 public:
  QORAutoMidSurfacePairingMirror(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast,
                                 double iMost, double iMean, const QORMathPlane& iPlane);
  QORAutoMidSurfacePairing* Clone() const override { return new QORAutoMidSurfacePairingMirror(*this); }
  int GetType() const override { return Mirror; }
  // Hides whatever _SidePreference holds, because the middle does not start from one of the faces.
  int GetSidePreference(QORAutoMidSurfaceFacesGroup*, bool = false) override { return NoSide; }
  QORAutoMidSurfacePairingMirror* GetAsMirror() override { return this; }

  QORMathPlane _MirrorPlane;
};

// Built with a variable offset, for which no single side is preferred. It carries a fillet mark
// besides, as its type stays Variable either way.
class QORExport QORAutoMidSurfacePairingVariable : public QORAutoMidSurfacePairingWithRange {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingVariable);

 public:
  QORAutoMidSurfacePairingVariable(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2,
                                   double iLeast, double iMost, double iMean, short iIsFillet);
  QORAutoMidSurfacePairing* Clone() const override { return new QORAutoMidSurfacePairingVariable(*this); }
  int GetType() const override { return Variable; }
  // Gives NoSide even after SetSidePreference, which changes only the stored field.
  int GetSidePreference(QORAutoMidSurfaceFacesGroup*, bool = false) override { return NoSide; }
  QORAutoMidSurfacePairingVariable* GetAsVariable() override { return this; }
  virtual short GetIsFillet() const { return _IsFillet; }
  virtual void SetIsFillet(short iYes) { _IsFillet = iYes; }

 private:
  short _IsFillet;
};

// Marked DoNotBuild from the start, with both sides allowed. It keeps the inherited distance
// getters, so its least distance has to be read from _MinDistance.
class QORExport QORAutoMidSurfacePairingWork : public QORAutoMidSurfacePairing {
  QORVUXDeclareMetaClass(QORAutoMidSurfacePairingWork);

 public:
  QORAutoMidSurfacePairingWork(QORkyvAutoMidSurfaceContext* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast);
  QORAutoMidSurfacePairing* Clone() const override { return new QORAutoMidSurfacePairingWork(*this); }
  int GetType() const override { return Work; }
  QORAutoMidSurfacePairingWork* GetAsWork() override { return this; }
};
