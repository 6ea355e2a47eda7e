/*
 * Holds what a user or a record specifies for one junction: an ordered row of connections, each
 * with edges, faces, type, extrapolation length and main mark, plus flags for the whole.
 * Connections are addressed by numbers from 1, and the setters and getters go through Find, which
 * tolerates numbers that don't exist. Two inputs with the same borders, in the same or opposite
 * order, can be merged into a new one. A single description both reads and writes records, and
 * older layouts are translated to today's types after the connections have been read.
 */
#include "QORMidSurfaceJunctionInput.h"

#include <algorithm>

#include "Base/Trace.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

using Input = QORMidSurfaceJunctionInput;
QORVUXImplementMetaClass(QORMidSurfaceJunctionInput, QORVUXVirtual);

Input::QORMidSurfaceJunctionInput(const QORListPtrQOREdge iEdges[2], const double iLengths[2]) {
  SetCouple(iEdges, iLengths);
}

// Replaces all connections by two main, extrapolated ones; the flags for the whole junction are
// kept.
void Input::SetCouple(const QORListPtrQOREdge iEdges[2], const double iLengths[2]) {
  _Connections.clear();
  for (int side : {0, 1}) AddConnection(iEdges[side], iLengths[side], QORMSJSExtrapol, 1);
}

// The number just past the end wraps round to the first connection, so a caller can ask for the
// successor of the last one. With three connections, 4 gives the first, while 0 and 5 give null;
// with none, 1 wraps to itself and still gives null.
const Input::Connection* Input::Find(int i) const {
  const int count = GetNbConnections();
  if (i == count + 1) i = 1;
  return i >= 1 && i <= count ? &_Connections[size_t(i) - 1] : nullptr;
}

// The new connection goes before the one at iPosition, and to the end for a position outside 1 to
// count. The reference holds only until the next insertion or removal, as these can move the
// elements.
Input::Connection& Input::Insert(int iPosition) {
  const bool isThere = iPosition >= 1 && iPosition <= GetNbConnections();
  return *_Connections.emplace(isThere ? _Connections.begin() + iPosition - 1 : _Connections.end());
}

// ------------------------------------------------------------------ connections

void Input::AddConnection(const QORListPtrQOREdge& iEdges, double iLength, QORMSJSConnectionType iType,
                          unsigned char iIsMain, int iPosition) {
  Connection& connection = Insert(iPosition);
  connection._Edges.Insert(iEdges);
  connection._ExtrapolationLength = iLength;
  connection._Type = iType;
  connection._Main = iIsMain;
}
void Input::AddConnection(int iPosition) { Insert(iPosition); }
// The position −1 is out of range and thus means the end.
void Input::AddConnection(const QORListPtrQORFace& iFaces) { Insert(-1)._Faces.Insert(iFaces); }
void Input::RemoveConnection(int i) {
  // The place is taken from the pointer and not from i, because Find may have wrapped: with three
  // connections, 4 removes the first.
  if (const Connection* connection = Find(i))
    _Connections.erase(_Connections.begin() + (connection - &_Connections[0]));
}

void Input::SetConnectionEdges(int i, const QOREdgeHashTable& iEdges, unsigned char iAppend) {
  QORListPtrQOREdge edges;
  // The edges are copied out before the connection is cleared, so the table may be the
  // connection's own, as GetConnectionEdges returns it.
  iEdges.ConvertToList(edges);
  if (Connection* connection = Find(i)) {
    if (!iAppend) connection->_Edges.RemoveAll();
    connection->_Edges.Insert(edges);
  }
}
void Input::SetConnectionFaces(int i, const QORFaceHashTable& iFaces, unsigned char iAppend) {
  QORListPtrQORFace faces;
  iFaces.ConvertToList(faces);
  if (Connection* connection = Find(i)) {
    if (!iAppend) connection->_Faces.RemoveAll();
    connection->_Faces.Insert(faces);
  }
}
// iAppend concerns edges and faces only; length, type and main mark are overwritten either way. An
// unknown number changes nothing.
void Input::UpdateConnection(int i, const QORListPtrQOREdge& iEdges, double iLength, const QORListPtrQORFace& iFaces,
                             QORMSJSConnectionType iType, unsigned char iIsMain, unsigned char iAppend) {
  Connection* const connection = Find(i);
  if (!connection) return;
  if (!iAppend) connection->_Edges.RemoveAll(), connection->_Faces.RemoveAll();
  connection->_Edges.Insert(iEdges);
  connection->_Faces.Insert(iFaces);
  connection->_ExtrapolationLength = iLength;
  connection->_Type = iType;
  connection->_Main = iIsMain;
}
void Input::SetConnectionType(int i, QORMSJSConnectionType iType) {
  if (Connection* connection = Find(i)) connection->_Type = iType;
}
void Input::SetExtrapolationLength(int i, double iLength) {
  if (Connection* connection = Find(i)) connection->_ExtrapolationLength = iLength;
}
void Input::SetMainConnection(int i, unsigned char iIsMain) {
  if (Connection* connection = Find(i)) connection->_Main = iIsMain;
}

