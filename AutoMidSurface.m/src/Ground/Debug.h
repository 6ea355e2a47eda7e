#pragma once
#include "AutoMidSurface/Objects.h"
#include "Base/Text.h"

class QORMathOBB;
class QORMathPoint;
class QORMathVector;

/// Traces, texts and coloured bodies for the eyes of a developer. Nothing here changes what the run builds; bodies that
/// it makes are the caller's.
class QORExport QORAutoMidSurfaceDebug {
 public:
  using Color = const short[3];  // red, green, blue from 0 to 15
  static Color Black, White, Grey, Yellow, Pink, Red, Purple, Orange, Green, Blue, LightBlue, LightYellow;

  void SetContext(QORkyvAutoMidSurfaceContext* iContext) { _Context = iContext ? iContext : _Context; }

  // Who is looking.
  static int IsPCSMode();  // variable QORVUX_SHL_PCSMode: silence
  bool IsDebugOn() const;
  bool IsDebugVerbose() const;  // QORVUXDebug=2: bodies between the steps stay, too
  bool IsDebugActive() const;   // also under the test harness
  bool IsDebugFacesGroupsActive() const;
  bool IsDebugBodyAnalyzerActive() const;
  bool IsDebugGraphActive() const;
  bool IsDebugJunctionsActive() const;
  bool IsDebugMMSActive() const;
  bool IsDebugPairingsActive() const;
  bool IsColorizeInputBodyActive() const;

  /// Between two lines of asterisks, when anybody is looking.
  void WriteTitle(const char* iText) const;

  // The failures of all steps, for a breakpoint.
  static long ReturnAbort();
  static long ReturnInvalidArg();
  static long ReturnOutOfMemory();
  static long ReturnPointer();

  // Texts of numbers; "UNKNOWN" for others.
  static const char* BuildResultToString(int iResult);
  static const char* BuildableObjectStatusToString(int iStatus);
  static const char* ConvexityToString(int iConvexity);
  static const char* MacroPatternTypeToString(int iType);
  static const char* PairingTypeToString(int iType);
  static const char* PatternTypeToString(int iType);

  static QORUnicodeString GetObjectName(const QORVUXVirtual* iObject);
  static unsigned GetTag(const QORGeometry* iObject);  // 0 for null

  // Bodies. Without a body the cells make a new one; null when there is nothing to make.
  QORBody* CreateDebugBodyFromCells(const QORListPtrQORCell& iCells, QORBody* ioBody = 0) const;
  QORBody* CreateDebugBody(const QORListPtrQORFace& iFaces, const char* iName = 0, const char* iLabel = 0,
                           const short* iColor = 0) const;
  QORBody* CreateDebugBody(const QORListPtrQOREdge& iEdges, const char* iName = 0, const char* iLabel = 0,
                           const short* iColor = 0) const;
  QORBody* CreateDebugLine(const QORMathPoint& iPoint, const QORMathVector& iDirection, double iLength,
                           QORBody* ioBody = 0, const char* iName = 0, const char* iLabel = 0, const short* iEdge = 0,
                           const short* iStart = 0, const short* iEnd = 0) const;
  QORBody* CreateDebugSegment(const QORMathPoint& iFrom, const QORMathPoint& iTo, QORBody* ioBody = 0,
                              const char* iName = 0, const char* iLabel = 0, const short* iEdge = 0,
                              const short* iStart = 0, const short* iEnd = 0) const;
  QORBody* CreateDebugArrow(const QORMathPoint& iPoint, const QORMathVector& iDirection, double iLength,
                            const char* iName = 0, const char* iLabel = 0, const short* iColor = 0) const;
  QORBody* CreateDebugBox(const QORMathOBB& iBox, const char* iName = 0, const char* iLabel = 0,
                          const short* iColor = 0) const;

  // Colours and notes on what is there.
  static void PutDebugText(QORCell* ioCell, QORBody* iBody, const char* iText, const short* iColor);
  static void ColorBody(QORBody* ioBody, const short* iFaces, const short* iEdges, const short* iVertices);
  /// A colour for each wall on both its sides, white where skins meet, yellow for the rims, red for their outline.
  static void ColorizeInputBody(const QORAutoMidSurfaceGraph* iGraph, const QORListPtrQORFace& iRims,
                                const QORListPtrQORFace& iOtherRims);
  static void ColorFacesWithMidSurfaceAttr(QORBody* ioBody);  // green where a thickness is known, red elsewhere

 private:
  QORBody* Finish(QORBody* ioBody, const QORListPtrQORCell& iCells, const char* iName, const char* iLabel,
                  const short* iColor) const;
  QORkyvAutoMidSurfaceContext* _Context = nullptr;
};
