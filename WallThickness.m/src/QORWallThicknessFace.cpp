#include "QORWallThicknessFace.h"

#include "Topology/Domains.h"

QORVUXImplementMetaClass(QORWallThicknessFace, QOROracleObject);

QORWallThicknessFace::QORWallThicknessFace(QORTopOracle* iOracle, QORFace* iFace, QORShell* iShell)
    : QOROracleObject(iOracle), _face(QORVUXCheck(iFace)), _shell(QORVUXCheck(iShell)) {
  if (_shell->GetOrientation(_face, _orientation) < 0) QORVUXnull("the face is not in the shell");
}
