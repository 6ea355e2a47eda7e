#pragma once
#include "AutoBase/Frontiers.h"
#include "AutoBase/PolyPoint.h"
#include "Lines/FilletContact.h"

/// A point where the ball of an edge lies against a skin, or of an edge that stays sharp.
class QORAutoFilletPolyPointData : public QORAutoBasePolyPointData {
 public:
  explicit QORAutoFilletPolyPointData(const FilletContact& iContact) : _contact(iContact) {}
  QORAutoFilletPolyPointData* GetFilletData() override { return this; }
  static const QORAutoFilletPolyPointData& Of(const QORAutoBasePolyPoint* iPoint) {
    return *QORVUXCheck(QORVUXCheck(iPoint)->GetData().GetFilletData());
  }

  const FilletContact& GetContact() const { return _contact; }
  int GetKind() const { return _contact.convexity; }       // +1 the ball lies in the matter, -1 outside
  QORAutoBasePolyLineSupport* GetCollidedSupport() const;  // across the edge
  /// Whether the ball of another point may be the one opposite. Of its own edge that is the other side; of one across a
  /// skin the side beyond, which sees this edge in the same way.
  bool IsCompatibleWith(const QORAutoBasePolyPoint* iOther, QOREdge* (*iEdgeOpposite)(const FilletContact&)) const;

  int GetScanType() override;
  int GetFilletSegmentationIndex() const override { return _contact.piece; }

 private:
  FilletContact _contact;
};

/// Whether one of them lies on an edge that stays sharp.
bool LieOnSharpEdge(const QORListPtrQORAutoBasePolyPoint& iPoints);

class QORAutoFilletFrontierNode : public QORAutoBaseFrontierNode {
 public:
  QORAutoFilletFrontierNode(const FilletContact& iContact, int iOrientation);  // of its face in the shell
  const FilletContact& GetContact() const { return _contact; }
  QORAutoBasePolyPointData* CreatePointData() const override { return new QORAutoFilletPolyPointData(_contact); }

 private:
  FilletContact _contact;
};
