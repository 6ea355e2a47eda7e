#pragma once
// What is known of the fillets of a part before any is laid: where they will end, and which walls are too thin for
// them.
//
//   WorkBodyCreator      the part shell by shell; FilletShell: its smooth skins, and where they meet
//   SkinLines            a ball rolled along each edge, and the lines that it leaves on the skins
//   FrontiersExtractor   gives them to the engine, in a run by zones with what crowded fillets leave of a skin;
//                        PolyPointData: what a point knows of its ball
//   CouplingEngine       which points face each other; SuperEdge: the edges under them
//   FilletBody           a run of the engine; ConstantFilletTool: its radii, faces and options
#include "AutoBase/Context.h"
#include "Base/Configuration.h"
#include "Lines/FilletBody.h"
#include "Persistence/PersistentBody.h"
#include "SharpEdgeRounding.h"

class FilletSketch {
 public:
  /// Finds the skins of the part, and at which vertices they meet, if asked. Of an operator the faces count that it was
  /// given, and it gets the warnings.
  FilletSketch(QORBody* iBody, const std::vector<SharpEdge>& iEdges, QORSoftwareConfiguration* iConfiguration,
               QORTopAutoFilletImpl* iOperator = nullptr, bool iGroupsSkins = false);
  /// For a run by zones: its lines do not cross where fillets run into each other.
  void ProbeSkins() { _tool.SetProbesSkins(); }
  /// For a preview: nobody asks which points face each other.
  void DrawOnly(const std::vector<LaidBall>& iLaid) { _tool.SetDrawsOnly(), _tool.SetLaid(iLaid); }
  /// Rolls balls along the edges: what follows needs their lines.
  void DrawLines() { _operation.RunAtomicOperations(); }
  /// Slivers and cracks that the fillets along their borders cover.
  QORListPtrQORFace FindSwallowedSkins();
  QORListPtrQORFace FindSwallowedSkins(QORVUXJournalList* iJournal);  // those that a rounding has covered
  /// Tells of walls that are thinner than two radii.
  void WarnOfThinWalls();
  QORAutoFilletBody& GetOperation() { return _operation; }
  QORAutoBaseOracle& GetOracle() { return _oracle; }

 private:
  template <class Visit>
  void ForEachLine(Visit iVisit) const;

  QORSoftwareConfiguration _newest;  // for callers without any: the engine takes none for the oldest
  QORAutoBaseThreadContext _thread;
  QORPersistentCellFactory _names;
  QORAutoBaseOracle _oracle;
  QORAutoConstantFilletTool _tool;
  QORAutoFilletBody _operation;
};
