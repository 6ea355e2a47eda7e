/*
 * Lets applications run and query operators through counted abstract interfaces. Two hierarchies
 * run side by side: the interfaces declare the operations, and the Itf templates implement them
 * layer by layer for a given operator class. The Impl classes at the end join one interface to one
 * operator class and record its parent interface. A call passes from the virtual method through
 * Op(), Top() or Results() to Handled(), the operator itself. The layers add no state of their
 * own, so whatever is set through one interface is set in the operator.
 */
#pragma once
// What every operator offers through its interface, whatever it does. Operations are those of the operator: see
// Base/Operator.h and Topology/Operator.h.
#include <type_traits>

#include "Geometry/GeometryOperator.h"
#include "Harness/Interfaces.h"
#include "Persistence/PersistentOperator.h"
#include "Topology/Operator.h"

// Needed ahead of its definition because IsTopological returns it, while the definition in turn
// needs QORIPGMOperator as a complete base.
class QORIPGMTopOperator;

// A function added here needs an override in QOROperatorItf as well. Without one the Impl classes
// stay abstract, and the new in their CreateFromObject does not compile.
class QORExport QORIPGMOperator : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMOperator);

 public:
  virtual int Run() = 0;
  virtual QORGeoFactory* GetFactory() const = 0;
  virtual const QORString* GetOperatorId() = 0;
  virtual void SetOperatorId(QORString iId) = 0;
  virtual void EnableInterrupt(QORVUXProgressBar::Interrupt iFunction) = 0;
  virtual QORSoftwareConfiguration* GetSoftwareConfiguration() const = 0;
  // No reference is added for the caller: the pointer must not be released unless AddRef was
  // called on it first.
  virtual QORIPGMTopOperator* IsTopological() = 0;  // itself or null
  virtual void DefineFactory(QORGeoFactory* iFactory) = 0;
  virtual unsigned GetSessionIdentifier() = 0;
  virtual void SetWarningMode(QORVUXWarning iMode) = 0;
  virtual QORVUXWarning GetWarningMode() = 0;
  virtual void GetResultStatus(short& oFirst, short& oSecond) const = 0;
  virtual void SetResultStatus(short iFirst, short iSecond) = 0;
  virtual short GetNumberOfReplay() = 0;
  virtual QORExtGeoOperator* GetExtensible(unsigned char iRequire) const = 0;  // 0: null when there is none yet
  virtual long DumpObjects(unsigned iMode, QORechAttribute* iAttribute, QORechSet* ioSet) = 0;
};

class QORExport QORIPGMGeoOperator : public QORIPGMOperator {
  // The id is the whole difference from QORIPGMOperator. Without this line the inherited Id()
  // would answer, and the record of the Impl class would be made under the id of the parent.
  QORVUXDeclareItf(QORIPGMGeoOperator);
};

class QORExport QORIPGMTopOperator : public QORIPGMOperator {
  QORVUXDeclareItf(QORIPGMTopOperator);

 public:
  virtual QORBody* GetResult(QORVUXJournalList* ioJournal) = 0;
  virtual QORBody* GetResult() = 0;
  virtual void SetFreezeMode(QORBodyFreezeMode iMode) = 0;
  virtual QORBodyFreezeMode GetFreezeMode() = 0;
  virtual QORVUXJournalList* GetJournal() = 0;
  virtual void GetInputObjectsForJournal(unsigned char& oComplete, QORListPtrQORIVUXObject& ioObjects,
                                         QORTopCheckJournalType iType, unsigned iMode) = 0;
  virtual unsigned char HasConsistentResult(int& oCount, QORError**& oErrors) const = 0;
  virtual void GetTopData(QORTopData& oData) const = 0;
  // The getter belongs to QORIPGMOperator, the setter begins here: a client that holds only the
  // general interface can read the configuration but not replace it.
  virtual void SetSoftwareConfiguration(QORSoftwareConfiguration* iConfiguration) = 0;
  virtual QORTopOpInError* GetWarning() = 0;
  virtual void AppendWarning(QORVUXDiagnosis* iWarning) = 0;
  virtual void RemoveAllWarning() = 0;
  virtual int BasicCheckJournal(int iLevel, QORVUXOutput* iOut) = 0;
  virtual unsigned char GivesBodyAsResult() const = 0;
  virtual unsigned char GivesValidJournalAsResult(QORVUXJournalList** oJournal) const = 0;
  virtual QORExtTopOperator* GetTopExtensible(unsigned char iRequire) const = 0;
  virtual void CreateManifolds(QORListPtrQORBody& ioBodies, QORBody* iBody, QORVUXJournalList* iFirst,
                               QORVUXJournalList* iSecond) = 0;
  virtual long AppendDeclarativeManifoldAgent(QORDeclarativeManifoldAgent*& ioAgent) = 0;
  virtual QORBody* GetLumoResult(QORVUXJournalList* ioJournal) = 0;
  virtual QORBody* GetLumoResult() = 0;
  virtual QORContextForFastRun* GetContextForFastRun(unsigned char iCreate) = 0;
  virtual void EnableCellTracker(unsigned char iOn) = 0;
  virtual unsigned char IsCellTrackerEnable() = 0;
  virtual QORVUXCellTracker* CreateCellTracker() = 0;
  virtual void SetVoBTool(QORVUXVoBTool* iTool) = 0;
  virtual void GetVoBResults(QORListPtrVUXVoidP& ioResults, unsigned char iMode, unsigned char& oComplete) = 0;
  virtual void SetDRepBehavior(QORPGMDRepBehavior* iBehavior) = 0;
  virtual void SetFailsafeMode(unsigned char iOn) = 0;
  virtual unsigned char GetFailsafeMode() = 0;
  virtual void GetFailsafeDiagnosis(QORListPtrQORVUXDiagnosis& ioDiagnoses) = 0;
  virtual void ReadInputBodies(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioOthers) = 0;
};

