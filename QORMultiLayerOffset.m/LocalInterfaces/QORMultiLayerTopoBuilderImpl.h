#pragma once
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/TopoData.h"
#include "Persistence/PersistentOperator.h"
#include "QORMLORecords.h"

class QORRecordFields;
class QORTopTransitionZoneOpe;
namespace layers {
class Laminate;
class Scratch;
}  // namespace layers

/// The run of a topology builder. It answers from what the layers are made of: the same plies, heights and zones.
class QORMultiLayerTopoBuilderImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORMultiLayerTopoBuilderImpl);

 public:
  using QORPersistentExtTopOperator::QORPersistentExtTopOperator;
  ~QORMultiLayerTopoBuilderImpl() override;

  int RunPersistentOperator() override;
  void JustAfterRunPersistentOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  const QORMLOTopoData& GetTopoData() const { return *_topoData; }

  std::vector<QORMLOFaceLayeringInfo> faces;
  std::vector<QORMLOLayerInfoForMLR> layers;
  std::vector<QORMLOLayerConnection> connections;
  double zoneLength = -1;  // below 0: the preset

 private:
  using Point = QORMLOPolygonPoint;
  using Points = std::vector<Point*>;
  /// An edge at which a layer steps or draws back, the face on which its zone lies, the other one, and how far it moves
  /// there.
  struct MLOLayerStep {
    QOREdge* edge;
    QORFace *low, *high;
    double height;
  };
  /// One zone to be made; its steps follow each other.
  struct MLOZoneRecord {
    int layer;
    QORMLTransitionZoneType type;
    std::vector<MLOLayerStep> steps;
    std::unique_ptr<QORMultiLayerTransitionZone> zone;
  };

  std::vector<QORMLOFaceLayeringInfo> FindSoundStacks();
  std::vector<QORMLOLayerInfoForMLR> FillLayerTable(const std::vector<QORMLOFaceLayeringInfo>& iStacks) const;
  const QORMLOLayerInfoForMLR* FindLayer(int iID) const;  // null: nobody told of it
  std::unique_ptr<QORMLOTopoFace> CreateTopoFace(const QORMLOFaceLayeringInfo& iStack);
  void CreateTopoFaces(const std::vector<QORMLOFaceLayeringInfo>& iStacks);
  void CreatePolygons();
  Point* CreateCorner(QORMLOTopoFace& iFace, QORMLOPolygon& ioPolygon, QOREdge* iEdge, short iSide);
  void LinkPolygonPointsAtVertices();
  void DiscretizeEdges();
  void InsertEdgeSamples(Points& ioStarts, const QORCrvParam& iPlace, Point::Type iType);
  std::vector<MLOLayerStep> DetectLayerSteps(const layers::Laminate& iLaminate, int iLayerID) const;
  std::vector<MLOLayerStep> DetectCreaseSteps(int iLayerID) const;
  void BuildZoneRecords(int iLayerID, QORMLTransitionZoneType iType, std::vector<MLOLayerStep> iSteps);
  std::unique_ptr<QORTopTransitionZoneOpe> CreateZoneOperator(int iLayerID, layers::Scratch& ioScratch) const;
  void CreateTransitionZones(size_t iFirst);  // of the records from this one on
  void MapLimitPointsToPolygonPoints(const QORMultiLayerTransitionZone& iZone);
  static bool AreZonesKept();
  void CreateCreaseZones();
  void CreateLayerPolygons();
  Points GetPointsOfAllLayers(const Points& iBase) const;
  void LinkEdgeNeighborPoints();
  void LinkVertexPoints();
  void LinkGroup(const Points& iPoints, Point* Point::*iLink);
  bool AreConnectedLayerPoints(Point& iOne, Point& iOther);
  bool CanJoinPoints(Point& iOne, Point& iOther, const Points& iWitnesses);
  int FindLayerConnection(int iOne, int iOther) const;  // its place, −1: none
  void AddLayerWarning(const char* iKey, int iConnection, Point& iPoint);
  class LayerOver;
  void ComputeOffsetPositions(const layers::Laminate& iLaminate);
  void CorrectShortEdgeOffsets(const QORMLOPolygon& iPolygon, LayerOver& ioLayer);
  void ComputeSideOffsetPositions();
  void SetTransitionZoneOffsetVectors();
  void TellWarnings();
  const QORMLOTopoData& ReadOutput(QORVUXStream& ioStream);  // once
  void CreateDebugPolygonPointBodies() const;                // its points, to look at
  std::vector<QORMLOFacet> ComputePointFacets(const Point& iPoint) const;
  void ShowLayerOf(int iPoint) const;

  double _modelSize = 1;  // presets and steps grow with a model that is replayed in another size
  std::unique_ptr<QORMLOTopoData> _topoData = std::make_unique<QORMLOTopoData>(), _referenceTopoData;
  std::map<unsigned, Points> _edgeStarts, _vertexPoints;  // base points by the tag of their edge or vertex
  std::vector<Points> _samples;                           // base points at one place inside an edge
  std::vector<MLOZoneRecord> _zoneRecords;
  std::map<std::pair<const char*, int>, QORListPtrQORCell> _layerWarnings;  // by message and connection
};
