#pragma once
#include "Maths/PointVector.h"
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
  void Describe(QORRecordFields& ioFields);
};

/// One part of a skin on its way: a set of faces that is moved or bent by itself.
struct QORMorphingArea {
  using Type = QORPolyMorphingInputData::Type;
  int number = 0;
  QORListPtrQORCell faces;
  QORListValQORMathPoint sources, targets;
  Type type = QORPolyMorphingInputData::NoChange;
  double offset = 0;
  double seconds = 0;  // of processor time that it took
  QORPersistentBody* result = nullptr;

  /// Points that go no farther than a mesh would notice leave the faces as they are; when all follow the normals by one
  /// length, that is an offset.
  void Analyse(bool iFindsOffsets);
  /// Places inside curved faces, on a grid of so many steps, which go along the normals as the borders do: else the map
  /// would overshoot there.
  void AddInnerPoints(int iSteps);
};
