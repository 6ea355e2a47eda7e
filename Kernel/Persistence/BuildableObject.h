#pragma once
// Objects that are built one from the other, in an order that nobody needs to know: a constructor declares which
// objects it waits for, the builder finds the order.
//
//   void RibConstructor::DeclareExpectations() { SetExpecting(_leftWall); SetExpecting(_rightWall); }
//   void RibConstructor::ConstructBuildableObject(context, journal) { …; SetBuilt(); }   // or SetFailure
//
//   QORAutoBaseObjectBuilder builder(oracle, context, true);
//   builder.AppendObjects(objects, groupSizes);
//   builder.Run();
#include <atomic>
#include <memory>
#include <vector>

#include "Base/Thread.h"
#include "Persistence/Oracle.h"

class QORAutoBaseBuildableObject;
class QORAutoBaseConstructor;
class QORAutoBaseObjectBuilder;
class QORBuildBoard;
class QORAutoOpConstructionContext;
class QORPersistentCellsJournal;

QORDeclareListPtr(QORAutoBaseBuildableObject);
QORDeclareListPtr(QORAutoBaseConstructor);

/// What constructors work with; one for each thread.
class QORExport QORAutoBaseConstructionContext : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseConstructionContext);

 public:
  explicit QORAutoBaseConstructionContext(QORTopOracle* iOracle, QORAutoBaseThreadContext* iContext = 0);
  QORAutoBaseThreadContext* GetThreadContext() const { return _context; }  // its own when none was given
  virtual QORAutoOpConstructionContext* GetAsAutoOpConstructionContext() { return nullptr; }

 private:
  std::unique_ptr<QORAutoBaseThreadContext> _own;
  QORAutoBaseThreadContext* _context;
};

class QORExport QORAutoBaseBuildableObject : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseBuildableObject);

 public:
  enum Status {
    Built = 0,
    Expecting = 1,   // waits for others
    Buildable = 2,   // waits for its turn
    Failure = 3,     // was tried in vain
    Unbuildable = 4  // what it waits for was not built
  };

  explicit QORAutoBaseBuildableObject(QORTopOracle* iOracle);
  ~QORAutoBaseBuildableObject() override;

  virtual void FreeUselessDataAfterConstruction() {}
  virtual double GetBuildCostEstimation() { return 1; }
  virtual void OnFailure() {}
  virtual bool IsNeededForSewing() { return true; }

  int GetStatus() const { return _status; }
  void SetConstructor(QORAutoBaseConstructor* iConstructor);  // taken over
  QORAutoBaseConstructor* GetConstructor() const { return _constructor; }
  void UseWaitConstructor(const QORListPtrQORAutoBaseBuildableObject& iObjects);  // built once these are
  void UseFailureConstructor();                                                   // never built
  void DumpConstructor(QORVUXOutput& ioOut);

 private:
  friend class QORAutoBaseConstructor;
  friend class QORBuildSchedule;
  std::atomic<int> _status{Buildable};
  std::atomic<QORAutoBaseConstructor*> _constructor{nullptr};
  std::vector<std::unique_ptr<QORAutoBaseConstructor>> _all;  // former ones, too: they may still be at work
  bool _claimed = false;                                      // somebody declares or builds it
};

class QORExport QORAutoBaseConstructor : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseConstructor);

 public:
  explicit QORAutoBaseConstructor(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}

  /// The work. It ends with SetBuilt or SetFailure. The journal may be null.
  virtual void ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                        QORPersistentCellsJournal* ioJournal) = 0;
  virtual void DeclareExpectations() {}
  /// Another way to build the object after this one has failed, or null. Constructors for further objects may be added;
  /// each names its object and takes its place there unless that is built already.
  virtual QORAutoBaseConstructor* CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor& ioFurther);
  /// Asked when objects wait for each other in a circle: whether this one is the one to give way.
  virtual bool IsGeneratingAnExpectingCycle(const QORListPtrQORAutoBaseBuildableObject& iCycle,
                                            QORListPtrQORAutoBaseBuildableObject& ioClosing);
  virtual const char* GetClassDesc() { return GetClassName(); }

  void SetBuildableObject(QORAutoBaseBuildableObject* iObject) { _object = iObject; }
  QORAutoBaseBuildableObject* GetBuildableObject() const { return _object; }
  void SetExpecting(QORAutoBaseBuildableObject* iObject);
  void SetExpecting(const QORListPtrQORAutoBaseBuildableObject& iObjects);
  /// Whether the object waits for this one's, over at most so many steps.
  bool WouldExpectingLinkCreationCreateACycle(QORAutoBaseBuildableObject* iObject, int iDepth) const;
  // The last verdict counts; one that is given while declaring spares the work.
  void SetBuilt() { _verdict = QORAutoBaseBuildableObject::Built; }
  void SetFailure() { _verdict = QORAutoBaseBuildableObject::Failure; }

 private:
  friend class QORAutoBaseBuildableObject;
  friend class QORBuildSchedule;
  QORAutoBaseBuildableObject* _object = nullptr;
  std::vector<QORAutoBaseBuildableObject*> _expected;
  int _verdict = -1;
  bool _declared = false;
};

/// Builds objects, group after group, each once all that it waits for is built. A failure costs the others nothing.
class QORExport QORAutoBaseObjectBuilder : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseObjectBuilder);

 public:
  /// iSingle: the only builder; else several run in threads of their own and share what they wait for.
  QORAutoBaseObjectBuilder(QORTopOracle* iOracle, QORAutoBaseConstructionContext* iContext, bool iSingle);
  ~QORAutoBaseObjectBuilder() override;

  void AppendObjects(const QORListPtrQORAutoBaseBuildableObject& iObjects, const QORRawCollint& iGroupSizes);
  void SetObjectsForBuildCostComputation(const QORListPtrQORAutoBaseBuildableObject& iObjects);
  void SetPersistentCellsJournal(QORPersistentCellsJournal* ioJournal) { _journal = ioJournal; }
  void SetProgressBar(QORAutoBaseProgressBar* iBar, int iStep);
  void Run();
  /// Objects that the builder made itself, for the caller to delete: there are none.
  void GetAllCreatedObjects(QORListPtrQORAutoBaseBuildableObject& ioObjects) const;

 private:
  friend class QORBuildSchedule;
  void Leave(const std::vector<QORAutoBaseBuildableObject*>& iObjects);

  QORAutoBaseConstructionContext* _context;
  bool _running = true;                   // until it has run to its end
  std::shared_ptr<QORBuildBoard> _board;  // what builders in several threads share
  std::vector<std::vector<QORAutoBaseBuildableObject*>> _groups;
  std::vector<QORAutoBaseBuildableObject*> _costs;
  QORPersistentCellsJournal* _journal = nullptr;
  QORAutoBaseProgressBar* _bar = nullptr;
  int _step = 0;
};

class QORExport QORAutoBaseThreadObjectBuilder : public QORVUXThread {
 public:
  explicit QORAutoBaseThreadObjectBuilder(QORAutoBaseObjectBuilder* iBuilder) : _builder(iBuilder) {}
  int Run() override;

 private:
  QORAutoBaseObjectBuilder* _builder;
};
