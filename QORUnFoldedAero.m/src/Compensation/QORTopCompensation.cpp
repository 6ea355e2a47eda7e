#include "QORTopCompensation.h"

#include <memory>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "QORUnFoldedAeroMessages.h"
#include "QORVUXTransfo2DApply.h"
#include "Topology/RecordFields.h"

QORVUXImplementMetaClass(QORTopCompensation, QORTopOperator);

namespace {

class QORTopCompensationImpl : public QORTopCompensation {
  QORDeclareRecord();

 public:
  QORTopCompensationImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport, QORBody* iBendLine)
      : QORTopCompensation(iFactory, iData), _support(iSupport), _bendLine(iBendLine) {}

  int GetCompensationType(int& oType) override { return oType = _type; }
  void SetCompensation(const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) override {
    _type = 1, _angles = iAngles, _abscissae = iAbscissae;
  }
  void GetCompensation(QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) override {
    oAngles = _angles, oAbscissae = _abscissae;
  }
  void SetBodyToCompensate(QORBody* iBody) override { _body = iBody; }
  QORBody* GetBodyToCompensate(QORBody*& oBody) override { return oBody = _body; }
  void SetApplyMode(int iMode) override { _mode = iMode; }
  int GetApplyMode(int& oMode) override { return oMode = _mode; }
  void SetBodyBTL(QORBody* iLine) override { _bendLine = iLine; }
  QORBody* GetBodyBTL(QORBody*& oLine) override { return oLine = _bendLine; }
  void SetBodySupport(QORBody* iShell) override { _support = iShell; }
  QORBody* GetBodySupport(QORBody*& oShell) override { return oShell = _support; }

  void RequireDefinitionOfInputAndOutputObjects() override {
    AddInputBody(_body, QORTopMainInput);
    for (QORBody* body : {_bendLine, _support}) AddInputBody(body, QORTopOtherInput);
    QORTopCompensation::RequireDefinitionOfInputAndOutputObjects();
  }
  void Dump(QORVUXOutput& ioOut) override;
  int RunOperator() override;

 private:
  QORBody *_support, *_bendLine, *_body = nullptr;
  int _type = 0, _mode = 0;
  QORRawColldouble _angles, _abscissae;
};

int QORTopCompensationImpl::RunOperator() {
  RemoveAllWarning();
  SetResult(nullptr);
  const QORTopData data(GetSoftwareConfiguration(), GetJournal());
  if (!_support || !_bendLine || !_body || _type != 1 || (_mode != 1 && _mode != 2)) Fail(QORUnfoldedNoResult);
  const std::unique_ptr<QORCompensationAngleDefine> definition(
      QORCreateCompensationAngleDefine(GetFactory(), data, _support, _bendLine, _angles, _abscissae));
  if (definition->Run() < 0) Fail(QORUnfoldedNoResult);
  const std::unique_ptr<QORCompensationAngle> angle(definition->GetResult());
  const std::unique_ptr<QORVUXTransfo2DApply> slide(QORCreateVUXTransfo2DApply(GetFactory(), data, angle.get()));
  slide->SetBody(_body);
  slide->SetApplyMode(_mode);
  slide->Run();
  if (!slide->GetResult()) Fail(QORUnfoldedNoResult);
  slide->WarnOfChanges(*this);
  SetResult(slide->GetResult());
  return 0;
}

void QORTopCompensationImpl::Dump(QORVUXOutput& ioOut) {
  const auto tag = [](QORBody* iBody) { return iBody ? iBody->GetPersistentTag() : 0; };
  QORTopCompensation::Dump(ioOut);
  ioOut << "\n\n\nTopCompensation Operation Options: \n----------------------------------------   \n"
        << " _BodyToTransform " << tag(_body) << "\n _BodySupportSkin " << tag(_support) << "\n _BodyBTLWire "
        << tag(_bendLine) << "\n\n\n\n ApplyMode Direct/Reverse : "
        << (_mode == 1   ? " Direct"
            : _mode == 2 ? " Reverse"
                         : "")
        << "\n\n\n Compensation Type\t:" << (_type == 1 ? " QORMT2D_AngleType" : " QORMT2D_NoType") << "\n\n\n";
  if (_type != 1) return;
  ioOut << "_lAbscisse      _lAngle\n";
  for (int i = 1; i <= std::min(_abscissae.Size(), _angles.Size()); i++)
    ioOut << i << " - " << _abscissae[i] << "      " << _angles[i] << "\n";
}

}  // namespace

void QORTopCompensationImpl::Describe(QORRecordFields& ioFields) {
  ioFields("", _type);
  if (_type == 1)
    for (QORRawColldouble* list : {&_angles, &_abscissae}) {
      std::vector<double> values;
      for (int i = 1; i <= list->Size(); i++) values.push_back((*list)[i]);
      ioFields.Each("", values, [](QORRecordFields& ioRecord, double& ioValue) { ioRecord("", ioValue); });
      list->RemoveAll();
      for (const double value : values) list->Append(value);
    }
  ioFields("", _mode);
}
QORImplementRecord(QORTopCompensationImpl, CompensationOperator) {
  auto* const made = new QORTopCompensationImpl(iFactory, iData, iInputs.Other(2), iInputs.Other(1));
  made->SetBodyToCompensate(iInputs.Body(1));
  return made;
}

QORTopCompensation* QORCreateTopCompensation(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport,
                                             QORBody* iBendLine) {
  return new QORTopCompensationImpl(iFactory, iData, iSupport, iBendLine);
}
