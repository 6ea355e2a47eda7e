#include "QORIPGMFillets.h"

namespace {
template <class Interface, class Scan>
class ScanItf : public QORVirtualItf<Interface, Scan> {
 public:
  using Frame = ScanItf;
  using QORVirtualItf<Interface, Scan>::QORVirtualItf;
  QORIPGMAutoBaseScan* Clone() override { return QORInterfaceOf<QORIPGMAutoBaseScan>(this->Handled().Clone()); }
  void AddPoint(const QORMathPoint& iPoint, const QORMathVector& iVector) override {
    this->Handled().AddPoint(iPoint, iVector);
  }
  void EndOfScan() override { this->Handled().EndOfScan(); }
  QORIPGMAutoFilletScan* GetAsAutoFilletScan() override {
    return QORInterfaceOf<QORIPGMAutoFilletScan>(this->Handled().GetAsAutoFilletScan(), QORVUXItfObjectStays);
  }
  int GetNumberOfScans() const override { return this->Handled().GetNumberOfScans(); }
  int GetNumberOfPointsInScan(int iRow) const override { return this->Handled().GetNumberOfPointsInScan(iRow); }
  void GetPoint(int iRow, int iPoint, QORMathPoint& oPoint, QORMathVector& oVector) const override {
    this->Handled().GetPoint(iRow, iPoint, oPoint, oVector);
  }
  QORAutoBaseScan::ScanType GetType() const override { return this->Handled().GetType(); }
  QORBody* CreateBody(QORGeoFactory* iFactory, const QORTopData& iData) const override {
    return this->Handled().CreateBody(iFactory, iData);
  }
  unsigned char IsEqualTo(const QORIPGMAutoBaseScan* iOther, double iTolerance) const override {
    const auto* other = static_cast<QORAutoBaseScan*>(QORVUXItfProtectedServices::GetHandledObject(iOther));
    return other && this->Handled().IsEqualTo(other, iTolerance);
  }
  void GenerateCode(QORVUXOutput& ioOut, const char* iVariable) const override {
    this->Handled().GenerateCode(ioOut, iVariable);
  }
};

class QORIPGMAutoBaseScanImpl : public ScanItf<QORIPGMAutoBaseScan, QORAutoBaseScan> {
  QORVUXDeclareItfImpl(QORIPGMAutoBaseScan, QORIPGMVirtual);
};
QORVUXImplementItf(QORIPGMAutoBaseScan);

class QORIPGMAutoFilletScanImpl : public ScanItf<QORIPGMAutoFilletScan, QORAutoFilletScan> {
  QORVUXDeclareItfImpl(QORIPGMAutoFilletScan, QORIPGMAutoBaseScan);
};
QORVUXImplementItf(QORIPGMAutoFilletScan);

class QORIPGMTopCheckJournalImpl : public QORVirtualItf<QORIPGMTopCheckJournal, QORTopCheckJournal> {
  QORVUXDeclareItfImpl(QORIPGMTopCheckJournal, QORIPGMVirtual);

 public:
  QORBody* GetOutputBody() const override { return Handled().GetOutputBody(); }
  QORVUXJournalList* GetJournal() const override { return Handled().GetJournal(); }
  QORGeoFactory* GetFactory() const override { return Handled().GetFactory(); }
};
QORVUXImplementItf(QORIPGMTopCheckJournal);

class QORIPGMTopAutoFilletImpl : public QORTopOperatorItf<QORIPGMTopAutoFillet, QORTopAutoFillet> {
  QORVUXDeclareItfImpl(QORIPGMTopAutoFillet, QORIPGMTopOperator);

