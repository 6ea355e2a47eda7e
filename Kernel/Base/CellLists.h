#pragma once
// Lists of what bodies are made of; forward declarations of the elements do.
#include "Base/Collection.h"

class QORBody;
class QORCell;
class QORDomain;
class QOREdge;
class QORFace;
class QORGeometry;
class QORLoop;
class QORLump;
class QORShell;
class QORVertex;
class QORVolume;
class QORWire;
using QORIVUXObject = QORGeometry;  // another name for it

QORDeclareListPtr(QORGeometry);
QORDeclareListPtr(QORBody);
QORDeclareListPtr(QORCell);
QORDeclareListPtr(QORVertex);
QORDeclareListPtr(QOREdge);
QORDeclareListPtr(QORFace);
QORDeclareListPtr(QORVolume);
QORDeclareListPtr(QORDomain);
QORDeclareListPtr(QORLoop);
QORDeclareListPtr(QORWire);
QORDeclareListPtr(QORShell);
QORDeclareListPtr(QORLump);
using QORListPtrQORIVUXObject = QORListPtrQORGeometry;
