#pragma once
#include <cstdint>

#include "Base/CellLists.h"
#include "Base/Export.h"
#include "Base/ObjectModel.h"

class QORError;
class QORExtTopOperator;
class QORLaw;
class QORSurface;
class QORVUXOutput;

/// Root of the working objects of a run.
class QORExport QORTopRibObject : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORTopRibObject);

 public:
  virtual void Dump(QORVUXOutput& ioOut);  // class name and tag
  virtual void Display() {}
  virtual void Check() {}
  virtual QORBody* GetLumoBodyVUX() { return nullptr; }  // the body behind it
  virtual void ThrowIfInterrupted();                     // when the master operator was told to stop
  virtual void NotifyProblem(QORError* iError);          // writes it to the trace; the error stays the caller's
  [[noreturn]] virtual void RIBThrow_InvInput();
  [[noreturn]] virtual void RIBThrow_BadTopo();

  int GetTag() const { return _tag; }
  /// The operator whose progress, interruption and warnings are those of the run.
  void SetMasterOperator(QORExtTopOperator* iOperator) { _master = iOperator; }
  QORExtTopOperator* GetMasterOperator() const { return _master; }

  // The object as another type, or null. Edge curves, drafted and offset surfaces count as what they are.
  static QOREdge* ConvertToEdge(QORGeometry* iObject);
  static QORFace* ConvertToFace(QORGeometry* iObject);
  static QORWire* ConvertToWire(QORGeometry* iObject);
  static QORShell* ConvertToShell(QORGeometry* iObject);
  static QORSurface* ConvertToSurface(QORGeometry* iObject);
  static QORLaw* ConvertToLaw(QORGeometry* iObject);

  static bool StillExists(QORTopRibObject* iObject);  // safe on an address whose object has gone
  /// An ordinary error is flushed, its pointer nulled: true. Any other is left for the caller to raise: false.
  static bool FilteredFlush(QORError*& ioError);
  /// Tags restart at 1, unless a run of a higher level is open: 1 mid-surface, 2 single run, 3 run of several runs.
  static void ResetMaxTag(int iLevel);
  static void ResetMinOperatorLevelForReset();  // the run that was opened last ends

  ~QORTopRibObject() override;

 protected:
  QORTopRibObject();
  QORTopRibObject(const QORTopRibObject& iOther);
  QORTopRibObject& operator=(const QORTopRibObject&) { return *this; }

 private:
  const int _tag;
  QORExtTopOperator* _master = nullptr;
};

QORDeclareListPtr(QORTopRibObject);

/// One that writes traces.
class QORExport QORTopRibTraceObject : public QORTopRibObject {
  QORVUXDeclareMetaClass(QORTopRibTraceObject);

 public:
  /// "#t" prints this object, "#o" all listed ones: class name and tag. Level 0 is always written, 1 and more for those
  /// who look closer.
  void Trace(const char* iText, const QORListPtrQORTopRibObject* iObjects = 0, int iLevel = 0);

 protected:
  virtual const char* GetTraceName() const;
};

/// A colour for displays: red, green, blue from 0 to 15.
class QORExport QORAutoBaseColor {
 public:
  QORAutoBaseColor(int iRed = 0, int iGreen = 0, int iBlue = 0, int iFourth = 0)
      : _components{iRed, iGreen, iBlue, iFourth} {}
  int& operator[](int iIndex) { return _components[iIndex]; }  // from 0
  int operator[](int iIndex) const { return _components[iIndex]; }

 private:
  int _components[4];
};
