#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRepTools_History.hxx>
#include <Standard_Failure.hxx>
#include <TopTools_ListOfShape.hxx>
#include <TopoDS_Shape.hxx>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "Base/Export.h"
#include "Base/OcctGuard.h"

using QORShapes = std::vector<TopoDS_Shape>;

/// One journal entry that an algorithm knows for certain. Types and their meaning are those of QORVUXJournal::Type.
struct QORShapeItem {
  int type;
  QORShapes first, last;
  int info = 0;  // QORVUXJournalInfo of the item, 0 = none
};

/// What an algorithm tells of its work, in the one form in which kernel operators pass it on. It need not be complete:
/// the journal is completed from it by place, by neighbours and by inheritance. Answers may name shapes that are not in
/// the result; they are ignored.
struct QORShapeHistory {
  enum Kind {
    InPlace,  // every new cell lies on its origins: cutting, joining, dividing
    Moves,    // cells keep their neighbours but change place: offsets, drafts, deformations
    Rounds    // new faces replace edges and vertices: fillets
  };
  Kind kind = InPlace;
  double reach = 0;  // how far from its origins a new cell may lie
  std::function<QORShapes(const TopoDS_Shape&)> modified, generated;
  std::vector<QORShapeItem> items;  // stand in the journal as they are; the rest is completed round them
  double resolution = 0;            // closer points are one point; 0: as in the model
};

/// Cells that an algorithm could not treat, with the reason in a few plain words ("the radius is too large here").
struct QORShapeFault {
  QORShapes cells;
  std::string reason;
};

/// What an algorithm on OCCT shapes hands back. A null shape = no result, and then `faults` says where and why.
struct QORShapeOutcome {
  TopoDS_Shape shape;
  QORShapeHistory history;
  std::vector<QORShapeFault> faults;
};

/// The history of any OCCT class that answers Modified and Generated. Both return a member that the next call
/// overwrites, and some throw for cells they do not know: an exception means "nothing told".
template <class Algorithm>
QORShapeHistory QORHistoryOf(std::shared_ptr<Algorithm> iAlgorithm,
                             QORShapeHistory::Kind iKind = QORShapeHistory::InPlace, double iReach = 0) {
  auto ask = [iAlgorithm](auto iMethod) {
    return [iAlgorithm, iMethod](const TopoDS_Shape& iShape) -> QORShapes {
      try {
        const TopTools_ListOfShape& images = iMethod(*iAlgorithm, iShape);
        return {images.begin(), images.end()};
      } catch (const Standard_Failure& failure) {
        QORPassOnMishap(failure);
        return {};
      }
    };
  };
  QORShapeHistory history;
  history.kind = iKind;
  history.reach = iReach;
  history.modified =
      ask([](Algorithm& a, const TopoDS_Shape& s) -> const TopTools_ListOfShape& { return a.Modified(s); });
  history.generated =
      ask([](Algorithm& a, const TopoDS_Shape& s) -> const TopTools_ListOfShape& { return a.Generated(s); });
  return history;
}

/// The same of a finished OCCT history.
QORExport QORShapeHistory QORHistoryOf(const Handle(BRepTools_History) & iHistory);

/// The history of one of our own algorithms that keeps pairs (origin, image) as it goes.
class QORExport QORShapeTable {
 public:
  void Modified(const TopoDS_Shape& iFrom, const TopoDS_Shape& iTo);
  void Generated(const TopoDS_Shape& iFrom, const TopoDS_Shape& iTo);
  QORShapeHistory GetHistory(QORShapeHistory::Kind iKind = QORShapeHistory::InPlace, double iReach = 0) const;

 private:
  struct Pair {
    TopoDS_Shape from, to;
  };
  std::vector<Pair> _modified, _generated;
};

/// Two algorithms one after the other, as one. A cell that the second one does not mention went through it unchanged.
QORExport QORShapeHistory QORChained(const QORShapeHistory& iFirst, const QORShapeHistory& iSecond);
