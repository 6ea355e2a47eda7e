#pragma once
#include "QORTopAutoFillet.h"

class QORTopFilletAssistantImpl;

/// The smooth skins of a part between its sharp edges, numbered from 1.
class QORExport QORTopFilletAssistantGroupSet {
 public:
  virtual ~QORTopFilletAssistantGroupSet() = default;
  virtual int GetNbGroups() const = 0;
  virtual void GetFacesOfGroup(int iNumber, QORListPtrQORFace& oFaces) const = 0;
};

/// A step of the program below.
class QORExport QORTopFilletAssistantOperation {
 public:
  virtual ~QORTopFilletAssistantOperation() = default;
  /// Puts the faces of a group on the stack.
  virtual bool IsLoadGroup(int& oGroup) const = 0;
  /// Takes so many entries, rounds the edges among their faces, and puts all of them back as one. Steps with the same
  /// number, unless it is 0, are one and the same: it runs once.
  virtual bool IsAutoFillet(int& oCount, int& oNumber) const = 0;
  virtual bool IsMerge(int& oCount) const = 0;  // the same without rounding anything
  // A fillet that leaves an edge sharp counts as failed, but for these:
  virtual bool IsFinalMergedGroupFillet() const = 0;  // it runs when one before it has failed
  virtual bool IsFinalFillet() const = 0;             // it runs in any case
};

/// What to round together, and in which order: a program for a stack of face sets.
class QORExport QORTopFilletAssistantOperationSet {
 public:
  virtual ~QORTopFilletAssistantOperationSet() = default;
  virtual int GetNbOperations() const = 0;
  virtual const QORTopFilletAssistantOperation& GetOperation(int iRank) const = 0;  // from 1
};

/// Proposes in which order to round the sharp edges of a part: where edges of both kinds meet in one corner, or fillets
/// come close to each other, some go first. It takes the options of the automatic fillet, but rounds nothing itself.
///
///   std::unique_ptr<QORTopFilletAssistant> assistant(QORCreateTopFilletAssistant(factory, data, part, 5, 5));
///   assistant->Run();
///   std::unique_ptr<QORTopFilletAssistantGroupSet> groups(assistant->GetFilletAssistantGroupSet());
///   std::unique_ptr<QORTopFilletAssistantOperationSet> steps(assistant->GetFilletAssistantOperationSet());
///
/// Its records replay as the automatic fillet with the same inputs.
class QORExport QORTopFilletAssistant : public QORTopAutoFillet {
  QORVUXDeclareMetaClass(QORTopFilletAssistant);

 public:
  QORTopFilletAssistant(QORGeoFactory* iFactory, const QORTopData& iData, QORTopFilletAssistantImpl* iImplementation);
  const QORString* GetOperatorId() override { return GetDefaultOperatorId(); }
  static const QORString* GetDefaultOperatorId();
  // The results of a run, the caller's from then on: a second call gives null.
  virtual QORTopFilletAssistantOperationSet* GetFilletAssistantOperationSet();
  virtual QORTopFilletAssistantGroupSet* GetFilletAssistantGroupSet();

 private:
  QORTopFilletAssistantImpl& _implementation;
};

QORExport QORTopFilletAssistant* QORCreateTopFilletAssistant(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iBody, double iConvexRadius,
                                                             double iConcaveRadius);

/// An automatic fillet that works in the order which the assistant proposes: each step goes on from the body of the one
/// before, and one that fails costs the others nothing.
class QORExport QORTopMetaAutoFillet : public QORTopQWTAutoFillet {
  QORVUXDeclareMetaClass(QORTopMetaAutoFillet);

 public:
  using QORTopQWTAutoFillet::QORTopQWTAutoFillet;

 private:
  QORDeclareRecord();
};

/// With the options of another one, if any.
QORExport QORTopAutoFillet* QORCreateTopMetaAutoFillet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       double iConvexRadius, double iConcaveRadius,
                                                       const QORTopAutoFilletImpl* iOptions = 0);