/// Operators with several results: each NextResult makes the following GetResult give another one.
class QORExport QORIPGMTopMultiResult : public QORIPGMTopOperator {
  // The position among the results is kept by the operator, not by the interface. Two interfaces
  // of one operator therefore step through the same sequence, and a NextResult on one also moves
  // the other.
  QORVUXDeclareItf(QORIPGMTopMultiResult);

 public:
  virtual int GetNumberOfResults() const = 0;
  virtual void BeginningResult() = 0;
  virtual unsigned char NextResult() = 0;
};

class QORExport QORIPGMDRepOperator : public QORIPGMTopOperator {
  // Has the operations of QORIPGMTopOperator and an id of its own, by which a client can ask
  // whether an operator is of this kind.
  QORVUXDeclareItf(QORIPGMDRepOperator);
};
class QORExport QORIPGMPersistentOperator : public QORIPGMTopOperator {
  QORVUXDeclareItf(QORIPGMPersistentOperator);
};
// Extends the persistent interface and not QORIPGMTopMultiResult, so GetNumberOfResults,
// BeginningResult and NextResult cannot be called through it.
class QORExport QORIPGMPersistentMultiResult : public QORIPGMPersistentOperator {
  QORVUXDeclareItf(QORIPGMPersistentMultiResult);
};

// ------------------------------------------------------------------ for who makes interfaces

/// An interface of an operator has these operations already; it adds its own.
template <class Interface, class Operator>
class QOROperatorItf : public QORVirtualItf<Interface, Operator> {
 public:
  using Frame = QOROperatorItf;
  using QORVirtualItf<Interface, Operator>::QORVirtualItf;

  int Run() override { return Op().Run(); }
  // The const holds for the interface alone: Op() gives a reference to a non-const operator, so
  // const functions here can reach operations that change it.
  QORGeoFactory* GetFactory() const override { return Op().GetFactory(); }
  const QORString* GetOperatorId() override { return Op().GetOperatorId(); }
  void SetOperatorId(QORString iId) override { Op().SetOperatorId(iId); }
  void EnableInterrupt(QORVUXProgressBar::Interrupt iFunction) override { Op().EnableInterrupt(iFunction); }
  QORSoftwareConfiguration* GetSoftwareConfiguration() const override { return Op().GetSoftwareConfiguration(); }
  QORIPGMTopOperator* IsTopological() override {
    // Settled for each Interface at compile time. For QORIPGMGeoOperator this line has to vanish,
    // since the interface does not convert to QORIPGMTopOperator, and the result is null. For
    // QORIPGMDRepOperator it returns the interface itself and the next line is not reached.
    if constexpr (std::is_base_of_v<QORIPGMTopOperator, Interface>) return this;
    return nullptr;
  }
  void DefineFactory(QORGeoFactory* iFactory) override { Op().DefineFactory(iFactory); }
  unsigned GetSessionIdentifier() override { return unsigned(Op().GetSessionIdentifier()); }
  void SetWarningMode(QORVUXWarning iMode) override { Op().SetWarningMode(iMode); }
  QORVUXWarning GetWarningMode() override { return Op().GetWarningMode(); }
  void GetResultStatus(short& oFirst, short& oSecond) const override { Op().GetResultStatus(oFirst, oSecond); }
  void SetResultStatus(short iFirst, short iSecond) override { Op().SetResultStatus(iFirst, iSecond); }
  short GetNumberOfReplay() override { return Op().GetNumberOfReplay(); }
  QORExtGeoOperator* GetExtensible(unsigned char iRequire) const override {
    // An extension that exists is returned whatever iRequire says. When there is none, 0 gives
    // null and any other value goes on to RequireExtensible.
    QORExtGeoOperator* const known = Extension::Of(Op());
    return known || !iRequire ? known : Op().RequireExtensible();
  }
  long DumpObjects(unsigned iMode, QORechAttribute* iAttribute, QORechSet* ioSet) override {
    return Op().DumpObjects(iMode, iAttribute, ioSet);
  }

