/*
 * Lists the edges of a shell once for each use by a face, linked by positions to the next and
 * previous use in the loop and to the use on the other side.
 */
#include "AutoBase/ShellHalves.h"

#include <unordered_map>

#include "Topology/Cells.h"
#include "Topology/Objects.h"

std::vector<QORShellHalf> QORReadShellHalves(QORShell* iShell) {
  std::vector<QORShellHalf> halves;
  std::unordered_map<const QOREdge*, std::vector<int>> uses;
  for (int i = 1; i <= iShell->GetNbCells(); i++) {
    short inShell = 1;
    QORFace* const face = iShell->GetCell(i, &inShell)->CastToFace();
    for (int rank = 1; rank <= face->GetNbDomains(); rank++) {
      const QORDomain* const loop = face->GetDomain(rank);
      // The loop wraps within its own range: with 4 uses from position 8, the one at 11 is
      // followed by 8, and 8 is preceded by 11.
      const int first = int(halves.size()), count = loop->GetNbCells();
      for (int k = 0; k < count; k++) {
        // Turned in the shell, a face is walked round the other way.
        short along = 1;
        QOREdge* const edge = loop->GetCell(inShell > 0 ? k + 1 : count - k, &along)->CastToEdge();
        uses[edge].push_back(int(halves.size()));
        halves.push_back(
            {edge, face, along * inShell > 0, first + (k + 1) % count, first + (k + count - 1) % count, -1});
      }
    }
  }
  // Only an edge used exactly twice gets twins; a border, or an edge where more uses meet, keeps
  // -1.
  for (const auto& [edge, own] : uses)
    if (own.size() == 2) halves[size_t(own[0])].twin = own[1], halves[size_t(own[1])].twin = own[0];
  return halves;
}
