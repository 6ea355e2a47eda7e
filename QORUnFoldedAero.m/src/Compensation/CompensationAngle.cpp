#include "CompensationAngle.h"

#include <cmath>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Geometry/Laws.h"
#include "UnFoldedAero/TopoTools.h"

namespace {

class AngleAlongLine : public QORCompensationAngle {
 public:
  AngleAlongLine(const QORTopData& iData, QORBody* iSupport, QORBody* iBendLine, const QORMathPlane& iPlane,
                 QORLaw* iLaw)
      : QORCompensationAngle(iData.GetSoftwareConfiguration()),
        _line(iBendLine),
        _support(iSupport),
        _plane(iPlane),
        _law(iLaw) {}
  ~AngleAlongLine() override {
    if (_ownsLaw && _law->GetFactory()) _law->GetFactory()->Remove(_law, 0);
  }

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
  int SetLaw(QORLaw* iLaw) override { return _law = QORVUXCheck(iLaw), _ownsLaw = false, 0; }
  int GetLaw(QORLaw*& oLaw) override { return oLaw = _law, 0; }

 private:
  WireTrack _line;
  QORBody* _support;
  QORMathPlane _plane;
  QORLaw* _law;
  bool _ownsLaw = true;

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

}  // namespace

QORLaw* CreateAngleLaw(QORGeoFactory* iFactory, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) {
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

std::unique_ptr<QORCompensationAngle> CreateCompensationAngle(const QORTopData& iData, QORBody* iSupport,
                                                              QORBody* iBendLine, const QORRawColldouble& iAngles,
                                                              const QORRawColldouble& iAbscissae) {
  QORMathPlane plane;
  if (!QORUnFoldedAeroTopoTools::IsPlane(iSupport, plane)) return nullptr;
  QORLaw* const law = CreateAngleLaw(iSupport->GetFactory(), iAngles, iAbscissae);
  if (!law) return nullptr;
  return std::make_unique<AngleAlongLine>(iData, iSupport, iBendLine, plane, law);
}
