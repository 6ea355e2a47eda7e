#include "AutoBase/SkinExtension.h"

#include "NotBuilt.h"

QORVUXImplementMetaClass(QORAutoBaseG2SkinExtrapol, QOROracleObject);
long QORAutoBaseG2SkinExtrapol::Run() { QORAutoBaseNotBuilt(); }
