#pragma once
// All objects of the engine by name, and lists of them. The order of the headers is the order of a run:
//
//   Context        the run: oracle, construction context; Debug, CheckData
//   Operation      body in, body out; AtomicOperation: its work on one shell; Tool: what differs from kind to kind
//   Support        regions of faces; SupportConnexion: which of them meet
//   Polyhedron     the mesh of a skin; Frontiers: lines on it where the operation begins and ends; VoxelGrid: what
//                  lies near a place
//   PolyLine       a frontier as points; PolyPoint, PointPlaces, SubInterval, Extract, Segmentation
//   Coupling       points that face each other; ExtractCouple: stretches that do; Skeleton: how these meet
//   Zone           patches of the result: HardZone, LinearZone, ZoneCreators
//   Track          their borders: GeoTrack, GeoTrackCreator, ExtractTrack, LinkTrack
//   CutEngine      ribbons, and how they are cut at their ends; SharpEdges
//   Dressmaker     zones sewn into the body
//
// Utilities has questions on cells that all of them need, Levels the version levels that several of them read.
// Sides and ends are +1 and -1 everywhere; positions count from 1. A null or a number where none may be raises an
// internal error.
#include "Base/CellLists.h"
#include "Persistence/BuildableObject.h"
#include "Persistence/PersistentCell.h"

class QORMathPoint;
class QORMathVector;
class QORPersistentSkin;
class QORVUXJournalList;

#define QORAutoBaseObject(Class) \
  class Class;                   \
  QORDeclareListPtr(Class)

QORAutoBaseObject(QORAutoBaseAtomicOperation);
QORAutoBaseObject(QORAutoBasePolyLineSupport);

QORAutoBaseObject(QORAutoBasePolyhedronVertexAttribute);
QORAutoBaseObject(QORAutoBasePolyhedronTriangleAttribute);
QORAutoBaseObject(QORAutoBaseStructuringElement);
QORAutoBaseObject(QORAutoBaseCollision);
QORAutoBaseObject(QORAutoBaseFrontierNode);
QORAutoBaseObject(QORAutoBaseFrontier);

QORAutoBaseObject(QORAutoBaseUVContext);
QORAutoBaseObject(QORAutoBaseWContext);
QORAutoBaseObject(QORAutoBasePolyPoint);
QORAutoBaseObject(QORAutoBasePolyPointCouple);
QORAutoBaseObject(QORAutoBasePolyLine);
QORAutoBaseObject(QORAutoBaseSubInterval);
QORAutoBaseObject(QORAutoBasePolyLineExtract);
QORAutoBaseObject(QORAutoBasePolyLineExtractContainer);
QORAutoBaseObject(QORAutoBasePolyLineSegmentation);
QORAutoBaseObject(QORAutoBasePolyLineExtractCouple);

QORAutoBaseObject(QORAutoBaseSkeletonElement);
QORAutoBaseObject(QORAutoBaseSkeletonBone);
QORAutoBaseObject(QORAutoBaseSkeletonCartilage);
QORAutoBaseObject(QORAutoBaseSkeletonJoint);

QORAutoBaseObject(QORAutoBaseZone);
QORAutoBaseObject(QORAutoBaseLinearZone);
QORAutoBaseObject(QORAutoBaseLinearZoneInit);
QORAutoBaseObject(QORAutoBaseSingleZoneCreator);
QORAutoBaseObject(QORAutoBaseTrack);
QORAutoBaseObject(QORAutoBasePolyLineExtractTrack);
QORAutoBaseObject(QORAutoBaseTrackPiece);
QORAutoBaseObject(QORAutoBaseGeoTrack);
QORAutoBaseObject(QORAutoBaseGeoTrackDeclaration);
QORAutoBaseObject(QORAutoBaseGeoTrackKnowledge);
QORAutoBaseObject(QORAutoBaseGeoVertex);
QORAutoBaseObject(QORAutoBaseSewingTrial);

#undef QORAutoBaseObject

class QORAutoBaseBuildableObjectsInstanciator;
class QORAutoBaseCollidable;
class QORAutoBaseDressmaker;
class QORAutoBaseFaceCoupleSet;
class QORAutoBaseFrontiersExtractor;
class QORAutoBaseGhostTrack;
class QORAutoBaseHardZone;
class QORAutoBaseHardZoneInit;
class QORAutoBaseLinkTrack;
class QORAutoBaseOperation;
class QORAutoBasePolyLineSupportConnexion;
class QORAutoBasePolyhedron;
class QORAutoBaseSkeleton;
class QORAutoBaseUVWContextSet;
class QORAutoBuildableObjectsGenerator;
class QORAutoTool;
class QORAutoWorkBodyCreator;
