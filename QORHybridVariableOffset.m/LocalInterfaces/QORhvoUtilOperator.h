#pragma once
#include <functional>

#include "QORhvoContext.h"

class QORThickPlus;
class QORVUXJournalList;

/// An offset that may be run several times.
struct QORhvoOffsetRun {
  std::function<void(bool)> setWithoutVanishing;
  std::function<void()> run;  // raises when it gives no result
  std::function<void(QORListPtrQORFace&)> getTrickyFaces;
  std::function<QORListPtrQORFace()> getVanishedFaces = {};  // all that made it fail; null: not known
};

/// The kernel's operators as the hybrid variable offset uses them. A journal may be null; a run that fails leaves it as
/// it was. "Or null": failures of geometry are an answer.
class QORhvoUtilOperator {
 public:
  static void SetUpOffset(QORThickPlus& ioOffset, const QORhvoHybridVariableOffsetContext& iContext);
  /// Of an offset by constant values. Both must live as long as it may be run.
  static QORhvoOffsetRun RunOf(QORThickPlus& ioOffset, QORBody*& oResult);
  /// An offset of a skin. When it fails it is run again without the faces that vanish; that counts if the caller asked
  /// for it, or if these are roundings: faces that go on smoothly in others on both sides, which meet without them.
  /// They are told.
  static std::unique_ptr<QORError> RunWithoutRoundings(QORhvoHybridVariableOffsetContext& ioContext, QORBody* iSkin,
                                                       QORVUXJournalList* ioJournal, const QORhvoOffsetRun& iOffset,
                                                       QORListPtrQORFace& oTricky);
  /// Faces whose offsets run through each other: they have passed through what lies beside or behind them. Neighbours
  /// do not count.
  static QORListPtrQORFace GetCrossingFaces(const QORhvoContext& iContext, QORBody* iResult,
                                            QORVUXJournalList* iJournal);
  /// Of faces that an offset named, those that have none even alone. The others only missed these. All when each has
  /// one.
  static QORListPtrQORFace GetFacesAtFault(const QORhvoHybridVariableOffsetContext& iContext, QORBody* iBody,
                                           const QORListPtrQORFace& iNamed,
                                           const std::function<double(QORFace*)>& iValueOf);

  // Joining. The tolerance is a most: short edges need a finer one.
  static double GetSewingTolerance(const QORhvoContext& iContext, const QORListPtrQORBody& iBodies, double iMost);
  static QORBody* RunAssemble(const QORhvoContext& iContext, const QORListPtrQORBody& iBodies, double iTolerance,
                              QORVUXJournalList* ioJournal);
  static QORBody* CreateBoundaryBody(const QORhvoContext& iContext, QORBody* iBody);  // or null when it is closed
  static int GetNbBoundaryDomains(const QORhvoContext& iContext, QORBody* iBody);

  // Parts. The cells stay the same ones.
  static QORBody* RunExtractCells(const QORhvoContext& iContext, QORBody* iBody, const QORListPtrQORFace& iFaces);
  static QORBody* RunRemoveFacesInShell(const QORhvoContext& iContext, QORBody* iBody, const QORListPtrQORFace& iFaces);

  // Cutting.
  /// The parts of a shell on one side (±1) of another one, a body each; false when it cannot be cut.
  static bool RunSplitShell(const QORhvoContext& iContext, QORBody* iShell, QORBody* iCutter, int iSide,
                            QORListPtrQORBody& oParts, QORVUXJournalList* ioJournal);
  /// The part of a solid behind a skin (side 1) or before it, or null.
  static QORBody* RunSplitBySkin(const QORhvoContext& iContext, QORBody* iSolid, QORBody* iSkin, int iSide,
                                 QORVUXJournalList* ioJournal, std::unique_ptr<QORError>* oError = nullptr);
  /// The same with a skin that is prolonged where it falls short, three times at most.
  static QORBody* RunSplitWithSkinExtrapolation(const QORhvoContext& iContext, QORBody* iSolid, QORBody*& ioSkin,
                                                int iSide, QORVUXJournalList* ioJournal,
                                                QORVUXJournalList* ioSkinJournal);

  static void SplitIntoShellBodies(const QORhvoContext& iContext, QORBody* iBody, QORListPtrQORBody& oShells);

  // Growing, thickening, healing. Each gives null when it fails.
  /// The way from a point over a shell to its border.
  static QORBody* RunExtrapolDirOnShell(const QORhvoContext& iContext, QORBody* iPoint, const QORMathVector& iWay,
                                        QORBody* iShell);
  static QORBody* RunHeal(const QORhvoContext& iContext, QORBody* iBody, QORVUXJournalList* ioJournal);
  static QORBody* RunSkinExtrapol(const QORhvoContext& iContext, QORBody* iSkin, const QORListPtrQOREdge& iEdges,
                                  double iLength, QORVUXJournalList* ioJournal);  // no edges: all borders
  static QORBody* RunThickSurface(const QORhvoContext& iContext, QORBody* iSkin, double iOffset1, double iOffset2,
                                  QORVUXJournalList* ioJournal);
};
