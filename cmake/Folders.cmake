# One target for each folder, with its real dependencies only.
#
# Headers are included as "Folder/Name.h". Each folder has an include root of its own (a link in the build tree), which
# only those see who name the folder among their needs: a wrong include does not build.

# An include root that shows one folder under a name: #include "name/Header.h".
function(halvo_include_root root name folder)
  get_filename_component(parent ${root}/${name} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${folder} ${root}/${name} SYMBOLIC)
endfunction()

# Rooms of a library: subfolders of src, from the bottom up. Each sees those before it, the sources in src itself see all.
# A room may lie in another folder, as Fillet/Ball does: its headers are included as "Fillet/Ball/Name.h".
function(halvo_rooms library folder)
  cmake_parse_arguments(rooms "" "" "ROOMS;BELOW;HEADERS" ${ARGN})
  get_filename_component(name ${folder} NAME_WE)
  foreach(room ${rooms_ROOMS})
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/src/${room}/*.cpp)
    if(NOT sources)  # a room that is still to be furnished
      continue()
    endif()
    string(REPLACE "/" "" part ${library}${room})
    add_library(${part} OBJECT ${sources})
    set(root ${CMAKE_BINARY_DIR}/rooms/${name}/${room})
    halvo_include_root(${root} ${room} ${folder}/src/${room})
    target_include_directories(${part} PUBLIC ${root} PRIVATE ${rooms_HEADERS})
    target_link_libraries(${part} PUBLIC ${rooms_BELOW})
    target_link_libraries(${library} PRIVATE ${part})
    list(APPEND rooms_BELOW ${part})
  endforeach()
endfunction()

# halvo_kernel_folder(Topology NEEDS Geometry ROOMS Shapes Model OCCT TKBRep TKTopAlgo LIBRARIES TBB::tbb)
#
# Headers that know OCCT lie in the subfolder Occt. They are included like the others, but only targets that use OCCT see
# them. With ROOMS_MAKE_HEADERS the rooms also see the headers of the folder, since they implement them.
function(halvo_kernel_folder name)
  cmake_parse_arguments(folder "ROOMS_MAKE_HEADERS" "" "NEEDS;ROOMS;OCCT;LIBRARIES" ${ARGN})
  set(source ${CMAKE_SOURCE_DIR}/Kernel/${name})
  file(GLOB sources CONFIGURE_DEPENDS ${source}/src/*.cpp)
  if(NOT sources)
    file(WRITE ${CMAKE_BINARY_DIR}/empty/${name}.cpp "// This folder has headers only.\n")
    set(sources ${CMAKE_BINARY_DIR}/empty/${name}.cpp)
  endif()
  add_library(Halvo${name} SHARED ${sources})
  set(root ${CMAKE_BINARY_DIR}/include/${name})
  halvo_include_root(${root} ${name} ${source})
  target_include_directories(Halvo${name} PUBLIC $<BUILD_INTERFACE:${root}>)
  set(needs)
  foreach(need ${folder_NEEDS})
    list(APPEND needs Halvo${need})
  endforeach()
  target_link_libraries(Halvo${name} PUBLIC ${needs} PRIVATE ${folder_LIBRARIES})

  add_library(Halvo${name}Occt INTERFACE)
  if(EXISTS ${source}/Occt)
    halvo_include_root(${root}Occt ${name} ${source}/Occt)
    target_include_directories(Halvo${name}Occt INTERFACE ${root}Occt)
  endif()
  list(TRANSFORM needs APPEND Occt OUTPUT_VARIABLE occt_needs)
  target_link_libraries(Halvo${name}Occt INTERFACE ${occt_needs})
  set_property(GLOBAL APPEND PROPERTY HALVO_KERNEL_FOLDERS ${name})
  set_property(GLOBAL APPEND PROPERTY HALVO_OCCT_HEADERS Halvo${name}Occt)
  halvo_link_occt(Halvo${name} Halvo${name}Occt ${folder_OCCT})

  if(folder_ROOMS_MAKE_HEADERS)
    set(headers ${root})
  endif()
  halvo_rooms(Halvo${name} ${source} ROOMS ${folder_ROOMS} BELOW ${needs} ${folder_LIBRARIES} HEADERS ${headers})
  foreach(room ${folder_ROOMS})
    string(REPLACE "/" "" room ${room})
    if(TARGET Halvo${name}${room})
      halvo_link_occt(Halvo${name}${room} Halvo${name}Occt)
    endif()
  endforeach()
endfunction()

# halvo_module(AutoFillet NEEDS AutoBase KERNEL Harness [ROOMS Ground Lines]): the folder AutoFillet.m, with its
# LocalInterfaces and src.
# The modules it needs give it their shared headers, which lie in ProtectedInterfaces and PrivateInterfaces.
function(halvo_module name)
  cmake_parse_arguments(module "" "" "NEEDS;KERNEL;LIBRARIES;ROOMS" ${ARGN})
  set(source ${CMAKE_CURRENT_SOURCE_DIR})
  get_filename_component(house ${source} DIRECTORY)
  file(GLOB sources CONFIGURE_DEPENDS ${source}/src/*.cpp)
  add_library(${name} SHARED ${sources})
  set(shared ${house}/ProtectedInterfaces ${house}/PrivateInterfaces)
  target_include_directories(${name} PRIVATE ${source}/LocalInterfaces PUBLIC "$<BUILD_INTERFACE:${shared}>")
  list(TRANSFORM module_KERNEL PREPEND Halvo)
  target_link_libraries(${name} PUBLIC ${module_NEEDS} ${module_KERNEL} PRIVATE ${module_LIBRARIES})
  halvo_rooms(${name} ${source} ROOMS ${module_ROOMS} BELOW ${module_NEEDS} ${module_KERNEL} ${module_LIBRARIES}
              HEADERS ${source}/LocalInterfaces ${shared})
  add_dependencies(${name} halvo-worker)  # what takes long is tried there
  set_property(GLOBAL APPEND PROPERTY HALVO_MODULES ${name})
endfunction()

# halvo_tests(Topology NEEDS HalvoTopology [IN folder]): all of Tests/Topology as one program, each test on its own in
# CTest. Its limits are for what never ends: on a busy machine tests take ten times as long, and so does their list.
function(halvo_tests name)
  cmake_parse_arguments(tests "" "IN" "NEEDS" ${ARGN})
  if(NOT tests_IN)
    set(tests_IN ${CMAKE_SOURCE_DIR}/Tests)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS ${tests_IN}/${name}/*.cpp)
  list(FILTER sources EXCLUDE REGEX /RecordedCases.cpp$)
  if(NOT sources)
    return()
  endif()
  add_executable(Test${name} ${sources})
  target_link_libraries(Test${name} PRIVATE ${tests_NEEDS} GTest::gtest GTest::gtest_main)
  gtest_discover_tests(Test${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120
                       PROPERTIES TIMEOUT 900)
endfunction()
