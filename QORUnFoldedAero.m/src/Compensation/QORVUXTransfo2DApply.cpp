#include "QORVUXTransfo2DApply.h"

#include <optional>

#include "Base/Error.h"
#include "BodyTransfer.h"
#include "Maths/LinePlaneFrame.h"

namespace {

class QORVUXTransfo2DApplyImpl : public QORVUXTransfo2DApply {
 public:
  QORVUXTransfo2DApplyImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORVUXTransfo2D* iTransformation)
      : _factory(iFactory), _data(iData), _transformation(iTransformation) {}

  void SetBody(QORBody* iBody) override { _body = iBody; }
  QORBody* GetBody(QORBody*& oBody) override { return oBody = _body; }
  void SetApplyMode(int iMode) override { _mode = iMode; }
  int GetApplyMode(int& oMode) override { return oMode = _mode; }
  void SetTopData(const QORTopData& iData) override { _data = iData; }
  void GetTopData(QORTopData& oData) override { oData = _data; }
  int Run() override;
  QORBody* GetResult() override { return _result; }
  void WarnOfChanges(QORTopOperator& ioOperator) const override {
    if (_transfer) _transfer->WarnOfChanges(ioOperator);
  }

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
  QORVUXTransfo2D* _transformation;
  QORBody *_body = nullptr, *_result = nullptr;
  int _mode = 1;
  std::optional<BodyTransfer> _transfer;
};

int QORVUXTransfo2DApplyImpl::Run() {
  QORMathPlane* plane;
  QORBody* support;
  _transformation->GetPlane(plane), _transformation->GetSupport(support);
  _transfer.emplace(_factory, _data, _body, [this, plane](const QORMathPoint& iPoint, WireTransfer::Image& oImage) {
    double u, v, x = 0, y = 0, dx, dy;
    plane->Project(iPoint, u, v);
    if ((_mode == 1 ? _transformation->Eval(u, v, 1, 0, 0, x, y, dx, dy)
                    : _transformation->ReverseEvalPoint(u, v, x, y)) < 0)
      return false;
    return oImage.point = plane->EvalPoint(x, y), true;
  });
  _transfer->MarkEdges();
  _result = _transfer->Run(support);
  return 0;
}

}  // namespace

QORVUXTransfo2DApply* QORCreateVUXTransfo2DApply(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 QORVUXTransfo2D* iTransformation) {
  return new QORVUXTransfo2DApplyImpl(QORVUXCheck(iFactory), iData, QORVUXCheck(iTransformation));
}
