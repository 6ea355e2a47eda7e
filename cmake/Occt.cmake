# OpenCASCADE: its headers are visible to the folders of the kernel alone. They lie outside the compiler's default path,
# so any other folder that includes one does not build.
find_path(OCCT_INCLUDE_DIR gp_Pnt.hxx PATHS /usr/include/opencascade NO_DEFAULT_PATH REQUIRED)

function(halvo_use_occt target)
  target_include_directories(${target} SYSTEM PRIVATE ${OCCT_INCLUDE_DIR})
  # Without this definition OCC_CATCH_SIGNALS is empty and a crash inside OCCT ends the process.
  target_compile_definitions(${target} PRIVATE OCC_CONVERT_SIGNALS)
  foreach(toolkit ${ARGN})
    target_link_libraries(${target} PRIVATE ${toolkit})
  endforeach()
endfunction()