 public:
  void AddKeepFace(QORFace* iFace) override { Handled().AddKeepFace(iFace); }
  void AddRemoveFace(QORFace* iFace) override { Handled().AddRemoveFace(iFace); }
  void AddOnlyFace(QORFace* iFace) override { Handled().AddOnlyFace(iFace); }
  void AddKeepEdge(QOREdge* iEdge) override { Handled().AddKeepEdge(iEdge); }
  void SetMinRadiusForCheck(double iRadius, int iMode) override { Handled().SetMinRadiusForCheck(iRadius, iMode); }
  void SetFatalMinRadiusForCheck(double iRadius, int iMode) override {
    Handled().SetFatalMinRadiusForCheck(iRadius, iMode);
  }
  QORIPGMAutoFilletScan* GetFilletTracksPolyLines() override {
    return QORInterfaceOf<QORIPGMAutoFilletScan>(Handled().GetFilletTracksPolyLines());
  }
  QORIPGMAutoFilletScan* GetNonFilletBordersPolyLines() override {
    return QORInterfaceOf<QORIPGMAutoFilletScan>(Handled().GetNonFilletBordersPolyLines());
  }
  void GetPreviewScans(QORListPtrQORIPGMAutoBaseScan& oScans) override {
    QORListPtrQORAutoBaseScan scans;
    Handled().GetPreviewScans(scans);
    oScans.RemoveAll();
    for (QORAutoBaseScan* scan : scans) oScans.Append(QORInterfaceOf<QORIPGMAutoBaseScan>(scan));
  }
  void GetPotentiallyMissingSliversAndCracks(QORListPtrQORFace& oFaces) override {
    Handled().GetPotentiallyMissingSliversAndCracks(oFaces);
  }
  void AddPartingElement(QORPGMTopAutoFilletParting* iParting) override { Handled().AddPartingElement(iParting); }
  void AddSpecialConstantRadiusByEdge(QOREdge* iEdge, double iRadius) override {
    Handled().AddSpecialConstantRadiusByEdge(iEdge, iRadius);
  }
  void AddSpecialConstantRadiusByFaceCouple(QORFace* iFace1, QORFace* iFace2, double iRadius) override {
    Handled().AddSpecialConstantRadiusByFaceCouple(iFace1, iFace2, iRadius);
  }
  void ForceAutoFilletV1() override { Handled().ForceAutoFilletV1(); }
  void SetPreviewOnly(unsigned char iOn = 1) override { Handled().SetPreviewOnly(iOn); }
  void SetRadData(const QORListPtrQORAutoFilletRadiusData& iRadii) override { Handled().SetRadData(iRadii); }
};
QORVUXImplementItf(QORIPGMTopAutoFillet);

class QORIPGMTopAutoFilletOnPliesImpl : public QORTopOperatorItf<QORIPGMTopAutoFilletOnPlies, QORTopAutoFilletOnPlies> {
  QORVUXDeclareItfImpl(QORIPGMTopAutoFilletOnPlies, QORIPGMTopOperator);

 public:
  long GetEdgesToFillet(QORListPtrQOREdge& oConvex, QORListPtrQOREdge& oConcave) override {
    return Handled().GetEdgesToFillet(oConvex, oConcave);
  }
  long GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                            QORListPtrQORFace& ioNoFillet, QORRawColldouble& ioRadii) override {
    return Handled().GetFacesCreatedByRun(ioNominal, ioOtherRadius, ioNoFillet, ioRadii);
  }
  long GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                            QORListPtrQORFace& ioNoFillet) override {
    return Handled().GetFacesCreatedByRun(ioNominal, ioOtherRadius, ioNoFillet);
  }
  long GetWireBodiesOfEdgesToBeFilletedDuringRun(QORListPtrQORBody& ioBodies, QORRawCollint& ioResults) override {
    return Handled().GetWireBodiesOfEdgesToBeFilletedDuringRun(ioBodies, ioResults);
  }
  long GetAllComplexVertices(QORListPtrQORVertex& ioVertices) override {
    return Handled().GetAllComplexVertices(ioVertices);
  }
  long GetFailedVertexPatchVertices(QORListPtrQORVertex& ioVertices) override {
    return Handled().GetFailedVertexPatchVertices(ioVertices);
  }
  long SetVerticesForPatch(const QORListPtrQORVertex& iVertices) override {
    return Handled().SetVerticesForPatch(iVertices);
  }
  long SetPreviewOnly(unsigned char iOn) override { return Handled().SetPreviewOnly(iOn); }
  long SetCreationWithNominalRadiusPreferred(unsigned char iOn) override {
    return Handled().SetCreationWithNominalRadiusPreferred(iOn);
  }
  long SetSlopeEdges(const QORListPtrQOREdge& iEdges, const double iConvexRadius[2],
                     const double iConcaveRadius[2]) override {
    return Handled().SetSlopeEdges(iEdges, iConvexRadius, iConcaveRadius);
  }
};
QORVUXImplementItf(QORIPGMTopAutoFilletOnPlies);

class QORIPGMTopFilletAssistantImpl : public QORTopOperatorItf<QORIPGMTopFilletAssistant, QORTopFilletAssistant> {
  QORVUXDeclareItfImpl(QORIPGMTopFilletAssistant, QORIPGMTopOperator);

 public:
  void AddKeepFace(QORFace* iFace) override { Handled().AddKeepFace(iFace); }
  void AddRemoveFace(QORFace* iFace) override { Handled().AddRemoveFace(iFace); }
  void AddOnlyFace(QORFace* iFace) override { Handled().AddOnlyFace(iFace); }
  void AddPartingElement(QORPGMTopAutoFilletParting* iParting) override { Handled().AddPartingElement(iParting); }
  QORTopFilletAssistantOperationSet* GetFilletAssistantOperationSet() override {
    return Handled().GetFilletAssistantOperationSet();
  }
  QORTopFilletAssistantGroupSet* GetFilletAssistantGroupSet() override {
    return Handled().GetFilletAssistantGroupSet();
  }
};
QORVUXImplementItf(QORIPGMTopFilletAssistant);
}  // namespace
