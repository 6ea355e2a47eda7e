#pragma once
// Which supports of a shell meet along sharp edges, how, and with what radii a fillet between them is to be made.
#include <memory>
#include <unordered_map>
#include <vector>

#include "AutoBase/Objects.h"
#include "QORAutoFilletRadiusData.h"

/// The radii of a run.
class QORExport QORAutoFilletRadiiSpecification {
 public:
  virtual ~QORAutoFilletRadiiSpecification() = default;
  /// Convexity +1 or -1.
  virtual double GetRadius(const QORAutoBasePolyLineSupport* iFirst, const QORAutoBasePolyLineSupport* iSecond,
                           int iConvexity) const;
  void SetConvexRadius(double iRadius) { _convex = iRadius; }
  void SetConcaveRadius(double iRadius) { _concave = iRadius; }
  double GetConvexRadius() const { return _convex; }
  double GetConcaveRadius() const { return _concave; }

 private:
  double _convex = 0, _concave = 0;
};

/// One of the two radii of a link; 0 until it is set.
struct QORAutoFilletRadius {
  double value = 0;
};

/// What is known of two supports that meet.
class QORExport QORAutoFilletFaceLink {
 public:
  void SetKey(int iKey) { _key = iKey; }
  int GetKey() const { return _key; }  // +1 convex, -1 concave, 0 both
  void SetFirstRadius(double iRadius) { _first = {iRadius}; }
  double GetFirstRadius() const { return _first.value; }  // where it is convex
  void SetSecondRadius(double iRadius) { _second = {iRadius}; }
  double GetSecondRadius() const { return _second.value; }  // where it is concave

 private:
  int _key = 0;
  QORAutoFilletRadius _first, _second;
};
QORDeclareListPtr(QORAutoFilletFaceLink);

/// Supports whose fillets have to do with each other, such as those round a vertex.
class QORExport QORAutoFilletPolyLineSupportGroup {
 public:
  using Supports = QORListPtrQORAutoBasePolyLineSupport;
  void AddGroup(const Supports& iSupports);  // unless it is known
  int GetNumberOfGroups() const { return int(_groups.size()); }
  const Supports& GetGroup(int iNumber) const;
  /// The first group with all of these; exact: and with no others. 0: there is none.
  int FindGroup(const Supports& iSupports, bool iExact = false) const;

 private:
  std::vector<Supports> _groups;
  std::unordered_map<const QORAutoBasePolyLineSupport*, std::vector<int>> _groupsOf;
};

class QORExport QORAutoBasePolyLineSupportConnexion : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineSupportConnexion);

 public:
  QORAutoBasePolyLineSupportConnexion(QORTopOracle* iOracle, const QORAutoFilletRadiiSpecification* iRadii);
  ~QORAutoBasePolyLineSupportConnexion() override;
  void SetRadiusData(const QORListValQORAutoFilletRadiusData& iRadii) { _edgeRadii = iRadii; }
  /// Supports that do not count: those on both sides of one are linked across it.
  void SetSelectedSupports(const QORListPtrQORAutoBasePolyLineSupport& iSupports) { _selected = iSupports; }

  /// Links the supports of the shell. Edges that are neither convex nor concave become an error at the oracle, planes
  /// that face each other within two radii a warning. Radii of edges are found in the second body.
  void Compute(QORPersistentBody* iBody, QORAutoBaseAtomicOperation* iOperation, bool iWithVertices,
               QORPersistentBody* iRadiiBody);
  bool HasLinks() const { return _hasLinks; }
  const QORAutoFilletPolyLineSupportGroup& GetVertexGroups() const { return _vertexGroups; }

  /// Appends those with this key or with key 0; key 0: all.
  void GetConnectedSupports(const QORAutoBasePolyLineSupport* iSupport,
                            QORListPtrQORAutoBasePolyLineSupport& ioSupports, short iKey) const;
  void GetConnectedSupportsAndKeys(const QORAutoBasePolyLineSupport* iSupport,
                                   QORListPtrQORAutoBasePolyLineSupport& ioSupports, QORRawCollint& ioKeys) const;
  QORAutoFilletFaceLink* GetConnection(const QORAutoBasePolyLineSupport* iFirst,
                                       const QORAutoBasePolyLineSupport* iSecond) const;  // null when they do not meet

 private:
  struct Link {
    int partner;
    std::unique_ptr<QORAutoFilletFaceLink> data;
  };
  const std::vector<Link>& LinksOf(const QORAutoBasePolyLineSupport* iSupport) const;
  QORAutoFilletFaceLink* AddLink(int iFrom, int iTo, int iKey, double iFirst, double iSecond);
  void FillSupportGraph(QORAutoBaseAtomicOperation* iOperation, bool iWithVertices, QORPersistentBody* iRadiiBody,
                        QORListPtrQOREdge& ioUndecided);
  void RecordVertices(QORAutoBaseAtomicOperation* iOperation, const QORListPtrQORVertex& iVertices);
  void BridgeSelectedSupports();
  void WarnOfFacingPlanes(QORAutoBaseAtomicOperation* iOperation);

  const QORAutoFilletRadiiSpecification* _radii;
  QORListValQORAutoFilletRadiusData _edgeRadii;
  QORListPtrQORAutoBasePolyLineSupport _supports, _selected;
  std::vector<std::vector<Link>> _links;  // by the number of the support, from 1
  QORAutoFilletPolyLineSupportGroup _vertexGroups;
  bool _hasLinks = false;
};
