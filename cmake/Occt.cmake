# OpenCASCADE: its headers are visible to the folders of the kernel alone. They lie outside the compiler's default path,
# so any other folder that includes one does not build.
find_path(OCCT_INCLUDE_DIR gp_Pnt.hxx PATHS /usr/include/opencascade NO_DEFAULT_PATH REQUIRED)

# The target sees OCCT, the kernel's headers on it that the library `headers` shows, and links the toolkits named.
function(halvo_link_occt target headers)
  target_include_directories(${target} SYSTEM PRIVATE ${OCCT_INCLUDE_DIR})
  # Without this definition OCC_CATCH_SIGNALS is empty and a crash inside OCCT ends the process.
  target_compile_definitions(${target} PRIVATE OCC_CONVERT_SIGNALS)
  target_link_libraries(${target} PRIVATE ${headers} ${ARGN})
endfunction()

# For programs beside the kernel: they see all its headers on OCCT.
function(halvo_use_occt target)
  get_property(headers GLOBAL PROPERTY HALVO_OCCT_HEADERS)
  halvo_link_occt(${target} "${headers}" ${ARGN})
endfunction()