const QOREdgeHashTable& Input::GetConnectionEdges(int i) const {
  // The result is a reference, so an unknown number needs an empty table that outlives the call.
  static const QOREdgeHashTable none;
  const Connection* const connection = Find(i);
  return connection ? connection->_Edges : none;
}
const QORFaceHashTable& Input::GetConnectionFaces(int i) const {
  static const QORFaceHashTable none;
  const Connection* const connection = Find(i);
  return connection ? connection->_Faces : none;
}
// Adds to what ioEdges already holds and doesn't clear it.
void Input::GetAllConnectionEdges(QOREdgeHashTable& ioEdges) const {
  QORListPtrQOREdge edges;
  for (const Connection& connection : _Connections) connection._Edges.ConvertToList(edges);
  ioEdges.Insert(edges);
}
QORMSJSConnectionType Input::GetConnectionType(int i) const {
  const Connection* const connection = Find(i);
  return connection ? connection->_Type : QORMSJSUndefined;
}
double Input::GetExtrapolationLength(int i) const {
  const Connection* const connection = Find(i);
  return connection ? connection->_ExtrapolationLength : 0;
}
unsigned char Input::IsMainConnection(int i) const {
  const Connection* const connection = Find(i);
  return connection ? connection->_Main : 0;
}

// Takes the question as a pointer to a member function, asks it for each number from 1 and adds up
// the answers, true counting as 1.
int Input::Count(bool (Input::*iIs)(int) const) const {
  int count = 0;
  for (int i = 1; i <= GetNbConnections(); i++) count += (this->*iIs)(i);
  return count;
}

// ------------------------------------------------------------------ equal inputs

namespace {

template <class Table>
bool HoldTheSame(const Table& iOne, const Table& iOther) {
  // With equal sizes, finding each element of one table in the other is enough, since a table
  // holds a cell once. The order of the cells doesn't matter.
  bool areSame = iOne.Size() == iOther.Size();
  for (int i = 1; i <= iOne.Size() && areSame; i++) areSame = iOther.Contains(iOne[i]);
  return areSame;
}

// What goes on until it meets the others wins over all else, then fills, then plain blends.
QORMSJSConnectionType Merged(QORMSJSConnectionType iOne, QORMSJSConnectionType iOther) {
  if (iOne == iOther || iOther == QORMSJSUndefined) return iOne;
  if (iOne == QORMSJSUndefined) return iOther;
  // Extrapol and blend G0 give extrapol, fill and blend G1 give fill. Blend G1 and blend target
  // are not in this list, so those two together give undefined.
  for (QORMSJSConnectionType type : {QORMSJSExtrapol, QORMSJSFill, QORMSJSBlendG0})
    if (iOne == type || iOther == type) return type;
  return QORMSJSUndefined;
}

}  // namespace

bool Input::HasBordersOf(const Input& iOther, bool iReversed) const {
  const int count = GetNbConnections();
  if (iOther.GetNbConnections() != count) return false;
  for (int i = 1; i <= count; i++) {
    // Reversed, three connections are compared as 1 with 3, 2 with 2 and 3 with 1. Types, lengths
    // and flags play no part.
    const int other = iReversed ? count + 1 - i : i;
    if (!HoldTheSame(GetConnectionEdges(i), iOther.GetConnectionEdges(other)) ||
        !HoldTheSame(GetConnectionFaces(i), iOther.GetConnectionFaces(other)))
      return false;
  }
  return true;
}

// Neither input is changed: the caller gets a new object in the order of this one, or null when
// the borders differ. A flag or main mark set in either input is set in the result, and of the
// lengths 5 and 8 it keeps 8.
Input* Input::IsEquivalentTo_aux(const Input& iOther, bool iReversed) const {
  if (!HasBordersOf(iOther, iReversed)) return nullptr;
  auto* const merged = new Input(*this);
  merged->_Cyclic |= iOther._Cyclic;
  merged->_WithContact |= iOther._WithContact;
  merged->_TrueJunction |= iOther._TrueJunction;
  for (size_t i = 0; i < _Connections.size(); i++) {
    const Connection& other = iOther._Connections[iReversed ? _Connections.size() - 1 - i : i];
    Connection& own = merged->_Connections[i];
    own._ExtrapolationLength = std::max(own._ExtrapolationLength, other._ExtrapolationLength);
    own._Main |= other._Main;
    own._Type = Merged(own._Type, other._Type);
  }
  return merged;
}

