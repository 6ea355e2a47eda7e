#pragma once
// What a transfer between a folded shell and its flat pattern works on. FD is the side that a body leaves, FP the side
// on which its image lies.
#include <memory>

#include "Base/Collection.h"
#include "Base/TopData.h"
#include "Maths/PointVector.h"
#include "QORUnFoldedAeroReportLaw.h"
#include "Topology/Body.h"

/// Bodies and laws stay the caller's and must outlast it.
class QORExport QORPGMUnFoldedAeroDataTransfo {
 public:
  virtual ~QORPGMUnFoldedAeroDataTransfo() = default;

  virtual void SetSur_FD(QORBody* iShell) = 0;
  virtual void SetSur_FP(QORBody* iShell) = 0;
  virtual QORBody* GetSur_FD() const = 0;
  virtual QORBody* GetSur_FP() const = 0;
  // Bend lines. They serve as spines unless others are given.
  virtual void SetBTL_FD(QORBody* iLine) = 0;
  virtual void SetBTL_FP(QORBody* iLine) = 0;
  virtual QORBody* GetBTL_FD() const = 0;
  virtual QORBody* GetBTL_FP() const = 0;
  // Lengths are measured in sections square to the spines. Setting one turns the spine mode on.
  virtual void SetSpn_FD(QORBody* iSpine) = 0;
  virtual void SetSpn_FP(QORBody* iSpine) = 0;
  virtual QORBody* GetSpn_FD() const = 0;
  virtual QORBody* GetSpn_FP() const = 0;
  virtual void SetSpnMode(unsigned char iOn) = 0;
  virtual unsigned char IsSpnMode() const = 0;
  // The directions in which bodies lie off the bend lines. Null when not set.
  virtual void SetMAPVector_FD(QORMathDirection iVector) = 0;
  virtual void SetMAPVector_FP(QORMathDirection iVector) = 0;
  virtual const QORMathDirection* GetMAPVector_FD() const = 0;
  virtual const QORMathDirection* GetMAPVector_FP() const = 0;
  // Whether both lie in their shells, halfway along the bend lines. A run tells. Of others only the side counts.
  virtual void SetMAPVectorStable(unsigned char iOn) = 0;
  virtual unsigned char GetMAPVectorStable() const = 0;
  virtual void SetReportLaw(QORUnFoldedAeroReportLaw* iLaw) = 0;  // between the spines; null changes nothing
  virtual void GetReportLaw(QORUnFoldedAeroReportLaw*& oLaw) const = 0;
  /// Mode 0: none; else angles, and the places along the bend line, from 0 to 1, where they hold.
  virtual void SetCompensation(int iMode, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) = 0;
  virtual long GetCompensation(int& oMode, QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) const = 0;
  virtual long SetUnusedAeras(QORListPtrQORIVUXObject& iAreas) = 0;
  virtual long GetUnusedAeras(QORListPtrQORIVUXObject*& oAreas) = 0;  // the transfer keeps the list
};
QORExport QORPGMUnFoldedAeroDataTransfo* QORCreateUnFoldedAeroDataTransfo();
