/*
 * Builds a polyline straight from a list of positions, so that a test needs neither body nor mesh.
 * Each position becomes a frontier node with its normal along z, a frontier over these nodes
 * initialises the line, and the container is then tied to that line. Extracts can be taken as soon
 * as the constructor is done.
 */
#pragma once
// A polyline through given points, with extracts on it.
#include <gtest/gtest.h>

#include <vector>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Extract.h"
#include "AutoBase/Frontiers.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Support.h"

struct CoursePointData : QORAutoBasePolyPointData {
  int GetScanType() override { return 1; }
};
struct CourseNode : QORAutoBaseFrontierNode {
  explicit CourseNode(const QORMathPoint& iPosition) : QORAutoBaseFrontierNode(iPosition, {0, 0, 1}, nullptr) {}
  QORAutoBasePolyPointData* CreatePointData() const override { return new CoursePointData; }
};

struct Course {
  Course(QORTopOracle* iOracle, const std::vector<QORMathPoint>& iPoints, bool iClosed = false)
      : shell(iOracle), support(iOracle, nullptr, nullptr), line(iOracle, &shell), container(iOracle) {
    QORListPtrQORAutoBaseFrontierNode nodes;
    for (const QORMathPoint& point : iPoints) nodes.Append(new CourseNode(point));
    QORAutoBaseFrontier frontier(iClosed, &support, nodes);
    line.InitFromFrontier(&frontier);
    container.SetPolyLine(&line);
  }
  QORAutoBasePolyLineExtract* Extract(int iFrom, int iTo) {
    auto* const extract = new QORAutoBasePolyLineExtract(container.GetOracle(), &container);
    // Both ends are included and points count from 1: Extract(1, 4) takes the first four.
    for (int i = iFrom; i <= iTo; i++) extract->AddPoint(i, 1);
    EXPECT_TRUE(container.AddExtract(extract));
    return extract;
  }
  // The line is given the address of shell, which therefore stays declared before it.
  QORAutoBaseAtomicOperation shell;
  QORAutoBasePolyLineSupport support;
  QORAutoBasePolyLine line;
  QORAutoBasePolyLineExtractContainer container;
};
