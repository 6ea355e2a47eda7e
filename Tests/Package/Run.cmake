# Somebody new: installs Halvo, builds the program that README.md shows against it, and runs it.
# cmake -DBUILD=build/release -DSOURCE=. -P Run.cmake
set(work ${BUILD}/package)
file(REMOVE_RECURSE ${work})

function(run)
  execute_process(COMMAND ${ARGN} RESULT_VARIABLE status OUTPUT_VARIABLE text ERROR_VARIABLE text)
  if(status)
    message(FATAL_ERROR "${ARGN}\n${text}")
  endif()
  set(text "${text}" PARENT_SCOPE)
endfunction()

include(${SOURCE}/cmake/CodeBlocks.cmake)
halvo_extract_code(${SOURCE}/README.md ${work}/program)
run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${work}/halvo)

# Each public header stands on its own and needs nothing but the others.
file(GLOB_RECURSE headers RELATIVE ${work}/halvo/include/halvo ${work}/halvo/include/halvo/*.h)
list(TRANSFORM headers REPLACE "(.+)" "#include \"\\1\"\n")
string(REPLACE ";" "" headers "${headers}")
file(WRITE ${work}/program/headers.cpp "${headers}")
file(APPEND ${work}/program/CMakeLists.txt "target_sources(first PRIVATE headers.cpp)\n")

# A part that the program made or read by OCCT itself.
file(WRITE ${work}/program/bridge.cpp [[
#include <BRepPrimAPI_MakeBox.hxx>

#include "Geometry/Factory.h"
#include "Topology/OcctBridge.h"
int main() {
  QORGeoFactory factory;
  QORListPtrQORCell faces;
  QOROcctBridge::CreateBody(&factory, BRepPrimAPI_MakeBox(1, 2, 3).Shape())->GetCells(2, faces);
  return faces.Size() - 6;
}
]])
file(APPEND ${work}/program/CMakeLists.txt "
find_package(OpenCASCADE REQUIRED)
add_executable(bridge bridge.cpp)
target_include_directories(bridge PRIVATE \${OpenCASCADE_INCLUDE_DIR})
target_link_libraries(bridge Halvo::Occt TKPrim TKTopAlgo TKBRep TKMath TKernel)
")

run(${CMAKE_COMMAND} -S ${work}/program -B ${work}/program/build -DCMAKE_PREFIX_PATH=${work}/halvo)
run(${CMAKE_COMMAND} --build ${work}/program/build --parallel 2)
run(${work}/program/build/bridge)
run(${CMAKE_COMMAND} -E chdir ${work}/program ${work}/program/build/first)

# A rounded box: 6 faces of its own, 12 strips along edges, 8 corners.
string(REGEX MATCHALL "face [0-9]+ comes from [0-9]" faces "${text}")
list(LENGTH faces count)
string(REGEX REPLACE "face [^\n]*\n" "" others "${text}")  # the library itself prints nothing
if(NOT count EQUAL 26 OR NOT others STREQUAL "" OR NOT EXISTS ${work}/program/rounded.png)
  message(FATAL_ERROR "The program does not do what the README says.")
endif()
