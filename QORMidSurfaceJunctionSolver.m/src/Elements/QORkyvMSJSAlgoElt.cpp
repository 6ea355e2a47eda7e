/*
 * Keeps the status, success rate and weight of an element, and works them out from its children
 * where nobody has set them. Values are computed on demand and stored; a change of status or a new
 * child clears them in the element and in those above it, so that these compute theirs again. A
 * rate of -1 and the status not run mark what is not known yet.
 */
#include "QORkyvMSJSAlgoElt.h"

#include <cmath>

#include "Base/Trace.h"
#include "QORMSJSTopoUtil.h"

using Element = QORkyvMSJSAlgoElt;
QORVUXImplementMetaClass(QORkyvMSJSAlgoElt, QORkyvAlgoElt);
QORVUXImplementMetaClass(QORkyvMSJSConnectedElement, QORkyvMSJSAlgoElt);

Element::QORkyvMSJSAlgoElt(QORkyvMSJSContext* iContext, QORkyvMSJSContext::Chain iChain)
    : QORkyvAlgoElt(iContext, iContext->GetChain(iChain)), _Context(iContext) {}

void Element::AddChild(Element* iChild) {
  // A child that is already there changes nothing, so what was computed stays valid.
  if (!_Children.Insert(iChild)) return;
  iChild->_Parents.Insert(this);
  ResetStatus();
}

void Element::ResetStatus() {
  _Status = QORMSJSNotRun;
  _SuccessRate = -1;
  _LinearWeight = 0;
  // The values of parents rest on this one. The walk goes up without a mark of where it has been,
  // so elements must not be their own ancestors.
  for (Element* parent : _Parents) parent->ResetStatus();
}

void Element::SetStatus(QORMSJSStatus iStatus) {
  if (iStatus == _Status) return;
  // Has to come before the new status is stored, because it clears that of this element too.
  ResetStatus();
  _Status = iStatus;
  if (iStatus != QORMSJSNotRun) _SuccessRate = iStatus == QORMSJSOK ? 1 : iStatus == QORMSJSFailed ? 0 : 0.5;
}

void Element::UpdateStatus(QORMSJSStatus iStatus) {
  // The first report is taken as it is, a different one later makes it partial: failed and then OK
  // gives partial.
  SetStatus(_Status == QORMSJSNotRun || _Status == iStatus ? iStatus : QORMSJSPartial);
}

void Element::ComputeGlobalStatus(const Elements& iElements, QORMSJSStatus& oStatus) {
  int counts[4] = {0, 0, 0, 0};  // by status + 1
  for (Element* element : iElements) counts[element->GetStatus() + 1]++;
  const int failed = counts[1], good = counts[2], partial = counts[3];
  // Elements that have not run do not count: two good ones and one not run give OK.
  oStatus = partial || (failed && good) ? QORMSJSPartial : good ? QORMSJSOK : failed ? QORMSJSFailed : QORMSJSNotRun;
}

void Element::ComputeStatus() {
  if (_Children.empty() || _Status != QORMSJSNotRun) return;
  // Written straight into _Status: SetStatus would clear the parents and put a fixed rate where
  // ComputeSuccessRate is to take the mean of the children.
  ComputeGlobalStatus(_Children, _Status);
}

// The mean of those that ran, by their weights, or plainly where none has a weight.
void Element::ComputeGlobalSuccessRate(const Elements& iElements, double& oRate, double& oWeight) {
  double weights = 0, rates = 0, products = 0;
  int count = 0;
  for (Element* element : iElements) {
    if (element->GetStatus() == QORMSJSNotRun) continue;
    const double rate = element->GetSuccessRate(), weight = element->GetLinearWeight();
    weights += weight, rates += rate, products += rate * weight, count++;
  }
  // Rates 1 and 0 with weights 30 and 10 give 0.75 and weight 40; without weights they give 0.5
  // and weight 2.
  oRate = !count ? -1 : weights > 0 ? products / weights : rates / count;
  oWeight = !count ? 0 : weights > 0 ? weights : count;
}

void Element::ComputeSuccessRate() {
  ComputeStatus();
  if (!_Children.empty() && _SuccessRate < 0) ComputeGlobalSuccessRate(_Children, _SuccessRate, _LinearWeight);
}

void QORMSJSDumpCells(QORVUXOutput& ioOut, const char* iTitle, const QORAnyCells& iCells) {
  if (iCells.empty()) return;
  ioOut << iTitle;
  for (const QORCell* cell : iCells) ioOut << " " << QORVUXName(cell);
  ioOut << "\n";
}

void Element::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  auto* const self = const_cast<Element*>(this);  // what is asked for is computed first
  const QORMSJSStatus status = self->GetStatus();
  const double rate = self->GetSuccessRate();
  if (status != QORMSJSNotRun) ioOut << "  Status : " << QORMSJSTopoUtil::GetStatusText(status);
  // Rounded to two decimals: 0.33333 becomes 3333 and is shown as 33.33 %.
  if (status == QORMSJSPartial) ioOut << " (" << std::floor(rate * 10000 + 0.5) / 100 << " %)";
  ioOut << "\n  Linear Weight : " << self->GetLinearWeight() << "\n";
}
