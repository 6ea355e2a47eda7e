#pragma once
// What the steps of one run share: tolerances, progress, interruption, and the elements that the steps leave for each
// other.
#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "Base/Text.h"
#include "Base/TopData.h"
#include "Persistence/PersistentCell.h"

class QORExtTopOperator;
class QORMathStream;
class QORMidSurfaceJunctionSolverContext;
class QORPersistentCellInfra;
class QORPersistentExtTopOperator;
class QORSoftwareConfiguration;
class QORTolerance;
class QORTopOperator;
class QORVUXProgressBar;
class QORkyvChainMaster;
class QORkyvContext;
class QORkyvLumoContext;
class QORkyvModifyFaceContext;
class QORkyvPersistentContext;
class QORkyvRedoDraftContext;
class QORkyvRemoveDraftContext;
class QORkyvRemoveFaceContext;
class QORkyvSingleModifyFaceContext;
class QORkyvStreamableAlgoElt;
class QORkyvSweepableElementContext;
class QORkyvTransformFaceContext;
class QORkyvVariationalTransformCellContext;

class QORExport QORkyvContext : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORkyvContext);

 public:
  QORkyvContext(QORGeoFactory* iFactory, QORExtTopOperator* iOperator, QORSoftwareConfiguration* iConfiguration = 0,
                short = 1);
  ~QORkyvContext() override;
  QORkyvContext(const QORkyvContext&) = delete;

  // Itself as another kind of context, or null.
  virtual QORkyvPersistentContext* CastToPeristentContext() { return nullptr; }
  virtual QORkyvLumoContext* CastToLumoContext() { return nullptr; }
  virtual QORkyvTransformFaceContext* CastToTransformFaceContext() { return nullptr; }
  virtual QORkyvRemoveFaceContext* CastToRemoveFaceContext() { return nullptr; }
  virtual QORkyvVariationalTransformCellContext* CastToVariationalTransformCellContext() { return nullptr; }
  virtual QORkyvSingleModifyFaceContext* CastToSingleModifyFaceContext() { return nullptr; }
  virtual QORkyvModifyFaceContext* CastToModifyFaceContext() { return nullptr; }
  virtual QORkyvRemoveDraftContext* CastToRemoveDraftContext() { return nullptr; }
  virtual QORkyvRedoDraftContext* CastToRedoDraftContext() { return nullptr; }
  virtual QORkyvSweepableElementContext* CastTokyvSweepableElementContext() { return nullptr; }
  virtual QORMidSurfaceJunctionSolverContext* CastToMidSurfaceJunctionSolverContext() { return nullptr; }

  /// Whether the run is to stop. Checkpoint -1: one without a number.
  virtual bool IsInterrupted(short, int iCheckpoint, const char* iSource);
  virtual QORTopData* GetTopData() { return &_data; }
  virtual void ComputeSoftwareConfiguration();  // takes that of the operator when none was given
  virtual void Dump(QORVUXOutput& ioOut) const;

  QORGeoFactory* GetFactory(short = 1) const { return _factory; }
  QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _data.GetSoftwareConfiguration(); }
  QORExtTopOperator* GetExtTopOperator() const { return _operator; }

  double GetRelativeFactor() const;
  double GetLengthTolerance() const;     // the resolution of the model
  double GetNumericTolerance() const;    // of ratios
  double GetParameterTolerance() const;  // of curves and surfaces
  double GetAngularTolerance() const;
  double GetDirectionTolerance() const;                // between unit vectors
  short GetTraceLevel() const { return _traceLevel; }  // 0 none, 1 names, 2 details
  void SetTraceLevel(short iLevel) { _traceLevel = iLevel; }

  // Progress of the run.
  /// False: stop. Without a total it only asks.
  bool SetProgress(double iValue, double iTotal, short = 0, int iCheckpoint = -1, const char* iText = 0);
  double GetProgress() const;  // percent
  bool HasOwnProgress() const { return false; }
  /// A range of the run in percent for a step, or for an operator that the step runs; (0, 0) passes interruption only.
  /// The caller releases it.
  QORVUXProgressBar* CreateAChildProgressBar(double iFrom, double iTo, QORTopOperator* ioChild = 0);
  void SetInterruptionRequested(short iYes) { _interrupted |= iYes != 0; }  // stays
  short GetInterruptionRequested(short = 0) const { return _interrupted; }

  // Elements, a chain for each kind.
  void AddChain(QORkyvChainMaster* iChain);       // taken over
  QORkyvChainMaster* GetChain(int iIndex) const;  // from 0, or null
  void CreateAllReps(const char*) {}              // there is no display

 protected:
  void DeleteChains();

 private:
  friend class QORPersistentExtTopOperator;
  QORVUXProgressBar* GetBar() const;  // or null

  QORGeoFactory* _factory;
  QORExtTopOperator* _operator;
  QORTopData _data;
  std::vector<std::unique_ptr<QORkyvChainMaster>> _chains;
  short _traceLevel = 0;
  bool _interrupted = false;
};

/// Context of a run on bodies with names.
class QORExport QORkyvPersistentContext : public QORkyvContext {
  QORVUXDeclareMetaClass(QORkyvPersistentContext);

 public:
  /// Without an operator it makes names of its own.
  explicit QORkyvPersistentContext(QORGeoFactory* iFactory, QORPersistentExtTopOperator* iOperator = 0,
                                   QORSoftwareConfiguration* iConfiguration = 0, short = 1);
  explicit QORkyvPersistentContext(QORBody* iBody, QORPersistentExtTopOperator* iOperator = 0,
                                   QORSoftwareConfiguration* iConfiguration = 0, short = 1);
  ~QORkyvPersistentContext() override;
  QORkyvPersistentContext* CastToPeristentContext() override { return this; }

