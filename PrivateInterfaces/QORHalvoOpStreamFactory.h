/*
 * Finds the library for an operator's name in one fixed table, which also supplies the list of
 * available names, so each listed name can be looked up.
 */
#pragma once
#include <cstring>

#include "Base/Replay.h"

/// Where the loaders of the recordable operators lie.
class QORHalvoOpStreamFactory : public QORExtVUXReplay {
 public:
  // A null or unknown name gives E_FAIL and leaves the output null.
  long GetSharedlibOfOperator(const char* iOperator, char*& oLibrary) override {
    oLibrary = nullptr;
    for (const Entry& entry : _entries)
      if (iOperator && !std::strcmp(entry.operation, iOperator)) {
        // A copy that the caller owns, made with new[]: "Signatures" takes 10 characters and the
        // final zero, 11 in all.
        oLibrary = new char[std::strlen(entry.library) + 1];
        std::strcpy(oLibrary, entry.library);
        return S_OK;
      }
    return E_FAIL;
  }
  long GetAvailableOperators(QORListValQORString& ioOperators) override {
    for (const Entry& entry : _entries) ioOperators.Append(entry.operation);
    return S_OK;
  }

 private:
  struct Entry {
    const char *operation, *library;
  };
  static constexpr Entry _entries[] = {
      {"FilletWithBlend", "AutoFillet"},
      {"TopAutoFilletOnPlies", "AutoFillet"},
      {"QORTopFacesMapInSimilarBodies", "Signatures"},
      {"TopGridToNupbsSurOperator", "Signatures"},
      {"TopNupbsSurToGridOperator", "Signatures"},
      {"WallThickness3D", "WallThickness"},
  };
};
