#pragma once
#include "Maths/PointVector.h"
#include "MultiLayer/DebugData.h"
#include "Persistence/PersistentCell.h"
#include "Topology/CellTables.h"

class QORRecordFields;

/// Faces that a caller wants to be treated as one, and where points of theirs go.
struct QORPolyMorphingInputData {
  enum Type {
    NoChange = 1,
    Offset = 2,  // along the normals, by one value
    Deform = 3
  };
  QORListPtrQORFace faces;
  QORListValQORMathPoint sources, targets;

  Type GetType() const { return sources.Size() ? Deform : NoChange; }
  bool HasFaces(const QORListPtrQORFace& iFaces) const;  // these and no others
  void Dump(QORVUXOutput& ioOut, int iNumber) const;
  void Describe(QORRecordFields& ioFields);
};

/// One part of a skin on its way: a set of faces that is moved or bent by itself.
struct QORMorphingArea {
  using Type = QORPolyMorphingInputData::Type;
  QORListPtrQORCell faces;
  QORListValQORMathPoint sources, targets;
  Type type = QORPolyMorphingInputData::NoChange;
  double offset = 0;
  bool bendsByEdges = false;  // some of its edges have images of their own
  bool isPiece = false;       // of a face that was cut
  QORPersistentBody* result = nullptr;
  QORMLODebugAreaData quality;  // its number and time, and what else somebody has asked for

  /// Points that go no farther than a mesh would notice leave the faces as they are.
  void ComputeType();
  /// How the other points go: when all follow the normals by one length, that is an offset.
  QORMLODebugAreaData::Kind AnalyseOffset();
  /// Places inside curved faces, on a grid of so many steps, which go as the borders do: else the map would overshoot
  /// there.
  void AddInnerPoints(int iSteps);

  // Figures of its points.
  int GetNbNullVectors(double iLength) const;  // that go no farther
  int GetNbCrossedVectors() const;             // that pass each other
  void GetCrossedVectors(QORRawCollint& ioRanks) const;
  int GetNbBigSlopeVectors() const;  // that differ much from one near them
};
