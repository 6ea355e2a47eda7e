# One target for each folder, with its real dependencies only.
#
# Headers are included as "Folder/Name.h". Each folder has an include root of its own (a link in the build tree), which
# only those see who name the folder among their needs: a wrong include does not build.

# halvo_kernel_folder(Topology NEEDS Geometry OCCT TKBRep TKTopAlgo LIBRARIES TBB::tbb)
function(halvo_kernel_folder name)
  cmake_parse_arguments(folder "" "" "NEEDS;OCCT;LIBRARIES" ${ARGN})
  set(source ${CMAKE_SOURCE_DIR}/Kernel/${name})
  file(GLOB sources CONFIGURE_DEPENDS ${source}/src/*.cpp)
  if(NOT sources)
    file(WRITE ${CMAKE_BINARY_DIR}/empty/${name}.cpp "// This folder has headers only.\n")
    set(sources ${CMAKE_BINARY_DIR}/empty/${name}.cpp)
  endif()
  add_library(Halvo${name} SHARED ${sources})
  set(root ${CMAKE_BINARY_DIR}/include/${name})
  file(MAKE_DIRECTORY ${root})
  file(CREATE_LINK ${source} ${root}/${name} SYMBOLIC)
  target_include_directories(Halvo${name} PUBLIC ${root})
  foreach(need ${folder_NEEDS})
    target_link_libraries(Halvo${name} PUBLIC Halvo${need})
  endforeach()
  target_link_libraries(Halvo${name} PRIVATE ${folder_LIBRARIES})
  if(folder_OCCT)
    halvo_use_occt(Halvo${name} ${folder_OCCT})
  endif()
endfunction()

# halvo_module(AutoFillet NEEDS AutoBase KERNEL Harness): the folder AutoFillet.m, with its LocalInterfaces and src.
# The modules it needs give it their shared headers, which lie in ProtectedInterfaces and PrivateInterfaces.
function(halvo_module name)
  cmake_parse_arguments(module "" "" "NEEDS;KERNEL;LIBRARIES" ${ARGN})
  set(source ${CMAKE_SOURCE_DIR}/${name}.m)
  file(GLOB sources CONFIGURE_DEPENDS ${source}/src/*.cpp)
  add_library(${name} SHARED ${sources})
  target_include_directories(${name} PRIVATE ${source}/LocalInterfaces
                             PUBLIC ${CMAKE_SOURCE_DIR}/ProtectedInterfaces ${CMAKE_SOURCE_DIR}/PrivateInterfaces)
  target_link_libraries(${name} PUBLIC ${module_NEEDS} PRIVATE ${module_LIBRARIES})
  foreach(need ${module_KERNEL})
    target_link_libraries(${name} PUBLIC Halvo${need})
  endforeach()
  target_link_libraries(halvo-replay PRIVATE ${name})  # it finds the loaders of all modules by their names
endfunction()

# halvo_tests(Topology NEEDS HalvoTopology [TIMEOUT 120]): all of Tests/Topology as one program, each test on its own in
# CTest.
function(halvo_tests name)
  cmake_parse_arguments(tests "" "TIMEOUT" "NEEDS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/Tests/${name}/*.cpp)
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
