#pragma once
// Names, colours and notes on bodies and cells, and checks for the eyes of a developer. None has an effect on geometry;
// names and notes are saved with the model.
#include "Base/Text.h"
#include "Geometry/Attributes.h"
#include "Maths/PointVector.h"
#include "Topology/AnyCells.h"
#include "Topology/Body.h"

class QORTopOpInError;
class QORVUXOutput;

/// A text on a body, its name, or on a cell.
class QORExport QORNoteAttribute : public QORVUXStreamAttribute {
  QORVUXDeclareMetaClass(QORNoteAttribute);
  QORDeclareAttribute();

 public:
  explicit QORNoteAttribute(const QORUnicodeString& iText = "", const QORUnicodeString& iKind = "")
      : _text(iText), _kind(iKind) {}
  const QORUnicodeString& GetText() const { return _text; }
  const QORUnicodeString& GetKind() const { return _kind; }
  void Stream(QORVUXStream& ioStream) const override;
  void UnStream(QORVUXStream& ioStream) override;

 private:
  QORUnicodeString _text, _kind;
};

QORExport void QORBodyPutName(QORBody* ioBody, const QORUnicodeString& iName);
QORExport QORUnicodeString QORPGMBodyGetName(QORBody* iBody);  // empty when it has none
inline void QORPGMBodyPutName(QORBody* ioBody, const QORUnicodeString& iName) { QORBodyPutName(ioBody, iName); }

class QORExport QORTopBodyTools {
 public:
  static void Inactivate(QORBody* ioBody);  // hidden from displays
};

class QORExport QORkyvUtilDebug {
 public:
  static void PutNameAndColorOnBody(QORBody* ioBody, const QORUnicodeString& iName, int iRed = -1, int iGreen = -1,
                                    int iBlue = -1, int = 0, int = -1, int = -1);  // -1: no colour
  static void PutColorOnCellDim(QORBody* ioBody, int iDimension, int iRed, int iGreen, int iBlue);
  static void PutAnnotationOnCell(QORCell* ioCell, const QORUnicodeString& iText, const char* iKind);
  static void PutAnnotationOnCell(QORCell* ioCell, const QORUnicodeString& iText, int iRed, int iGreen, int iBlue,
                                  const char* iKind);

  // Title, number and one line for each entry.
  static void DumpList(const QORAnyCells& iCells, const char* iTitle, QORVUXOutput& ioOut);
  static void DumpJournal(const QORVUXJournalList* iJournal, const char* iTitle, QORVUXOutput& ioOut);
  static void DumpTopOpInError(const QORTopOpInError* iError, const char* iTitle, QORVUXOutput& ioOut);
  static void DumpTopOpInError(const QORTopOpInError* iError, const char* iTitle);  // to the common output

  // What the names of recorded runs begin with.
  static void SetVUXReplayPrefixeName(const QORUnicodeString& iName, int iIndex = 0);  // "name#02"; 0 = no number
  static void SwithableSetPrefixeName(const QORUnicodeString& iName) { SetVUXReplayPrefixeName(iName); }
  static QORUnicodeString GetVUXReplayPrefixeName();
};

class QORExport QORkyvUtilDebugCheck {
 public:
  static QORBody* CreateDebugBody(QORGeoFactory* iFactory, const QORAnyCells& iCells, const QORUnicodeString& iName,
                                  const QORUnicodeString& iSuffix);  // named "name_suffix"
  /// Free border edges that lie on another free border edge within the resolution.
  static int GetNumberOfCrackEdgesForDebug(QORBody* iBody, const QORUnicodeString& iName,
                                           QORListPtrQORCell* ioEdges = 0, bool = true);

  // Displacements: from each source to the target of the same rank.
  /// Whether the displacements i and j differ by more than the slope × the distance of their sources. Then both targets
  /// and ranks are appended; the largest ratio met is kept.
  static bool DetectBigSlopeForOneCouple(const QORListValQORMathPoint& iSources, const QORListValQORMathPoint& iTargets,
                                         double iSlope, int iFirst, int iSecond, double& ioMax,
                                         QORListValQORMathPoint& ioPoints, QORRawCollint& ioRanks);
  /// Ranks of the sources, no farther apart than the length, whose displacements cross.
  static int DetectCrossedVectors(const QORListValQORMathPoint& iSources, const QORListValQORMathPoint& iTargets,
                                  double iLength, QORRawCollint& ioRanks);
  /// Writes for both bodies the largest gap between the ends of edges at a vertex and the largest angle between faces
  /// at an edge, of those up to the limits (mm, degrees).
  static void DetectMaxGapG0G1WithTrace(QORBody* iInput, QORBody* iResult, const QORUnicodeString& iName,
                                        QORVUXOutput& ioTrace, double iMaxGap, double iMaxAngle);
};

/// Saves bodies as files while debugging is on and its record too: the environment variable of that name is not 0.
class QORExport QORCX_NVUX {
 public:
  static QORCX_NVUX* GetDebug(const char* iRecord, const char* = "", int = 0);  // null when it is off
  static void SetRecordDirectory(const char* iDirectory);                       // preset: where the program runs
  int Save(QORBody* iBody);                                // "record_1.brep" …; 0, negative when no file was written
  int SaveObjects(const QORListPtrQORGeometry& iObjects);  // bodies, domains, cells

 private:
  explicit QORCX_NVUX(const char* iRecord) : _record(iRecord) {}
  QORUnicodeString _record;
  int _count = 0;
};

/// An error with one diagnosis, located on a new body of the cells; null when no body comes out.
QORExport QORTopOpInError* MakeDiagError(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells);
