# `cmake --install build/release --prefix DIR`: libraries, tools, and the headers for applications under one include root,
# so that a program finds all by find_package(Halvo) and links Halvo::Halvo. The bridge to OCCT lies beside them, for
# programs that link Halvo::Occt instead: that brings OCCT's headers, and the libraries that read STEP files.
include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(headers ${CMAKE_INSTALL_INCLUDEDIR}/halvo)
get_property(kernel GLOBAL PROPERTY HALVO_KERNEL_FOLDERS)
get_property(modules GLOBAL PROPERTY HALVO_MODULES)
foreach(folder ${kernel})
  file(GLOB public CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/Kernel/${folder}/*.h)
  install(FILES ${public} DESTINATION ${headers}/${folder})
endforeach()
install(DIRECTORY Kernel/Operators/Rules DESTINATION ${headers}/Operators)
install(DIRECTORY ProtectedInterfaces/ DESTINATION ${headers} FILES_MATCHING PATTERN *.h)

# One target for users, and one for each folder behind it: Halvo::HalvoTopology, Halvo::AutoFillet.
list(TRANSFORM kernel PREPEND Halvo OUTPUT_VARIABLE libraries)
list(APPEND libraries ${modules})
add_library(Halvo INTERFACE)
target_link_libraries(Halvo INTERFACE ${libraries})
target_compile_features(HalvoBase PUBLIC cxx_std_20)
target_include_directories(HalvoBase PUBLIC $<INSTALL_INTERFACE:${headers}>)
set_target_properties(${libraries} PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${HALVO_ABI} INSTALL_RPATH "$ORIGIN")
install(TARGETS Halvo ${libraries} EXPORT HalvoTargets)

# Under this name programs that replay records open the library of an operator: it brings all of them along.
file(WRITE ${CMAKE_BINARY_DIR}/empty/QORHalvo.cpp "// This library only needs others.\n")
add_library(QORHalvo SHARED ${CMAKE_BINARY_DIR}/empty/QORHalvo.cpp)
target_link_options(QORHalvo PRIVATE -Wl,--no-as-needed)
target_link_libraries(QORHalvo PRIVATE ${modules})
set_target_properties(QORHalvo PROPERTIES INSTALL_RPATH "$ORIGIN")
set_target_properties(HalvoBase PROPERTIES BUILD_RPATH "$ORIGIN")  # it opens the other one, also before they are installed
install(TARGETS QORHalvo)

set(bridge ${headers}-occt)
install(FILES Kernel/Topology/Occt/OcctBridge.h Kernel/Topology/Occt/ShapeHistory.h DESTINATION ${bridge}/Topology)
install(FILES Kernel/Base/Occt/OcctGuard.h DESTINATION ${bridge}/Base)
add_library(Occt INTERFACE)
target_link_libraries(Occt INTERFACE Halvo)
target_include_directories(Occt INTERFACE $<INSTALL_INTERFACE:${bridge}>)
target_include_directories(Occt SYSTEM INTERFACE $<INSTALL_INTERFACE:${OCCT_INCLUDE_DIR}>)
foreach(toolkit TKSTEP TKXSBase TKTopAlgo TKGeomAlgo TKBRep TKGeomBase TKG3d TKG2d TKMath TKernel)
  target_link_libraries(Occt INTERFACE $<INSTALL_INTERFACE:${toolkit}>)
endforeach()
install(TARGETS Occt EXPORT HalvoTargets)

# Libraries look for the worker beside themselves.
install(TARGETS halvo-worker DESTINATION ${CMAKE_INSTALL_LIBDIR})
target_link_libraries(halvo-replay PRIVATE ${modules})  # whose loaders register when they are loaded
install(TARGETS halvo-replay halvo-picture)
file(RELATIVE_PATH to_libraries /${CMAKE_INSTALL_BINDIR} /${CMAKE_INSTALL_LIBDIR})
set_target_properties(halvo-worker PROPERTIES INSTALL_RPATH "$ORIGIN")
set_target_properties(halvo-replay halvo-picture PROPERTIES INSTALL_RPATH "$ORIGIN/${to_libraries}")

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/Halvo)
install(EXPORT HalvoTargets NAMESPACE Halvo:: FILE HalvoConfig.cmake DESTINATION ${package})
write_basic_package_version_file(${CMAKE_BINARY_DIR}/HalvoConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${CMAKE_BINARY_DIR}/HalvoConfigVersion.cmake DESTINATION ${package})
