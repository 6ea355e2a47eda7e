# One target for each folder, with its real dependencies only.
#
# Headers are included as "Folder/Name.h". Each folder has an include root of its own (a link in the build tree), which
# only those see who name the folder among their needs: a wrong include does not build.

# An include root that shows one folder under a name: #include "name/Header.h".
function(halvo_include_root root name folder)
  file(MAKE_DIRECTORY ${root})
  file(CREATE_LINK ${folder} ${root}/${name} SYMBOLIC)
endfunction()

# halvo_kernel_folder(Topology NEEDS Geometry ROOMS Shapes Model OCCT TKBRep TKTopAlgo LIBRARIES TBB::tbb)
#
# Headers that know OCCT lie in the subfolder Occt. They are included like the others, but only targets that use OCCT see
# them. ROOMS are subfolders of src, from the bottom up: each sees those before it, the sources in src itself see all.
# With ROOMS_MAKE_HEADERS they also see the headers of the folder, since they implement them.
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

  set(below ${needs} ${folder_LIBRARIES})
  foreach(room ${folder_ROOMS})
    file(GLOB sources CONFIGURE_DEPENDS ${source}/src/${room}/*.cpp)
    set(target Halvo${name}${room})
    add_library(${target} OBJECT ${sources})
    set(rooms_root ${CMAKE_BINARY_DIR}/rooms/${name}/${room})
    halvo_include_root(${rooms_root} ${room} ${source}/src/${room})
    target_include_directories(${target} PUBLIC ${rooms_root})
    if(folder_ROOMS_MAKE_HEADERS)
      target_include_directories(${target} PRIVATE ${root})
    endif()
    target_link_libraries(${target} PUBLIC ${below})
    halvo_link_occt(${target} Halvo${name}Occt)
    target_link_libraries(Halvo${name} PRIVATE ${target})
    list(APPEND below ${target})
  endforeach()
endfunction()

# halvo_module(AutoFillet NEEDS AutoBase KERNEL Harness): the folder AutoFillet.m, with its LocalInterfaces and src.
# The modules it needs give it their shared headers, which lie in ProtectedInterfaces and PrivateInterfaces.
function(halvo_module name)
  cmake_parse_arguments(module "" "" "NEEDS;KERNEL;LIBRARIES" ${ARGN})
  set(source ${CMAKE_CURRENT_SOURCE_DIR})
  get_filename_component(house ${source} DIRECTORY)
  file(GLOB sources CONFIGURE_DEPENDS ${source}/src/*.cpp)
  add_library(${name} SHARED ${sources})
  target_include_directories(${name} PRIVATE ${source}/LocalInterfaces
                             PUBLIC $<BUILD_INTERFACE:${house}/ProtectedInterfaces>
                                    $<BUILD_INTERFACE:${house}/PrivateInterfaces>)
  target_link_libraries(${name} PUBLIC ${module_NEEDS} PRIVATE ${module_LIBRARIES})
  foreach(need ${module_KERNEL})
    target_link_libraries(${name} PUBLIC Halvo${need})
  endforeach()
  set_property(GLOBAL APPEND PROPERTY HALVO_MODULES ${name})
endfunction()

# halvo_tests(Topology NEEDS HalvoTopology [TIMEOUT 120] [IN folder]): all of Tests/Topology as one program, each test on
# its own in CTest.
function(halvo_tests name)
  cmake_parse_arguments(tests "" "TIMEOUT;IN" "NEEDS" ${ARGN})
  if(NOT tests_IN)
    set(tests_IN ${CMAKE_SOURCE_DIR}/Tests)
  endif()
  file(GLOB sources CONFIGURE_DEPENDS ${tests_IN}/${name}/*.cpp)
  list(FILTER sources EXCLUDE REGEX /RecordedCases.cpp$)
  if(NOT sources)
    return()
  endif()
  if(NOT tests_TIMEOUT)
    set(tests_TIMEOUT 120)
  endif()
  add_executable(Test${name} ${sources})
  target_link_libraries(Test${name} PRIVATE ${tests_NEEDS} GTest::gtest GTest::gtest_main)
  gtest_discover_tests(Test${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT ${tests_TIMEOUT})
endfunction()
