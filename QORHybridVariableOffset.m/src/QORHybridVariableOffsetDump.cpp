// The operator as a test script, and the faces that failed.
#include "Base/Trace.h"
#include "QORHybridVariableOffsetImp.h"
#include "QORhvoInput.h"
#include "QORhvoSubBodyOffset.h"
#include "Topology/Objects.h"

namespace {

using Context = QORhvoHybridVariableOffsetContext;
using Area = QORhvoSubBodyOffset;

// Dashes(3) gives "  # ---" and a line break. The number must not be negative, as the cast would
// turn it into a huge length.
std::string Dashes(int iNumber) { return "  # " + std::string(size_t(iNumber), '-') + "\n"; }

/// "  # Title", a line of dashes as long, what is set.
void Block(QORVUXOutput& ioOut, bool iIsSet, const std::string& iTitle, const std::string& iSetting) {
  // An option that is off leaves no line at all. The underline takes its length from the title, so
  // "ThickSurface Mode" gets 17 dashes.
  if (iIsSet)
    ioOut << "  # " << iTitle.c_str() << "\n"
          << Dashes(int(iTitle.size())).c_str() << "  SET " << iSetting.c_str() << "\n\n";
}

void Count(QORVUXOutput& ioOut, size_t iNumber, const char* iOne, const char* iMany) {
  // The plural starts at 2, so 0 goes with the singular, as in "0 constant area".
  ioOut << "# " << int(iNumber) << " " << (iNumber > 1 ? iMany : iOne) << "\n";
}

// These names, followed by the number of the object, are written twice: where DumpInputs binds
// them to a tag, and where the operator block uses them. Both must come from here, or the script
// would refer to a name it never set.
const char* NameOf(const Area* iArea) { return iArea->_Given.isConstant ? "CstSubBody" : "VarSubBody"; }
const char* NameOf(const QORhvoInputWire* iWire) {
  // The present type decides the name, and both the implicit and the explicit variable wires fall
  // under the default.
  switch (iWire->_InputWireType) {
    case ConstantInputWireConstraint:
      return "CstWire";
    case MediumCurveInputWireConstraint:
      return "MedWire";
    default:
      return "VarWire";
  }
}

template <class Element>
std::vector<Element*> InOrder(const Context& iContext, Context::Chain iChain) {
  // Creation order gives the lines of the script the same order as the objects were made in.
  return iContext.GetChainMaster(iChain)->GetInCreationOrder<Element>();
}

void DumpInputs(QORVUXOutput& ioOut, const std::vector<Area*>& iAreas, const std::vector<QORhvoInputWire*>& iWires,
                const std::vector<QORhvoInputVertex*>& iVertices, const Context& iContext) {
  // Counts the wires whose original type is one of those given, so two types can share one count.
  // NameOf goes by _InputWireType instead, so these totals and the names below may differ for a
  // wire whose two types are not the same.
  auto ofType = [&](auto... types) {
    return std::count_if(iWires.begin(), iWires.end(),
                         [&](QORhvoInputWire* wire) { return ((wire->_OriginalInputWireType == types) || ...); });
  };
  const auto constants =
      size_t(std::count_if(iAreas.begin(), iAreas.end(), [](Area* area) { return area->_Given.isConstant; }));
  Count(ioOut, constants, "constant area (blue body)", "constant areas (blue bodies)");
  // What is not constant is variable, so no second count is needed: 5 areas with 2 constant ones
  // leave 3.
  Count(ioOut, iAreas.size() - constants, "variable area (green body)", "variable areas (green bodies)");
  Count(ioOut, size_t(ofType(ConstantInputWireConstraint)), "constant wire (blue body)",
        "constant wires (blue bodies)");
  Count(ioOut, size_t(ofType(ImplicitVariableInputWireConstraint, ExplicitVariableInputWireConstraint)),
        "variable wire (green body)", "variable wires (green bodies)");
  Count(ioOut, size_t(ofType(MediumCurveInputWireConstraint)), "mediumcurve wire (pink body)",
        "mediumcurve wires (pink body)");
  Count(ioOut, iVertices.size(), "constraint vertex (pink body)", "constraint vertices (pink bodies)");
  // The modes are written here as script comments whatever their value, while DumpOptions writes
  // some of them as settings only when they matter.
  ioOut << "# -----------------------------\n# _MultiConstantMode = " << iContext.multiConstantMode
        << "\n# _MediumCurveMode = " << iContext.mediumCurveMode
        << (iContext.mediumCurveMode == 1  ? "   (only for V63KD)"
            : iContext.mediumCurveMode > 1 ? "   (from R18)"
                                           : "")
        << "\n# _LayDownToleranceValue = " << iContext.layDownTolerance << "\n# -----------------------------\n\n"
        << "SET BaseSurface    tag" << iContext.GetInputBody()->GetPersistentTag() << "\n";
  // Each name is bound to the persistent tag of its body, which is how the script finds the body
  // again in the model.
  for (Area* area : iAreas)
    ioOut << "SET " << NameOf(area) << area->GetNumber() << "    tag" << area->_BodyToOffset->GetPersistentTag()
          << "\n";
  for (QORhvoInputWire* wire : iWires)
    ioOut << "SET " << NameOf(wire) << wire->GetNumber() << "       tag" << wire->_WireBody->GetPersistentTag() << "\n";
  for (QORhvoInputVertex* vertex : iVertices)
    ioOut << "SET CstVertex" << vertex->GetNumber() << "       tag" << vertex->_VertexBody->GetPersistentTag() << "\n";
}

void DumpOptions(QORVUXOutput& ioOut, const Context& iContext) {
  auto number = [](const char* iName, int iValue) { return std::string(iName) + " " + std::to_string(iValue); };
  // A mode of 1 or less gets no setting. Its value can still be read in the comments that
  // DumpInputs writes.
  if (iContext.multiConstantMode > 1) ioOut << "  SET MULTI_CONSTANT_MODE " << iContext.multiConstantMode << "\n";
  ioOut << "\n";
  Block(ioOut, iContext.mediumCurveMode == 1, "Mediumcurve wire detection only for V63KD", "MEDIUM_CURVE ON");
  Block(ioOut, iContext.partialResultMode > 0, "Partial Result Mode",
        number("PARTIAL_RESULT", iContext.partialResultMode));
  Block(ioOut, iContext.compositeOptionsMode == 1, "Composite Options Mode", "COMPOSITE_OPTIONS ON");
  Block(ioOut, iContext.linearDeformationMode == 1, "Linear Deformation Mode", "LINEAR_DEFORMATION ON");
  Block(ioOut, iContext.tangentMultiConstantAllowedMode == 1, "Multi constant shell G1 allowed Mode",
        "TANGENT_MULTICONSTANT_ALLOWED ON");
  // The tolerance is written only when it is truly larger than the resolution. The second test
  // keeps out a value that differs from it by no more than AreSameValues lets pass.
  if (iContext.layDownTolerance > iContext.GetResolution() &&
      !iContext.AreSameValues(iContext.layDownTolerance, iContext.GetResolution()))
    ioOut << "  SET LAYDOWN_TOLERANCE " << iContext.layDownTolerance << "\n\n";
  Block(ioOut, iContext.offsetMixte, "Regularization Options Mode", "AUTOMATIC_SMOOTHING ON");
  // Local regularization counts only together with offsetMixte, in the same way as
  // RunWithoutRoundings reads it, so it is not written alone.
  if (iContext.offsetMixte && iContext.localRegularization) ioOut << "  SET LOCAL_REGULARIZATION ON\n\n";
  if (iContext.variableAreasAutomaticSplit)
    ioOut << "  SET VARIABLE_AREAS_AUTOSPLIT " << iContext.variableAreasAutomaticSplit << "\n";
  // The target means something only with its switch on, so the two are written together. The
  // smoothing below follows the same rule.
  if (iContext.g0Hermetization)
    ioOut << "  SET G0_HERMETIZATION ON\n  SET G0_TARGET " << iContext.g0HermetizationTarget << "\n";
  if (iContext.g1Smoothing) ioOut << "  SET G1_SMOOTHING ON\n  SET G1_TARGET " << iContext.g1SmoothingTarget << "\n";
  // Written whenever the mode is set, even where SetUpOffset would not pass it on because no other
  // option uses it. The script records what was asked.
  if (iContext.deviationMode) ioOut << "  SET USER_DEVIATION " << iContext.deviationAllowed << "\n\n";
  // The simplification mode belongs to the thick surface, so both blocks hang on the same switch.
  Block(ioOut, iContext.thickSurfaceMode, "ThickSurface Mode", "THICK_SURFACE_MODE ON");
  Block(ioOut, iContext.thickSurfaceMode, "Volumic Simplification Mode",
        number("VOLUMIC_SIMPLIFICATION_MODE", iContext.volumicSimplificationMode));
}

}  // namespace

