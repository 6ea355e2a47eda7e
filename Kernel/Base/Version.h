#pragma once
// The version of the library. CMake reads it here. Until 1.0, programs are built anew for each minor version.

#define HALVO_VERSION_MAJOR 0
#define HALVO_VERSION_MINOR 1
#define HALVO_VERSION_PATCH 0
