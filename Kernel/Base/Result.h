#pragma once
#include <cstdint>

/// Outcome of a call: 0 and above succeeded, below 0 failed. Codes may be or-ed together: a failure stays negative.
using HRESULT = long;

/// The 32-bit value of a code as a HRESULT, sign included.
constexpr HRESULT QORResultOf(uint32_t iCode) { return HRESULT(int32_t(iCode)); }

constexpr HRESULT S_OK = 0;
constexpr HRESULT S_FALSE = 1;  // nothing done, nothing found, or a part only
constexpr HRESULT E_NOTIMPL = QORResultOf(0x80004001);
constexpr HRESULT E_POINTER = QORResultOf(0x80004003);
constexpr HRESULT E_ABORT = QORResultOf(0x80004004);
constexpr HRESULT E_FAIL = QORResultOf(0x80004005);
constexpr HRESULT E_ACCESSDENIED = QORResultOf(0x80070005);
constexpr HRESULT E_OUTOFMEMORY = QORResultOf(0x8007000E);
constexpr HRESULT E_INVALIDARG = QORResultOf(0x80070057);

constexpr bool SUCCEEDED(HRESULT iResult) { return iResult >= 0; }
constexpr bool FAILED(HRESULT iResult) { return iResult < 0; }

/// Identifier of an interface.
struct GUID {
  uint32_t Data1 = 0;
  uint16_t Data2 = 0, Data3 = 0;
  uint8_t Data4[8] = {};
  bool operator==(const GUID&) const = default;
};
static_assert(sizeof(GUID) == 16);
