#pragma once

/// How many times as long all takes: sanitizers slow it down.
#ifdef __SANITIZE_ADDRESS__
constexpr double kSlowdown = 10;
#else
constexpr double kSlowdown = 1;
#endif
