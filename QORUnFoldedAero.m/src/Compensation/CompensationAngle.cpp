#include "CompensationAngle.h"

#include <cmath>
#include <memory>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Geometry/Laws.h"
#include "Maths/LinePlaneFrame.h"
#include "QORUnFoldedAeroCompositeWire.h"
#include "QORVUXTransfo2DApply.h"
#include "UnFoldedAero/TopoTools.h"

namespace {

class QORCompensationAngleImpl : public QORCompensationAngle {
 public:
  QORCompensationAngleImpl(const QORTopData& iData, QORBody* iSupport, QORBody* iBendLine, const QORMathPlane& iPlane,
                           QORLaw* iLaw, bool iOwnsLaw)
      : QORCompensationAngle(iData.GetSoftwareConfiguration()),
        _line(iBendLine),
        _support(iSupport),
        _plane(iPlane),
        _law(iLaw),
        _ownsLaw(iOwnsLaw) {}
  ~QORCompensationAngleImpl() override { DropLaw(); }

  int Eval(double iU, double iV, int iOrder, double iDU, double iDV, double& oX, double& oY, double& oDX,
           double& oDY) override {
    if (iOrder == 1) Slide(iU, iV, oX, oY);
    if (iOrder == 2) {
      constexpr double Step = 1e-5;
      double ahead[2], behind[2];
      Slide(iU + Step * iDU, iV + Step * iDV, ahead[0], ahead[1]);
      Slide(iU - Step * iDU, iV - Step * iDV, behind[0], behind[1]);
      oDX = (ahead[0] - behind[0]) / (2 * Step), oDY = (ahead[1] - behind[1]) / (2 * Step);
    }
    return 0;
  }
  int SetPlane(QORMathPlane* iPlane) override { return _plane = *QORVUXCheck(iPlane), 0; }
  int GetPlane(QORMathPlane*& oPlane) override { return oPlane = &_plane, 0; }
  int SetSupport(QORBody* iSupport) override { return _support = iSupport, 0; }
  int GetSupport(QORBody*& oSupport) override { return oSupport = _support, 0; }
  int SetLaw(QORLaw* iLaw) override {
    QORVUXCheck(iLaw);
    DropLaw();
    return _law = iLaw, _ownsLaw = false, 0;
  }
  int GetLaw(QORLaw*& oLaw) override { return oLaw = _law, 0; }

 private:
  QORUnFoldedAeroCompositeWire _line;
  QORBody* _support;
  QORMathPlane _plane;
  QORLaw* _law;
  bool _ownsLaw;

  void DropLaw() {
    if (_ownsLaw && _law->GetFactory()) _law->GetFactory()->Remove(_law, 0);
  }
  void Slide(double iU, double iV, double& oX, double& oY) const {
    const QORMathPoint point = _plane.EvalPoint(iU, iV);
    const double place = _line.Project(point);
    const QORMathPoint foot = _line.GetPoint(place);
    const QORMathVector along = _line.GetTangent(place);
    const double side = ((point - foot) ^ along) * _plane.GetNormal();
    const double way = point.DistanceTo(foot) * std::sin(_law->Eval(place / _line.GetLength()));
    _plane.Project(point + along * (side > 0 ? way : side < 0 ? -way : 0), oX, oY);
  }
};

class QORCompensationAngleDefineImpl : public QORCompensationAngleDefine {
 public:
  QORCompensationAngleDefineImpl(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSupport,
                                 QORBody* iBendLine, const QORRawColldouble& iAngles,
                                 const QORRawColldouble& iAbscissae)
      : _factory(iFactory),
        _data(iData),
        _support(iSupport),
        _bendLine(iBendLine),
        _angles(iAngles),
        _abscissae(iAbscissae) {}

  long Run() override {
    _result.reset();
    QORMathPlane plane;
    if (!_support || !_bendLine || !QORUnFoldedAeroTopoTools::IsPlane(_support, plane)) return E_FAIL;
    QORLaw* const law = DefineAngleLaw(_factory, _angles, _abscissae);
    if (!law) return E_FAIL;
    _result = std::make_unique<QORCompensationAngleImpl>(_data, _support, _bendLine, plane, law, true);
    return S_OK;
  }
  QORCompensationAngle* GetResult() override { return _result.release(); }
  int GetSupport(QORBody*& oSupport) override { return oSupport = _support, 0; }
  int GetBodyBTL(QORBody*& oLine) override { return oLine = _bendLine, 0; }
  int SetSupport(QORBody* iSupport) override { return _support = iSupport, 0; }
  int SetBodyBTL(QORBody* iLine) override { return _bendLine = iLine, 0; }

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
  QORBody *_support, *_bendLine;
  QORRawColldouble _angles, _abscissae;
  std::unique_ptr<QORCompensationAngle> _result;
};

}  // namespace

QORLaw* DefineAngleLaw(QORGeoFactory* iFactory, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) {
  const int count = iAngles.Size();
  if (count == 1) return iFactory->CreateConstantLaw(iAngles[1]);
  if (count > 1 && count == iAbscissae.Size()) {
    std::vector<double> places, angles;
    for (int i = 1; i <= count; i++) places.push_back(iAbscissae[i]), angles.push_back(iAngles[i]);
    for (int i = 1; i < count; i++)
      if (places[size_t(i)] <= places[size_t(i) - 1]) return nullptr;
    return iFactory->CreateLaw(count, places.data(), angles.data());
  }
  return count == 2 ? iFactory->CreateLinearLaw(0, iAngles[1], 1, iAngles[2]) : nullptr;
}

QORCompensationAngle* QORCreateCompensationAngle(const QORTopData& iData, const QORMathPlane& iPlane, QORBody* iSupport,
                                                 QORBody* iBendLine, QORLaw* iLaw) {
  return new QORCompensationAngleImpl(iData, QORVUXCheck(iSupport), QORVUXCheck(iBendLine), iPlane, QORVUXCheck(iLaw),
                                      false);
}

QORCompensationAngleDefine* QORCreateCompensationAngleDefine(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iSupport, QORBody* iBendLine,
                                                             const QORRawColldouble& iAngles,
                                                             const QORRawColldouble& iAbscissae) {
  return new QORCompensationAngleDefineImpl(QORVUXCheck(iFactory), iData, QORVUXCheck(iSupport), QORVUXCheck(iBendLine),
                                            iAngles, iAbscissae);
}
