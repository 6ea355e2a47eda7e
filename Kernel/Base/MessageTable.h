#pragma once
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
