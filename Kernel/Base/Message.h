#pragma once
#include <string>
#include <vector>

#include "Base/Text.h"

/// Key of a message with its parameters: what errors and diagnoses have in common.
class QORExport QORMessage {
 public:
  QORMessage(int iNumber, const char* iKey, const char* iCatalogue)
      : _number(iNumber), _key(iKey ? iKey : ""), _catalogue(iCatalogue ? iCatalogue : "") {}

  int GetId() const;  // the digits that end the key, else the given number
  const char* GetKey() const { return _key.c_str(); }
  const char* GetCatalogue() const { return _catalogue.c_str(); }
  void SetParameter(int iRank, const QORUnicodeString& iValue);  // rank from 1
  /// Text with its parameters in place; an unknown key reads as itself.
  QORUnicodeString GetText() const;
  /// The text entered under the key with this ending ("Request", "Advice"), or nothing.
  QORUnicodeString GetText(const char* iEnding) const;

 private:
  QORUnicodeString Filled(std::string iText) const;

  int _number;
  std::string _key, _catalogue;
  std::vector<QORUnicodeString> _parameters;
};
