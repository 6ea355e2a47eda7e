#pragma once
#include <cstring>
#include <initializer_list>

#include "Base/Text.h"

/// The messages of a library, one line each, entered while it is loaded:
///
///   static const QORMessageTable messages("QORTopologicalOperators", {{"TooLarge_6125", "The radius is too large."}});
struct QORMessageTable {
  struct Line {
    const char *key, *text;
  };
  QORMessageTable(const char* iCatalogue, std::initializer_list<Line> iLines) {
    for (const Line& line : iLines) QORSetMessageText(iCatalogue, line.key, line.text);
  }
};

/// A message that callers may test for: one line in a header of its module, which enters its text too.
///
///   inline const QORMessageKey QORNoSharpEdge("TopOpInAutoFilletNoFilletToBeDone_ERR_8053", "No edge is sharp.");
///
///   Fail(QORNoSharpEdge, edges);                    // in the operator
///   if (QORNoSharpEdge == error->GetKey()) return;  // in the program that calls it
class QORMessageKey {
 public:
  QORMessageKey(const char* iKey, const char* iText, const char* iCatalogue = "QORTopologicalOperators") : _key(iKey) {
    QORSetMessageText(iCatalogue, iKey, iText);
  }
  operator const char*() const { return _key; }
  bool operator==(const char* iKey) const { return iKey && !std::strcmp(_key, iKey); }

 private:
  const char* _key;
};