// The same order is tried first, so the reversed one counts only when that fails.
Input* Input::IsEquivalentTo(const Input& iOther) const {
  Input* const merged = IsEquivalentTo_aux(iOther, false);
  return merged ? merged : IsEquivalentTo_aux(iOther, true);
}

// Mode 1 compares in reverse, mode 2 tries both orders, and other modes the same order only.
// Unlike IsEquivalentTo, it demands equal contact flags and merges nothing but the lengths.
// *oMerged is written only for a match with a different object; for the same object the answer is
// 1 and it stays untouched.
unsigned char Input::IsEquivalentTo_DEPRECATED(const Input& iOther, Input** oMerged, short iMode) const {
  if (&iOther == this) return 1;
  if (_WithContact != iOther._WithContact) return 0;
  const bool isReversed = iMode == 1;
  // The nested call runs with mode 1, which doesn't call again, so this ends after one step.
  if (!HasBordersOf(iOther, isReversed)) return iMode == 2 && IsEquivalentTo_DEPRECATED(iOther, oMerged, 1);
  if (!oMerged) return 1;
  *oMerged = new Input(*this);
  for (size_t i = 0; i < _Connections.size(); i++) {
    double& length = (*oMerged)->_Connections[i]._ExtrapolationLength;
    length = std::max(length, iOther._Connections[isReversed ? _Connections.size() - 1 - i : i]._ExtrapolationLength);
  }
  return 1;
}

// ------------------------------------------------------------------ dump and record

void Input::Dump(QORVUXOutput& ioOut) const {
  // Indexed by the type's value, so the texts must stay in the order of the enumeration.
  static const char* const types[] = {"Extrapol", "Blend G0", "Fill", "Blend G1", "Blend Target"};
  int number = 0;
  for (const Connection& connection : _Connections) {
    ioOut << "  ##### CONNECTION " << ++number << " #####\n  SET CONNECTION_TYPE  " << int(connection._Type);
    // A negative type has no text and is printed as a number alone.
    if (connection._Type >= 0) ioOut << "  # " << types[connection._Type];
    ioOut << "\n";
    if (connection._Main) ioOut << "  SET MAIN_CONNECTION  1\n";
    // Fills, and connections given by faces alone, are printed without a length.
    if (connection._Edges.Size() && connection._Type != QORMSJSFill)
      ioOut << "  SET EXTRAPOLATION_LENGTH  " << connection._ExtrapolationLength << "\n";
    for (int i = 1; i <= connection._Edges.Size(); i++)
      ioOut << "  SET BORDER_EDGE  tag" << connection._Edges[i]->GetPersistentTag() << "\n";
    for (int i = 1; i <= connection._Faces.Size(); i++)
      ioOut << "  SET FACE  tag" << connection._Faces[i]->GetPersistentTag() << "\n";
    ioOut << "  ### END CONNECTION " << number << " ###\n\n";
  }
  if (_Cyclic) ioOut << "  SET CYCLIC  1\n\n";
  if (_WithContact) ioOut << "  SET SKIN_CONTACT  1\n\n";
  if (!_TrueJunction) ioOut << "  SET TRUE_JUNCTION  0  # Orphan connection\n\n";
}

namespace {

void DescribeFlag(QORRecordFields& ioFields, const char* iLabel, unsigned char& ioFlag) {
  // Records hold flags as shorts. Whatever nonzero value comes in, the flag ends up as exactly 1.
  short flag = ioFlag;
  ioFields(iLabel, flag);
  ioFlag = flag != 0;
}

// Up to layout 6 a blend at the end of a junction was the main one.
short OldCode(QORMSJSConnectionType iType, bool iIsMain) {
  // Blend G0 becomes 1 or 0 depending on the main mark, and fill becomes 2. The old codes have
  // nothing for blend G1 and blend target, so these go out as −1 like extrapolation.
  return iType == QORMSJSBlendG0 ? iIsMain : iType == QORMSJSFill ? 2 : -1;
}

}  // namespace