 protected:
  /// As the base sees it, where the operator has other operations of the same names.
  QORVUXOperator& Op() const { return this->Handled(); }

 private:
  struct Extension : QORVUXOperator {  // operators show theirs to derived classes only
    // Access to a protected member has to be named through the derived class, hence
    // &Extension::GetExtension. The resulting pointer still belongs to the base that declares the
    // member, so it can be applied to any operator, and no Extension is ever created.
    static QORExtGeoOperator* Of(const QORVUXOperator& iOperator) { return (iOperator.*&Extension::GetExtension)(); }
  };
};

// Each layer sets Frame to itself, because QORVUXDeclareItfImpl inherits constructors by way of
// Frame and C++ allows that from a direct base only. If Frame were left as QOROperatorItf here,
// the Impl classes built on this layer would not compile.
template <class Interface, class Operator>
class QORTopOperatorItf : public QOROperatorItf<Interface, Operator> {
 public:
  using Frame = QORTopOperatorItf;
  using QOROperatorItf<Interface, Operator>::QOROperatorItf;

  QORBody* GetResult(QORVUXJournalList* ioJournal) override { return Top().GetResult(ioJournal); }
  QORBody* GetResult() override { return Top().GetResult(); }
  void SetFreezeMode(QORBodyFreezeMode iMode) override { Top().SetFreezeMode(iMode); }
  QORBodyFreezeMode GetFreezeMode() override { return Top().GetFreezeMode(); }
  QORVUXJournalList* GetJournal() override { return Top().GetJournal(); }
  void GetInputObjectsForJournal(unsigned char& oComplete, QORListPtrQORIVUXObject& ioObjects,
                                 QORTopCheckJournalType iType, unsigned iMode) override {
    Top().GetInputObjectsForJournal(oComplete, ioObjects, iType, iMode);
  }
  unsigned char HasConsistentResult(int& oCount, QORError**& oErrors) const override {
    return Top().HasConsistentResult(oCount, oErrors);
  }
  void GetTopData(QORTopData& oData) const override { Top().GetTopData(oData); }
  void SetSoftwareConfiguration(QORSoftwareConfiguration* iConfiguration) override {
    Top().SetSoftwareConfiguration(iConfiguration);
  }
  QORTopOpInError* GetWarning() override { return Top().GetWarning(); }
  void AppendWarning(QORVUXDiagnosis* iWarning) override { Top().AppendWarning(iWarning); }
  void RemoveAllWarning() override { Top().RemoveAllWarning(); }
  int BasicCheckJournal(int iLevel, QORVUXOutput* iOut) override { return Top().BasicCheckJournal(iLevel, iOut); }
  unsigned char GivesBodyAsResult() const override { return Top().GivesBodyAsResult(); }
  unsigned char GivesValidJournalAsResult(QORVUXJournalList** oJournal) const override {
    return Top().GivesValidJournalAsResult(oJournal);
  }
  QORExtTopOperator* GetTopExtensible(unsigned char) const override {  // there is always one
    // The cast is not checked at run time. It relies on the extension of a topological operator
    // being a QORExtTopOperator; an operator class that supplies another kind would break it.
    return static_cast<QORExtTopOperator*>(Top().RequireExtensible());
  }
  void CreateManifolds(QORListPtrQORBody& ioBodies, QORBody* iBody, QORVUXJournalList* iFirst,
                       QORVUXJournalList* iSecond) override {
    Top().CreateManifolds(ioBodies, iBody, iFirst, iSecond);
  }
  long AppendDeclarativeManifoldAgent(QORDeclarativeManifoldAgent*& ioAgent) override {
    return Top().AppendDeclarativeManifoldAgent(ioAgent);
  }
  QORBody* GetLumoResult(QORVUXJournalList* ioJournal) override { return Top().GetLumoResult(ioJournal); }
  QORBody* GetLumoResult() override { return Top().GetLumoResult(); }
  QORContextForFastRun* GetContextForFastRun(unsigned char iCreate) override {
    return Top().GetContextForFastRun(iCreate);
  }
  void EnableCellTracker(unsigned char iOn) override { Top().EnableCellTracker(iOn); }
  unsigned char IsCellTrackerEnable() override { return Top().IsCellTrackerEnable(); }
  QORVUXCellTracker* CreateCellTracker() override { return Top().CreateCellTracker(); }
  void SetVoBTool(QORVUXVoBTool* iTool) override { Top().SetVoBTool(iTool); }
  void GetVoBResults(QORListPtrVUXVoidP& ioResults, unsigned char iMode, unsigned char& oComplete) override {
    Top().GetVoBResults(ioResults, iMode, oComplete);
  }
  void SetDRepBehavior(QORPGMDRepBehavior* iBehavior) override { Top().SetDRepBehavior(iBehavior); }
  void SetFailsafeMode(unsigned char iOn) override { Top().SetFailsafeMode(iOn); }
  unsigned char GetFailsafeMode() override { return Top().GetFailsafeMode(); }
  void GetFailsafeDiagnosis(QORListPtrQORVUXDiagnosis& ioDiagnoses) override {
    Top().GetFailsafeDiagnosis(ioDiagnoses);
  }
  void ReadInputBodies(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioOthers) override {
    Top().ReadInputBodies(ioMain, ioOthers);
  }

