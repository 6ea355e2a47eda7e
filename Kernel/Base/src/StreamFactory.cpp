/*
 * Describes two classes to the meta-class system and answers which library an operator belongs to
 * and which operators can be had. The initialiser at the end registers the factory while the
 * library is being loaded, before its functions are asked for.
 */
#include "Base/StreamFactory.h"

#include <cstring>

QORMetaClass* QORCreateInstanceMetaObject() {
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, "QORICreateInstance", QORMetaClass::Class, QORBaseUnknown::MetaObject(),
                                   "QORNull", "Halvo", sizeof(QORICreateInstance));
}

// Allocates with new[], so the receiver releases the text with delete[]. iText must not be null.
char* QORNewText(const char* iText) {
  const size_t size = std::strlen(iText) + 1;
  return static_cast<char*>(std::memcpy(new char[size], iText, size));
}

QORMetaClass* QORHalvoOpStreamFactory::MetaObject() {
  static QORMetaClass* slot = nullptr;
  return QORMetaClass::GetOrCreate(slot, ClassName(), QORMetaClass::Class, QORExtVUXReplay::MetaObject(), "QORNull",
                                   "Halvo", sizeof(QORHalvoOpStreamFactory));
}

// One operator is assigned to another library; other names, and null too, get "QORHalvo".
long QORHalvoOpStreamFactory::GetSharedlibOfOperator(const char* iOperator, char*& oLibrary) {
  const bool isOfOthers = iOperator && !std::strcmp(iOperator, "VUXLumoShapeSelectFace");
  oLibrary = QORNewText(isOfOthers ? "VUXLumoOperator" : "QORHalvo");
  return S_OK;
}

// Appends to what the list already holds, without clearing it.
long QORHalvoOpStreamFactory::GetAvailableOperators(QORListValQORString& ioOperators) {
  for (const char* id :
       {"TopAutoFillet", "TopSingleAutoFillet", "TopMetaAutoFillet", "TopAutoFilletOnPlies", "TopAutoDraft",
        "FilletWithBlend", "QORTopAutoParallelVUXReplay", "QORTopAutoParallel", "HybridVariableOffset",
        "HVOConstraintsComputer", "HVOSplit", "FuzzySurfaceOffset", "FuzzySimplify", "AutoMidSurfaceOpe",
        "QORTopFacesMapInSimilarBodies", "QORMidSurfaceJunctionSolver"})
    ioOperators.Append(id);
  return S_OK;
}

static const bool isKnown = QORHalvoOpStreamFactoryCreate::Register();
