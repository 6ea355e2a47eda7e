#pragma once
#include <vector>

#include "AutoBase/Objects.h"
#include "Base/TopData.h"

class QORLaw;

/// A surface between two wires, each on a skin that it leaves as smoothly as it can. Without laws its tangents are as
/// long as the kernel finds best. Opposite: the wires run against each other. Facing: its normals are those of the
/// skins (1), or against them (-1). Null when there is none.
QORExport QORBody* QORAutoBaseCreateBlend(QORTopOracle* iOracle, QORVUXJournalList* ioJournal, QORBody* const iWires[2],
                                          QORBody* const iSkins[2], bool iOpposite, QORLaw* const iLaws[2] = 0,
                                          int iFacing = 0);

/// A surface between wires that follow each other round an opening, smooth (1) against the skins beyond them or not
/// (0), and how far it stays from them. Null when there is none.
QORExport QORBody* QORAutoBaseCreateFill(QORTopOracle* iOracle, QORVUXJournalList* ioJournal,
                                         const QORListPtrQORBody& iWires, const QORListPtrQORBody& iSkins,
                                         const QORRawCollint& iContinuities, double& oDeviation);

/// What takes the place of faces that hang together.
struct QORAutoBasePatch {
  QORListPtrQORFace faces;
  QORListPtrQORBody skins = {};
  bool isLeftOut = false;  // it does not fit in
};
/// A body with as many patches as fit in together; itself when none does.
QORExport QORBody* QORAutoBaseReplaceFaces(QORBody* iBody, const std::vector<QORAutoBasePatch*>& ioPatches,
                                           const QORTopData& iData);
