/*
 * Gathers from the laminate what shapes one layer, then boils it down to a text by which equal
 * layers can be recognised. The members are initialised in the order of their declaration, and the
 * neighbours are found from the faces and heights set just before. Whatever comes to influence a
 * layer's shape must also enter the signature.
 */
#include "Layers/PolyMorphingInput.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "Base/System.h"

using Input = QORMLOPolyMorphingInput;

Input::QORMLOPolyMorphingInput(const layers::Laminate& iLaminate, int iID, layers::Heights::Ground& ioGround)
    : _skin(iLaminate.GetSkin()),
      _isIndependent(iLaminate.IsIndependent(iID)),
      _finest(ioGround.GetFinest()),
      _faces(iLaminate.FacesOf(iID)),
      _heights(iLaminate.PliesTo(iID), ioGround),
      _neighbours(layers::FindNeighbours(iLaminate, iID, _faces, _heights)),
      _thinnest(iLaminate.ThinnestTo(iID)) {
  // Who looks for a fault may have one face moved alone.
  const char* const only = QORGetEnv("MLO_FACETAGONLY");
  const unsigned tag = only ? unsigned(std::atoi(only)) : 0;
  // Text that is no number gives 0 too, and so counts as unset.
  if (!tag) return;
  QORListPtrQORCell moved;
  for (QORCell* face : _faces)
    if (face->GetPersistentTag() == tag) moved.Append(face);
  // Heights and neighbours were found for all the faces and stay so; a layer without the tagged
  // face is left unmorphed.
  moved.Size() ? void(_faces = moved) : void(_isIndependent = true);
}

bool Input::IsMorphingNeeded() const {
  return !_isIndependent && (!_heights.GetPlies().empty() || !_neighbours.empty());
}

// Cells never change, and no tag is given twice: with the same tags the skin is the same.
std::string Input::GetSignature() const {
  std::ostringstream text;
  // Hexadecimal keeps every bit, so heights that differ only slightly still give different texts.
  text << std::hexfloat;
  auto write = [&](const char* what, std::vector<unsigned> tags) {
    // Sorted, so that the order of the cells makes no difference.
    std::sort(tags.begin(), tags.end());
    text << what;
    for (const unsigned tag : tags) text << " " << tag;
  };
  auto tagsOf = [](const auto& cells) {
    std::vector<unsigned> tags;
    for (const QORCell* cell : cells) tags.push_back(cell->GetPersistentTag());
    return tags;
  };
  write("skin", tagsOf(layers::CellsOf(_skin, 2))), write(" layer", tagsOf(_faces));
  if (!IsMorphingNeeded()) return text.str();
  for (const layers::Ply& ply : _heights.GetPlies()) {
    text << " ply " << ply.thickness;
    write(" on", tagsOf(ply.faces));
    if (ply.ends.empty()) continue;
    text << " fades over " << ply.zone << " by " << _finest;  // heights there are as fine as the mesh
    write(" from", tagsOf(ply.ends));
  }
  // Ordered by tag for the same reason.
  std::map<unsigned, double> clear;
  for (const auto& [face, height] : _neighbours) clear[face->GetPersistentTag()] = height;
  for (const auto& [tag, height] : clear) text << " clear of " << tag << " at " << height;
  return text.str();
}
