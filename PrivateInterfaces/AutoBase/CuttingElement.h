#pragma once
#include "AutoBase/Objects.h"

/// At one end of a zone: a body that cuts there.
class QORExport QORAutoBaseCuttingElement : public QORAutoBaseBuildableObject {
  QORVUXDeclareMetaClass(QORAutoBaseCuttingElement);

 public:
  explicit QORAutoBaseCuttingElement(QORTopOracle* iOracle) : QORAutoBaseBuildableObject(iOracle) {}
  virtual void GetCuttingBody(QORPersistentBody*& oBody, QORPersistentCell*& oSecond) = 0;  // null: nothing cuts here
  /// The edges along the cut, once it is made, and the body that shows them.
  const QORListPtrQORPersistentCell& GetCells() const { return _cells; }
  QORPersistentBody* GetCutBody() const { return _cutBody; }
  void SetCells(const QORListPtrQORPersistentCell& iCells, QORPersistentBody* iBody) {
    _cells = iCells, _cutBody = iBody;
  }

 private:
  QORListPtrQORPersistentCell _cells;
  QORPersistentBody* _cutBody = nullptr;
};