  virtual void SetBestResultPersistentBody(QORPersistentBody* iBody);  // the result of a run that fails later
  virtual void WriteMultiInputData(QORMathStream& ioStream);
  virtual void ReadMultiInputData(QORMathStream& ioStream);
  virtual QORkyvStreamableAlgoElt* GetInputDataObject();  // an empty element outside all chains; the caller's

  QORPersistentCellInfra& GetPersistentCellInfra() const { return *_infra; }
  QORPersistentExtTopOperator* GetPersistentExtTopOperator() const { return _persistent; }
  QORBody* GetInputBody() const;  // the first one
  QORPersistentBody* GetBestResultPersistentBody() const { return _best; }
  void CreateAllRepsOutPut(const char*) {}

  // All streamable elements of the chains; each is read back by an empty one.
  void WriteElements(QORMathStream& ioStream) const;
  void ReadElements(QORMathStream& ioStream, const std::function<QORkyvStreamableAlgoElt*()>& iCreate);

  /// Removes it with its kernel body, unless it is input, result or kept; the pointer is nulled in any case.
  void MyRemoveBodyWithCheck(QORPersistentBody*& ioBody);
  void AddKeptBody(QORPersistentBody* iBody);
  void AddKeptBody(QORBody* iBody);
  void PutNameAndColorOnInternalPBody(QORPersistentBody* iBody, const QORUnicodeString& iName, int iRed, int iGreen,
                                      int iBlue, int, int);  // -1 = none

 private:
  QORPersistentExtTopOperator* _persistent;
  std::unique_ptr<QORPersistentCellInfra> _own;
  QORPersistentCellInfra* _infra;
  QORBody* _input = nullptr;
  QORPersistentBody* _best = nullptr;
  std::unordered_set<const QORBody*> _kept;
};

class QORkyvAlgoElt;

/// Owns the elements of one kind, in order of creation.
class QORExport QORkyvChainMaster {
 public:
  QORkyvChainMaster(short = 0, short = 1, const char* iName = "") : _name(iName ? iName : "") {}
  ~QORkyvChainMaster() { DeleteAllObjects(); }
  QORkyvChainMaster(const QORkyvChainMaster&) = delete;
  const char* GetName() const { return _name.c_str(); }
  int GetNumberOfElements() const { return int(_elements.size()); }
  QORkyvAlgoElt* GetElement(int iRank) const;  // from 1, or null
  int GetLastNumber() const { return _lastNumber; }
  void DeleteAllObjects();

 private:
  friend class QORkyvAlgoElt;
  friend QORExport QORkyvAlgoElt* NextElt(QORkyvChainMaster* iChain, QORkyvAlgoElt* iPrevious);
  std::string _name;
  std::vector<QORkyvAlgoElt*> _elements;  // by ascending number
  int _lastNumber = 0;
};

/// The element after another one, the first one after null; null at the end.
QORExport QORkyvAlgoElt* NextElt(QORkyvChainMaster* iChain, QORkyvAlgoElt* iPrevious = 0);

/// Something that a step finds out and later steps use.
class QORExport QORkyvAlgoElt : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORkyvAlgoElt);

 public:
  explicit QORkyvAlgoElt(QORkyvContext* iContext, QORkyvChainMaster* iChain = 0);  // the chain owns it
  ~QORkyvAlgoElt() override;
  QORkyvAlgoElt(const QORkyvAlgoElt&) = delete;
  virtual void DumpObj(QORVUXOutput& ioOut, short, short) const;
  virtual short CheckValid(short) { return 1; }
  virtual QORkyvStreamableAlgoElt* GetAskyvStreamableAlgoElt() { return nullptr; }
  int GetNumber() const { return _number; }  // in its chain from 1, never given twice; 0 without a chain
  QORkyvContext* GetContext() const { return _context; }

 private:
  friend class QORkyvChainMaster;
  QORkyvContext* _context;
  QORkyvChainMaster* _chain;
  int _number = 0;
};

/// An element that goes into records.
class QORExport QORkyvStreamableAlgoElt : public QORkyvAlgoElt {
  QORVUXDeclareMetaClass(QORkyvStreamableAlgoElt);

 public:
  explicit QORkyvStreamableAlgoElt(QORkyvPersistentContext* iContext, QORkyvChainMaster* iChain = 0, short = 1);
  virtual void Stream(QORMathStream&) {}
  /// Reads a block and appends it through the operator.
  virtual void UnStream(QORMathStream&, QORGeoFactory*, QORTopOperator*) {}
  QORkyvStreamableAlgoElt* GetAskyvStreamableAlgoElt() override { return this; }
  QORkyvPersistentContext* GetPersistentContext() const { return _persistent; }
  void PutNameOnBody(QORPersistentBody* iBody, const char* iName);
  void PutNameOnBodies(const QORListPtrQORPersistentBody& iBodies, const char* iName);

 private:
  QORkyvPersistentContext* _persistent;
};

/// Prints an object's class name and number into a dump: out << QORkyvObjName(arc). Null prints nothing.
class QORExport QORkyvObjName {
 public:
  explicit QORkyvObjName(const QORVUXVirtual* iObject, int = 4, int = 0x10000) : _object(iObject) {}
  friend QORExport QORVUXOutput& operator<<(QORVUXOutput& ioOut, const QORkyvObjName& iName);

 private:
  const QORVUXVirtual* _object;
};
