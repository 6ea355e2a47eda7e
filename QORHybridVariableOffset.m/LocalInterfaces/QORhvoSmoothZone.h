#pragma once
#include <functional>

#include "QORhvoSubBodyOffset.h"

/// Areas that are offset for themselves and joined: they go on smoothly in each other. Where they meet another zone at
/// a sharp edge, both grow until they cross, and then cut each other.
class QORhvoSmoothZone : public QORhvoAlgoElt {
 public:
  explicit QORhvoSmoothZone(QORhvoHybridVariableOffsetContext* iContext)
      : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoHybridVariableOffsetContext::SthZone)) {}
  ~QORhvoSmoothZone() override;
  void AddSubBody(QORhvoSubBodyOffset* iArea) { QORhvoNeeded(iArea)->_SmoothZone = this; }
  std::vector<QORhvoSubBodyOffset*> GetSubBodies() const;  // those to offset, newest first

  /// A sharp edge to another zone.
  struct Contact {
    QORBody* wire;
    double extrapolation;  // how far this zone has to grow there
    int convexity;         // 1, -1; others: it changes
    QORhvoSmoothZone* neighbour;
  };
  void SetExtrapolationData(std::vector<Contact> iContacts) { _Contacts = std::move(iContacts); }
  bool HasNeighbours() const { return !_Contacts.empty(); }
  /// The joined body of all areas, and its faces beside variable ones that move by one value.
  void SetSewnSurface(QORBody* iBody, const QORListPtrQORFace& iConstraintFaces);
  QORBody* GetSewnSurfaceBody() const { return _SewnSurfaceBody; }
  const QORListPtrQORFace& GetConstraintFaces() const { return _ConstraintFaces; }
  QORVUXJournalList* GetLocalBaseSurfaceJournal() const { return _LocalBaseSurfaceJournal.get(); }

  // Steps.
  void PrepareOffset();
  void CreateConnectedConstantSubBodies();
  void RunJoin();
  void RunSplit();
  void TransferJournals(QORVUXJournalList* ioJournal) const;

  QORBody* GetAssembleResultBody() const { return _AssembleResultBody; }
  QORBody* GetResult() const { return _SplitResultBody ? _SplitResultBody : _AssembleResultBody; }
  bool IsCut() const { return _SplitResultBody && _SplitResultBody != _AssembleResultBody; }
  int GetChildState() const;  // 0 no area is a part of another; else 1, or 2 with constant and variable ones
  /// The edges of a body, made from this zone, that come from its contact with another one.
  void GetContactEdges(const QORhvoSmoothZone* iOther, QORBody* iBody, QORListPtrQORCell& oEdges) const;
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

 private:
  friend class QORhvoSmoothZoneSplitter;
  QORhvoHybridVariableOffsetContext& Main() const { return *GetContext()->GetAsHybridVariableOffsetContext(); }
  void ComputeLocalBaseSurface();
  void ExtrapolateLocalBaseSurface();

  QORBody *_AssembleResultBody = nullptr, *_SplitResultBody = nullptr;
  QORBody *_LocalBaseSurface = nullptr, *_SewnSurfaceBody = nullptr;
  std::unique_ptr<QORVUXJournalList> _JoinJournal, _SplitJournal, _LocalBaseSurfaceJournal;
  QORListPtrQORFace _ConstraintFaces;
  std::vector<Contact> _Contacts;
};

/// Ranks from 0 in sets that are connected, each set in order.
std::vector<std::vector<int>> QORhvoGetConnectedSets(int iCount, const std::function<bool(int, int)>& iAreConnected);

class QORhvoConstraintsComputerIntermediary;

/// Divides the areas into zones and prepares these.
class QORhvoSmoothZonesCreator {
 public:
  explicit QORhvoSmoothZonesCreator(QORhvoHybridVariableOffsetContext& iContext) : _context(iContext) {}
  void Run(const QORhvoConstraintsComputerIntermediary& iOfAllAreas);

 private:
  void CreateZones(const std::vector<QORhvoSubBodyOffset*>& iAreas, bool iSmooth);
  QORhvoHybridVariableOffsetContext& _context;
};

/// Cuts a zone by one of its neighbours.
class QORhvoSmoothZoneSplitter : public QORhvoAlgoElt {
 public:
  QORhvoSmoothZoneSplitter(QORhvoSmoothZone* iZoneToCut, const QORhvoSmoothZone* iCuttingZone, int iConvexity,
                           bool iNoExtrapolation);
  /// A cut that fails leaves the body as it is and a warning.
  void Run(QORBody*& ioBody);
  void Dump(QORVUXOutput& ioOut, short iLevel = 1) const override;

  QORhvoSmoothZone* const _ZoneToCut;
  const QORhvoSmoothZone* const _CuttingZone;
  int _ConvexityContact;  // 2: it changes along the contact
  bool _NoExtrapolationCase;
};