// Serves both directions, so the order of the calls is the layout of the record and may not change
// for existing versions. When writing, the cells come from the connection, edges before faces;
// when reading, they are filled from the record and sorted back by what they are.
void Input::DescribeConnection(QORRecordFields& ioFields, Connection& ioConnection) {
  std::vector<QORCell*> cells;
  for (int i = 1; i <= ioConnection._Edges.Size(); i++) cells.push_back(ioConnection._Edges[i]);
  for (int i = 1; i <= ioConnection._Faces.Size(); i++) cells.push_back(ioConnection._Faces[i]);
  int count = int(cells.size());
  ioFields("NbCells", count);
  if (ioFields.IsReading()) {
    // This has to come before the resize, as a negative count would turn into a huge size there.
    if (count < 0 || count > ioFields.GetStream().GetRemaining()) ioFields.Refuse("it holds fewer cells than it says");
    cells.resize(size_t(count));
  }
  ioFields.Length("ExtrapolationLength", ioConnection._ExtrapolationLength);
  const bool isOld = ioFields.GetVersion() < 7;
  short type = isOld ? OldCode(ioConnection._Type, ioConnection._Main) : short(ioConnection._Type);
  if (ioFields.GetVersion() >= 1) ioFields("ConnectionType", type);
  if (type < -1 || type > QORMSJSBlendTarget) ioFields.Refuse("a connection has a type that does not exist");
  if (!isOld) DescribeFlag(ioFields, "MainConnection", ioConnection._Main);
  for (QORCell*& cell : cells) ioFields("CellTag", cell);
  if (!ioFields.IsReading()) return;
  // For layouts 1 to 6 this is still the old code and not a real type; TakeOldTypes translates it
  // once all connections are there.
  ioConnection._Type = QORMSJSConnectionType(type);
  for (QORCell* cell : cells) {
    // A tag can come back without a cell; such an entry is left out.
    if (!cell) continue;
    if (QOREdge* edge = cell->CastToEdge()) ioConnection._Edges.Insert(edge);
    if (QORFace* face = cell->CastToFace()) ioConnection._Faces.Insert(face);
  }
}

void Input::Describe(QORRecordFields& ioFields) {
  const short version = ioFields.GetVersion();
  ioFields.Each("NbConnections", _Connections,
                [this](QORRecordFields& ioOne, Connection& ioConnection) { DescribeConnection(ioOne, ioConnection); });
  // Must wait until the whole row has been read, because the translation depends on which
  // connections are first and last.
  if (ioFields.IsReading() && version >= 1 && version < 7) TakeOldTypes();
  if (version >= 7) DescribeFlag(ioFields, "Cyclic", _Cyclic);
  if (version >= 3) DescribeFlag(ioFields, "SkinContact", _WithContact);
  if (version >= 5) DescribeFlag(ioFields, "TrueJunction", _TrueJunction);
  // Only layout 0 goes on: it has no type for each connection but one method for the whole
  // junction.
  if (version > 0) return;
  short method = QORMSJSAllExtrapol;
  ioFields("ResolutionMethod", method);
  if (ioFields.IsReading()) SetGlobalResolutionMethod(QORMSJSGlobalMethod(method));
}

// The codes that were read as types stand for: −1 extrapolation, 0 blend, 1 main blend, 2 fill.
void Input::TakeOldTypes() {
  for (Connection& connection : _Connections) {
    const int code = connection._Type;
    const bool isEnd = &connection == &_Connections.front() || &connection == &_Connections.back();
    connection._Type = code == 2 ? QORMSJSFill : code == -1 ? QORMSJSExtrapol : QORMSJSBlendG0;
    // The first and last connections become main unless they are fills. Codes −1, 0, 1 give a main
    // extrapol, a plain blend and a main blend; codes 0, 0, 2 give a main blend, a plain blend and
    // a fill that isn't main.
    connection._Main = code == 1 || (isEnd && code != 2);
  }
}

void Input::SetGlobalResolutionMethod(QORMSJSGlobalMethod iMethod) {
  for (Connection& connection : _Connections) {
    const bool isEnd = &connection == &_Connections.front() || &connection == &_Connections.back();
    if (connection._ExtrapolationLength < 0) connection._Type = QORMSJSFill;  // how the first layout told a fill
    // Fills keep their type and main mark whatever the method is, including those just recognised
    // by a negative length.
    if (connection._Type == QORMSJSFill) continue;
    // With ends blend, three connections become blend, extrapol, blend. A method other than that
    // and all extrapol makes each of them a blend.
    const bool isBlend = iMethod == QORMSJSEndsBlend ? isEnd : iMethod != QORMSJSAllExtrapol;
    connection._Type = isBlend ? QORMSJSBlendG0 : QORMSJSExtrapol;
    // Main marks are only added here, never taken away. Inner blends get one only with all blend;
    // the ends get one whenever they are blended.
    connection._Main |= isBlend && (isEnd || iMethod == QORMSJSAllBlend);
  }
}