 protected:
  // Converts only if Operator derives from QORTopOperator, so an interface joined to the wrong
  // kind of operator is refused when it is compiled. As with Op(), calls see the operations as
  // this base declares them.
  QORTopOperator& Top() const { return this->Handled(); }
};

// Fits only interfaces that extend QORIPGMTopMultiResult; with others the three functions below
// would have nothing to override, which is an error.
template <class Interface, class Operator>
class QORTopMultiResultItf : public QORTopOperatorItf<Interface, Operator> {
 public:
  using Frame = QORTopMultiResultItf;
  using QORTopOperatorItf<Interface, Operator>::QORTopOperatorItf;

  int GetNumberOfResults() const override { return Results().GetNumberOfResults(); }
  void BeginningResult() override { Results().BeginningResult(); }
  unsigned char NextResult() override { return Results().NextResult(); }

 private:
  // Gives access to the result operations, which neither Op() nor Top() needs to know.
  QORTopMultiResult& Results() const { return this->Handled(); }
};

// For operators that nobody has given an interface of their own.

class QORExport QORIPGMOperatorImpl : public QOROperatorItf<QORIPGMOperator, QORVUXOperator> {
  // The first name must be that of the class without Impl, since the macro creates X##Impl. The
  // second must be the interface that the first one extends, because its record becomes the
  // parent.
  QORVUXDeclareItfImpl(QORIPGMOperator, QORIPGMVirtual);
};
class QORExport QORIPGMGeoOperatorImpl : public QOROperatorItf<QORIPGMGeoOperator, QORGeometryOperator> {
  QORVUXDeclareItfImpl(QORIPGMGeoOperator, QORIPGMOperator);
};
class QORExport QORIPGMTopOperatorImpl : public QORTopOperatorItf<QORIPGMTopOperator, QORTopOperator> {
  QORVUXDeclareItfImpl(QORIPGMTopOperator, QORIPGMOperator);
};
class QORExport QORIPGMTopMultiResultImpl : public QORTopMultiResultItf<QORIPGMTopMultiResult, QORTopMultiResult> {
  // Making this record first makes that of QORIPGMTopOperator, which asks for QORIPGMOperator and
  // that for QORIPGMVirtual. Each is a static inside a function, so a parent exists before its
  // child in whatever order the sources are initialized.
  QORVUXDeclareItfImpl(QORIPGMTopMultiResult, QORIPGMTopOperator);
};
class QORExport QORIPGMDRepOperatorImpl : public QORTopOperatorItf<QORIPGMDRepOperator, QORDRepOperator> {
  // The record is tied to the class of QORDRepOperator through Wrapped. The cast in Handled() is
  // unchecked and rests on this: the interface may be made only for objects of that class or of
  // one derived from it.
  QORVUXDeclareItfImpl(QORIPGMDRepOperator, QORIPGMTopOperator);
};
class QORExport QORIPGMPersistentOperatorImpl
    : public QORTopOperatorItf<QORIPGMPersistentOperator, QORPersistentOperator> {
  QORVUXDeclareItfImpl(QORIPGMPersistentOperator, QORIPGMTopOperator);
};
// Built on QORTopOperatorItf although the operator has several results: the interface does not
// declare the functions that QORTopMultiResultItf overrides.
class QORExport QORIPGMPersistentMultiResultImpl
    : public QORTopOperatorItf<QORIPGMPersistentMultiResult, QORPersistentMultiResult> {
  QORVUXDeclareItfImpl(QORIPGMPersistentMultiResult, QORIPGMPersistentOperator);
};
