/*
 * Sets out small records that pass facts about layers to the layer operators, and options that
 * steer the checks. Most are read through const getters: a face with its layers and offsets, a
 * link between two layers, or a layer with its name and thickness. The two option records are set
 * up first and then questioned by whatever runs the check.
 */
#pragma once
// Interfaces of the records that layer operators take: see QORMLORecords.h, QORCheckLayersOpe.h and QORMSOUtilities.h.
#include "Base/CellLists.h"
#include "Base/Collection.h"
#include "Base/Text.h"
#include "Harness/Interfaces.h"

class QORExport QORIPGMMLOFaceLayeringInfo : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMMLOFaceLayeringInfo);

 public:
  virtual QORFace* GetFace() const = 0;
  virtual int GetBaseLayerID() const = 0;
  virtual void GetLayerIDList(QORRawCollint& oLayerIDs) const = 0;
  // Offsets and layer IDs come in two separate lists, and nothing in the types holds them to the
  // same length.
  virtual void GetLayerOffsetList(QORRawColldouble& oOffsets) const = 0;
  virtual unsigned char IsBaseWithoutProperty() const = 0;
  virtual unsigned char IsBaseLayerErased() const = 0;
};

class QORExport QORIPGMMLOLayerConnection : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMMLOLayerConnection);

 public:
  virtual int GetSourceLayerID() const = 0;
  // Source and target are both plain ints, so the direction of a link rests on asking the right
  // getter.
  virtual int GetTargetLayerID() const = 0;
};

class QORExport QORIPGMMLOLayerInfoForMLR : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMMLOLayerInfoForMLR);

 public:
  virtual int GetLayerID() const = 0;
  // Writes into a string of the caller, whereas QORIPGMMLOLayerInfo returns the name by value.
  virtual void GetLayerName(QORUnicodeString& oName) const = 0;
  virtual double GetLayerThickness() const = 0;
  virtual unsigned char DoNotMesh() const = 0;
  virtual unsigned char IsIndependent() const = 0;
};

class QORExport QORIPGMMLOLayerInfo : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMMLOLayerInfo);

 public:
  virtual QORBody* GetLayerBody() const = 0;
  virtual QORUnicodeString GetLayerName() const = 0;
  virtual double GetMaterialThickness() const = 0;
  virtual void SetMaxOffsetValue(double iValue) = 0;
  virtual double GetMaxOffsetValue() const = 0;
};

class QORExport QORIPGMBuildErrorBodyOption : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMBuildErrorBodyOption);

 public:
  // Takes no flag, so this interface can turn the option on but has no call to turn it off.
  virtual long SetBuildIntersectionBody() = 0;
  virtual bool GetBuildIntersectionBody() const = 0;
};

class QORExport QORIPGMKQICheckOption : public QORIPGMVirtual {
  QORVUXDeclareItf(QORIPGMKQICheckOption);

 public:
  // Feed the words in first; the four questions below take no argument and tell what was set.
  virtual long Parser(const QORUnicodeString& iWords) = 0;
  // The sense is negative, here and in the three that follow: true means that the check is left
  // out.
  virtual bool NoTopologyCheck() const = 0;
  virtual bool NoCrackCheck() const = 0;
  virtual bool NoIntersectionCheck() const = 0;
  virtual bool NoOffsetabilityCheck() const = 0;
};
