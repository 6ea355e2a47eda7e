#pragma once
#include "AutoBase/Tool.h"

/// The part that the engine works on, shell by shell.
class QORAutoKeepFaceWorkBodyCreator : public QORAutoWorkBodyCreator {
  QORVUXDeclareMetaClass(QORAutoKeepFaceWorkBodyCreator);

 public:
  explicit QORAutoKeepFaceWorkBodyCreator(QORTopOracle* iOracle) : QORAutoWorkBodyCreator(iOracle) {}
  void SetTool(QORAutoConstantFilletTool* iTool) { _tool = iTool; }
  void Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) override;

 private:
  QORAutoConstantFilletTool* _tool = nullptr;
};