void QORHybridVariableOffsetImp::Dump(QORVUXOutput& ioOut) const {
  std::vector<Area*> areas = InOrder<Area>(_context, Context::SubBody);
  // The chain can also hold areas that were not given as input. They are dropped here, before
  // anything is counted or written, so that the script holds just the areas that were given.
  std::erase_if(areas, [](Area* area) { return !area->_ComesFromInputData; });
  const auto wires = InOrder<QORhvoInputWire>(_context, Context::InputW);
  const auto vertices = InOrder<QORhvoInputVertex>(_context, Context::InputV);

  // Comes before the first number is written, so that offsets and tolerances keep 12 digits and a
  // replay starts from nearly the same values.
  ioOut.SetSetprecisionFormat(12);
  ioOut << "# -----------------------------\n#     HybridVariableOffset     \n# -----------------------------\n";
  // The names have to be bound before the operator block, which refers to them from BASE_SURFACE
  // on.
  DumpInputs(ioOut, areas, wires, vertices, _context);
  ioOut << "\nBEGIN HYBRID_VARIABLE_OFFSET\n  # Create the operator with the base surface\n"
        << Dashes(47).c_str() << "  SET BASE_SURFACE  BaseSurface\n\n";
  DumpOptions(ioOut, _context);

  ioOut << "  # The areas with their orientation and their constant offset value in relation to the base surface\n"
        << Dashes(96).c_str();
  for (Area* area : areas) {
    ioOut << "  SET SUBBODY_VALUES " << NameOf(area) << area->GetNumber() << " " << area->_Given.orientation;
    // A constant area carries its own offset value after the orientation. A variable one has no
    // single value, so its line ends with the orientation.
    if (area->_Given.isConstant) ioOut << " " << area->_ConstantOffsetValueVsSubBody;
    ioOut << "\n";
  }
  ioOut << "\n  # The constraint wires with their first value and their last value\n" << Dashes(65).c_str();
  for (QORhvoInputWire* wire : wires) {
    const bool isMedium = wire->_InputWireType == MediumCurveInputWireConstraint;
    ioOut << (isMedium ? "  SET MEDIUM_WIRE_VALUE  " : "  SET WIRE_VALUES  ") << NameOf(wire) << wire->GetNumber();
    // Each value is written only if the wire has it, so a line can hold the name alone.
    if (wire->HasFirstValue()) ioOut << " " << wire->_FirstValue;
    if (wire->HasLastValue()) ioOut << " " << wire->_LastValue;
    ioOut << "\n";
  }
  // An empty section says so, which tells a reader that nothing was given and not that the script
  // was cut off.
  if (wires.empty()) ioOut << "  # No constraint wire\n";
  ioOut << "\n  # The constraint vertices with their offset value\n" << Dashes(47).c_str();
  for (QORhvoInputVertex* vertex : vertices)
    ioOut << "  SET VERTEX_VALUE CstVertex" << vertex->GetNumber() << " " << vertex->_Value << "\n";
  if (vertices.empty()) ioOut << "  # No constraint vertex\n";
  ioOut << "\n  # The remove face list for each areas\n" << Dashes(35).c_str();
  // The faces are spread over the areas, so no single list can tell whether there are any, and the
  // flag gathers that over all of them.
  bool hasFaces = false;
  for (Area* area : areas)
    for (QORFace* face : area->_FacesToRemove) {
      hasFaces = true;
      // One line for each face, with the area named again, so an area with three faces to remove
      // takes three lines.
      ioOut << "  SET SUBBODY_FACE_TO_REMOVE " << NameOf(area) << area->GetNumber() << " tag"
            << face->GetPersistentTag() << "\n";
    }
  if (!hasFaces) ioOut << "  # No face to remove\n";
  ioOut << "\n  COMPUTE\n\n  GET  MyResultSurface  RESULT\n\nEND HYBRID_VARIABLE_OFFSET\n\n";
}

void QORHybridVariableOffsetImp::DumpOutput(QORVUXOutput& ioOut) const {
  static const char line[] = "-----------------------------------------------------------\n";
  for (const Area* area : _context.GetInputSubBodies()) {
    // A fresh list for each area, so that faces of one are not reported under the body of the
    // next. Which faces come back may depend on the partial result mode passed along.
    QORListPtrQORFace tricky;
    area->GetTrickyFaces(tricky, _context.partialResultMode);
    // Areas without failed faces print nothing, not even the frame, so the output stays empty when
    // no area has any.
    if (!tricky.Size()) continue;
    ioOut << "\n"
          << line << "  # " << tricky.Size() << " trickyFaces on body tag" << area->_BodyToOffset->GetPersistentTag()
          << "\n";
    // Faces are given by persistent tag, as in the script from Dump, so that both can be matched
    // against the same model.
    for (QORFace* face : tricky) ioOut << "  SET TRICKY_FACE tag" << face->GetPersistentTag() << "\n";
    ioOut << line;
  }
}
