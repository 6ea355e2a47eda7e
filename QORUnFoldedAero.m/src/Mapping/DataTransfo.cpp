#include <optional>

#include "QORUnFoldedAeroDataTransfo.h"

namespace {

class QORUnFoldedAeroDataTransfo : public QORPGMUnFoldedAeroDataTransfo {
 public:
  void SetSur_FD(QORBody* iShell) override { _shells[0] = iShell; }
  void SetSur_FP(QORBody* iShell) override { _shells[1] = iShell; }
  QORBody* GetSur_FD() const override { return _shells[0]; }
  QORBody* GetSur_FP() const override { return _shells[1]; }
  void SetBTL_FD(QORBody* iLine) override { _bendLines[0] = iLine; }
  void SetBTL_FP(QORBody* iLine) override { _bendLines[1] = iLine; }
  QORBody* GetBTL_FD() const override { return _bendLines[0]; }
  QORBody* GetBTL_FP() const override { return _bendLines[1]; }
  void SetSpn_FD(QORBody* iSpine) override { _spines[0] = iSpine, _spineMode = true; }
  void SetSpn_FP(QORBody* iSpine) override { _spines[1] = iSpine, _spineMode = true; }
  QORBody* GetSpn_FD() const override { return _spines[0]; }
  QORBody* GetSpn_FP() const override { return _spines[1]; }
  void SetSpnMode(unsigned char iOn) override { _spineMode = iOn; }
  unsigned char IsSpnMode() const override { return _spineMode; }
  void SetMAPVector_FD(QORMathDirection iVector) override { _vectors[0] = iVector; }
  void SetMAPVector_FP(QORMathDirection iVector) override { _vectors[1] = iVector; }
  const QORMathDirection* GetMAPVector_FD() const override { return _vectors[0] ? &*_vectors[0] : nullptr; }
  const QORMathDirection* GetMAPVector_FP() const override { return _vectors[1] ? &*_vectors[1] : nullptr; }
  void SetMAPVectorStable(unsigned char iOn) override { _isStable = iOn; }
  unsigned char GetMAPVectorStable() const override { return _isStable; }
  void SetReportLaw(QORUnFoldedAeroReportLaw* iLaw) override {
    if (iLaw) _law = iLaw;
  }
  void GetReportLaw(QORUnFoldedAeroReportLaw*& oLaw) const override { oLaw = _law; }
  void SetCompensation(int iMode, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) override {
    _mode = iMode;
    if (iMode) _angles = iAngles, _abscissae = iAbscissae;
  }
  long GetCompensation(int& oMode, QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) const override {
    oMode = _mode;
    if (_mode) oAngles = _angles, oAbscissae = _abscissae;
    return S_OK;
  }
  long SetUnusedAeras(QORListPtrQORIVUXObject& iAreas) override { return _unused = iAreas, 0; }
  long GetUnusedAeras(QORListPtrQORIVUXObject*& oAreas) override { return oAreas = &_unused, 0; }

 private:
  QORBody *_shells[2] = {nullptr, nullptr}, *_bendLines[2] = {nullptr, nullptr}, *_spines[2] = {nullptr, nullptr};
  bool _spineMode = false, _isStable = true;
  std::optional<QORMathDirection> _vectors[2];
  QORUnFoldedAeroReportLaw* _law = nullptr;
  int _mode = 0;
  QORRawColldouble _angles, _abscissae;
  QORListPtrQORIVUXObject _unused;
};

}  // namespace

QORPGMUnFoldedAeroDataTransfo* QORCreateUnFoldedAeroDataTransfo() { return new QORUnFoldedAeroDataTransfo; }
