# Somebody new: installs Halvo, builds the programs that README.md shows against it, and runs them.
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

run(${CMAKE_COMMAND} -S ${work}/program -B ${work}/program/build -DCMAKE_PREFIX_PATH=${work}/halvo)
run(${CMAKE_COMMAND} --build ${work}/program/build --parallel 2)
run(${CMAKE_COMMAND} -E chdir ${work}/program ${work}/program/build/first)

# A rounded box: 6 faces of its own, 12 strips along edges, 8 corners.
string(REGEX MATCHALL "face [0-9]+ comes from [0-9]" faces "${text}")
list(LENGTH faces count)
string(REGEX REPLACE "face [^\n]*\n" "" others "${text}")  # the library itself prints nothing
if(NOT count EQUAL 26 OR NOT others STREQUAL "" OR NOT EXISTS ${work}/program/rounded.png)
  message(FATAL_ERROR "The program does not do what the README says.")
endif()

set(named ${work}/program/named)
run(${CMAKE_COMMAND} -S ${named} -B ${named}/build -DCMAKE_PREFIX_PATH=${work}/halvo)
run(${CMAKE_COMMAND} --build ${named}/build --parallel 2)
run(${named}/build/named)
if(NOT text STREQUAL "TopAutoFillet: 26 faces\n")
  message(FATAL_ERROR "The program for operators by name does not do what the README says: ${text}")
endif()

# What an operator gives back has its types in the installed headers, too.
set(walls ${work}/walls)
file(WRITE ${walls}/CMakeLists.txt "
cmake_minimum_required(VERSION 3.22)
project(Walls CXX)
find_package(Halvo REQUIRED)
add_executable(walls ${SOURCE}/Tests/Support/Package/WhereWallsMeet.cpp)
target_link_libraries(walls Halvo::Halvo)
")
run(${CMAKE_COMMAND} -S ${walls} -B ${walls}/build -DCMAKE_PREFIX_PATH=${work}/halvo)
run(${CMAKE_COMMAND} --build ${walls}/build)
run(${walls}/build/walls)
if(NOT text STREQUAL "2 walls, 1 corner, 1 set, 0 hulls\n")
  message(FATAL_ERROR "Where walls meet is not told as it is: ${text}")
endif()

# A part to be read: 100 x 10 x 80, its four upright edges round.
set(skin ${work}/program/skin)
file(APPEND ${skin}/CMakeLists.txt "
add_executable(part ${SOURCE}/Tests/Support/Package/RoundedPlate.cpp)
target_link_libraries(part Halvo::Occt TKFillet TKPrim)
")
run(${CMAKE_COMMAND} -S ${skin} -B ${skin}/build -DCMAKE_PREFIX_PATH=${work}/halvo)
run(${CMAKE_COMMAND} --build ${skin}/build --parallel 2)
run(${CMAKE_COMMAND} -E chdir ${skin} ${skin}/build/part)
run(${CMAKE_COMMAND} -E chdir ${skin} ${skin}/build/skin part.stp)
if(NOT text MATCHES "8 of 10 faces\n$" OR NOT EXISTS ${skin}/skin.png)
  message(FATAL_ERROR "The program for CAD files does not do what the README says: ${text}")
endif()

set(middle ${work}/program/middle)
run(${CMAKE_COMMAND} -S ${middle} -B ${middle}/build -DCMAKE_PREFIX_PATH=${work}/halvo)
run(${CMAKE_COMMAND} --build ${middle}/build --parallel 2)
run(${middle}/build/middle ${skin}/part.stp ${middle}/middle.stp)
if(NOT text MATCHES "10 mm thick at \\([0-9.]+, 5, [0-9.]+\\)\n")
  message(FATAL_ERROR "The program for mid-surfaces does not do what the README says: ${text}")
endif()
run(${skin}/build/skin ${middle}/middle.stp)  # it is a part again
