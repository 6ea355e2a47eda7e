#pragma once
#include <gtest/gtest.h>

#include <memory>

#include "Operators/Assemble.h"
#include "Operators/Domains.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORHybridVariableOffsetOpe.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

/// A base surface of several sheets, and an offset of some of its faces.
struct Skin {
  explicit Skin(const std::vector<QORBody*>& iSheets, QORSoftwareConfiguration* iConfiguration = nullptr)
      : factory(iSheets[0]->GetFactory()), data(iConfiguration, &journal) {
    QORListPtrQORBody bodies;
    for (QORBody* sheet : iSheets) bodies.Append(sheet);
    const std::unique_ptr<QORHybAssemble> join(QORCreateNewTopAssemble(factory, QORTopData(), bodies));
    join->Run();
    base = iSheets.size() == 1 ? iSheets[0] : join->GetResult();
    offset.reset(QORCreateTopHybridVariableOffset(data, base));
  }

  /// The faces of the base surface that are nearest to these points, as a body of their own.
  QORBody* Part(const std::vector<QORMathPoint>& iPoints) const {
    QORListPtrQORCell faces;
    for (const QORMathPoint& point : iPoints) faces.AppendUnique(Shapes::FaceAt(base, point));
    const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(factory, QORTopData(), base, faces));
    extract->Run();
    return extract->GetResult();
  }
  QORBody* Add(QORBody* iArea, double iValue, short iOrientation = 1) {
    offset->AppendSubBody(iArea, iOrientation, {}, &iValue);
    return areas.emplace_back(iArea);
  }
  QORBody* AddVariable(QORBody* iArea, short iOrientation = 1) {
    offset->AppendSubBody(iArea, iOrientation, {}, nullptr);
    return areas.emplace_back(iArea);
  }

  QORBody* Run() {
    const auto error = QORTry([&] { offset->Run(); });
    if (error) ADD_FAILURE() << error->GetKey() << " " << error->GetShortMessage();
    return offset->GetResult();
  }
  /// Of the error that the run raises; empty when it ends well.
  std::string ErrorOf() {
    std::string key;
    if (QORError* const error = VUXTkCompatCtx::Run([&] { offset->Run(); })) key = error->GetKey(), error->Flush();
    return key;
  }

  QORGeoFactory* factory;
  QORBody* base;
  QORVUXJournalList journal;
  QORTopData data;
  std::unique_ptr<QORHybridVariableOffsetOpe> offset;
  std::vector<QORBody*> areas;
};

inline int CountFaces(QORBody* iBody) {
  QORListPtrQORCell faces;
  iBody->GetCells(2, faces);
  return faces.Size();
}
