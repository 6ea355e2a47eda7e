#pragma once
#include "QORTopAutoFilletOnPliesImpl.h"
#include "Topology/RecordFields.h"

/// What a recorded fillet on plies holds beside its objects.
struct PliesRecord {
  short version = 5;
  int keepFaces = 0, slopeEdges = 0, patchVertices = 0;
  QORFOPRange convex, concave, slopeConvex, slopeConcave;
  bool preview = false, nominal = false;

  /// Reads or writes, whichever the stream does; lengths come in the size of the replay. False: not readable.
  bool Stream(QORVUXStream& ioStream, double iRatio) {
    QORRecordFields fields(ioStream);
    fields.SetScale(iRatio);
    long long position = 0;
    short mark = 0;
    if (!fields.IsReading())
      ioStream.OpenWriteStreamHeader(1, "", position, mark);
    else if (!ioStream.OpenReadStreamHeader(1, "", position, mark))
      return false;
    fields("Version", version);
    if (version < 1 || version > 5) return false;
    fields("NbKeepFaces", keepFaces);
    if (version >= 2) fields("NbSlopeEdges", slopeEdges);
    const auto range = [&](const char* smallest, const char* largest, QORFOPRange& radii) {
      fields.Length(smallest, radii.smallest);
      fields.Length(largest, radii.largest);
    };
    range("MinConvexRadius", "MaxConvexRadius", convex);
    range("MinConvexRadius", "MaxConvexRadius", concave);
    if (version >= 2) {
      range("MinConvexSlopeRadius", "MaxConvexSlopeRadius", slopeConvex);
      range("MinConvexSlopeRadius", "MaxConvexSlopeRadius", slopeConcave);
    }
    if (version >= 3) fields("PreviewMode", preview);
    if (version >= 4) fields("PreferNominalRadius", nominal);
    if (version >= 5) fields("NbVerticesForPatch", patchVertices);
    fields.IsReading() ? ioStream.CloseReadStreamHeader(position, mark)
                       : ioStream.CloseWriteStreamHeader(position, mark);
    return true;
  }
};
