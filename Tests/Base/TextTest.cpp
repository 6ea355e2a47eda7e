/*
 * Tests texts, output channels and JSON. Texts are given as UTF-8 but counted, searched and cut by
 * characters. Output is checked through a channel in memory that takes the place of the current
 * one for a while. JSON goes from objects to text, back into values and to text again, which must
 * be the same. Input that is refused leaves the target as it was, which several tests check with a
 * value set beforehand.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <optional>

#include "Base/Json.h"
#include "Base/Text.h"
#include "Base/Trace.h"

TEST(Text, CountsCharactersFromZero) {
  const QORUnicodeString text = "Größe der Größe";
  EXPECT_EQ(text.GetLengthInChar(), 15);
  EXPECT_EQ(text.SearchSubString("Größe"), 0);
  // ö and ß take two bytes each but count as one character, so the second Größe starts at 5 + 1 +
  // 3 + 1 = 10.
  EXPECT_EQ(text.SearchSubString("Größe", 1), 10);
  // With 0 as last argument the search runs backwards from the given place.
  EXPECT_EQ(text.SearchSubString("Größe", 14, 0), 10);
  EXPECT_EQ(text.SearchSubString("klein"), -1);
  EXPECT_EQ(text.SubString(2, 3), "öße");
  // A length beyond the end is cut to what is there, and a start beyond the end gives an empty
  // text.
  EXPECT_EQ(text.SubString(13, 9), "ße");
  EXPECT_EQ(text.SubString(99, 1), "");

  QORUnicodeString replaced = text;
  replaced.ReplaceAll("Größe", "Größe Größe");  // what it puts in is not searched again
  EXPECT_EQ(replaced, "Größe Größe der Größe Größe");
}

TEST(Text, NumbersFollowTheFormat) {
  EXPECT_EQ(QORUnicodeString::BuildFromNum(7, "N%03d mm"), "N007 mm");
  EXPECT_EQ(QORUnicodeString::BuildFromNum(~0ull, "%I64u"), "18446744073709551615");
  EXPECT_EQ(QORUnicodeString::BuildFromNum(2.5, "%.2f"), "2.50");
  EXPECT_EQ(QORUnicodeString::BuildFromNum(2.5, "%s"), "2.5");  // never read as an address
  EXPECT_EQ(QORUnicodeString::BuildFromNum(5, "%n"), "5");
  int value = 3;
  EXPECT_TRUE(QORUnicodeString(" 12 layers").ConvertToNum("%d", value));
  EXPECT_EQ(value, 12);
  EXPECT_FALSE(QORUnicodeString("none").ConvertToNum("%d", value));
  // Too large for an int, so it is refused, and value keeps the 12.
  EXPECT_FALSE(QORUnicodeString("99999999999").ConvertToNum("%d", value));
  EXPECT_EQ(value, 12);
}

TEST(Text, RefusesWhatIsNoUtf8) {
  QORUnicodeString text = "before";
  for (const char* bad : {"\xC3", "\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "a\x80", "\xE0\x80\x80"})
    EXPECT_EQ(text.BuildFromUTF8(bad, strlen(bad)), E_FAIL);
  EXPECT_EQ(text, "before");
  // Three and four bytes make the 7, yet these are two characters; a count in UTF-16 units would
  // give 3.
  EXPECT_EQ(text.BuildFromUTF8("€𝄞", 7), S_OK);
  EXPECT_EQ(text.GetLengthInChar(), 2);
}

TEST(Output, SendsWhatGetOutReceivesElsewhere) {
  QORVUXOutput memory("", 3), silent("/no/such/folder/file", 2);
  EXPECT_FALSE(silent.IsOpen());
  silent << "lost";
  // The former channel has to be set again at the end, because memory is a local. With null as
  // current channel, output is dropped.
  QORVUXOutput* const former = QORVUXOutput::SetCurrent(&memory);
  QORVUXOutput::GetOut() << (unsigned char)(65) << " " << (short)(-3) << " " << 1e-7 << "\n";
  QORVUXOutput::SetCurrent(nullptr);
  QORVUXOutput::GetOut() << "muted";
  QORVUXOutput::SetCurrent(former);
  memory.SetSetprecisionFormat(2);
  memory.SetWidth(5);
  memory << 1.234 << 7;
  // The unsigned char comes out as a number, not as a letter. The width of 5 holds for one value
  // only: 1.234 becomes "  1.2" and the 7 follows without blanks.
  EXPECT_STREQ(memory.Get(), "65 -3 1e-07\n  1.27");
}

TEST(Output, ColoursGoWithTheirObject) {
  int red, green, blue;
  struct Thing : QORVUXVirtual {};
  // The optional keeps its object in place, so emplace below puts the next one at the same
  // address. Whatever is noted for an address must therefore go when its object ends.
  std::optional<Thing> object(std::in_place);
  QORVUXDebug::PutColor(&*object, 15, 99, 1);
  QORVUXDebug::NoShow(&*object);
  QORVUXDebug::GetColor(&*object, red, green, blue);
  // Parts of a colour end at 15, so the 99 is cut.
  EXPECT_EQ(green, 15);
  EXPECT_FALSE(QORVUXDebug::IsShown(&*object));
  object.emplace();  // another object at the same address
  QORVUXDebug::GetColor(&*object, red, green, blue);
  EXPECT_EQ(red + green + blue, 0);
  EXPECT_TRUE(QORVUXDebug::IsShown(&*object));
}

TEST(Json, MembersKeepTheirOrder) {
  WOXSysJSONArray array;
  array.Push(1);
  array.Push("a \"b\"\n");
  WOXSysJSONObject object;
  object.Push(WOXSysJSONPair("zebra", 5));
  object.Push(WOXSysJSONPair("apple", "x", false));
  object.Push(WOXSysJSONPair("list", std::move(array)));
  // Replaces the value where the member stands, so zebra stays first.
  object.Set("zebra", "now a text", false);
  QORUnicodeString text;
  EXPECT_EQ(object.Stringify(text), S_OK);
  EXPECT_EQ(text, R"({"zebra":"now a text","apple":"x","list":[1,"a \"b\"\u000a"]})");

  WOXSysJSONValue read;
  ASSERT_EQ(WOXSysJSON::Load(text, read), S_OK);
  EXPECT_EQ(read["list"].Begin()[1].GetText(), "a \"b\"\n");
  EXPECT_EQ(read["absent"].GetInteger(), 0);
  // An absent member gives an empty value that can be asked further, so a chain of names needs no
  // checks between.
  EXPECT_EQ(read["absent"]["deeper"].GetText(), "");
  QORUnicodeString again;
  read.Stringify(again);
  EXPECT_EQ(again, text);

  object.Stringify(text, true, "");
  EXPECT_EQ(text,
            "{\n  \"zebra\": \"now a text\",\n  \"apple\": \"x\",\n  \"list\": [\n    1,\n    \"a \\\"b\\\"\\u000a\"\n "
            " ]\n}");
}

TEST(Json, ReadsNumbersAndEscapes) {
  WOXSysJSONValue value;
  ASSERT_EQ(
      WOXSysJSON::Load(R"( [-0, 1.5e3, 9223372036854775807, 9223372036854775808, "\u00e4\ud834\udd1e\/"] )", value),
      S_OK);
  const WOXSysJSONValue* const items = value.Begin();
  EXPECT_EQ(items[1].GetReal(), 1500);
  EXPECT_EQ(items[2].GetInteger(), INT64_MAX);
  // One more than the largest 64-bit integer, so it is kept as a real number and does not
  // overflow.
  EXPECT_EQ(items[3].GetReal(), 9223372036854775808.0);
  EXPECT_EQ(items[4].GetText(), "ä𝄞/");
}

TEST(Json, RefusesBadTexts) {
  WOXSysJSONValue value = 5;
  for (const char* bad :
       {"",    "{",       "[1,]",      "{\"a\" 1}",   "{a:1}",       "01",     "1.",  ".5",    "-",          "+1", "1e",
        "\"a", "\"\\x\"", "\"\\u12\"", "\"\\ud800\"", "\"\\u0000\"", "\"\t\"", "tru", "[1] 2", "{\"a\":1,}", "nan"})
    EXPECT_LT(WOXSysJSON::Load(bad, value), 0) << bad;
  // A parser that went one call deeper for each bracket without a limit would run out of stack
  // here.
  EXPECT_LT(WOXSysJSON::Load(std::string(1000000, '[').c_str(), value), 0);
  EXPECT_EQ(value.GetInteger(), 5);
}

TEST(Json, TheParserNeverGuessesTypes) {
  QORGMJsonObject inner, document;
  inner.Add("Count", 3);
  document.Add("Name", "part");
  document.Add("Big", int64_t(1) << 40);
  document.Add("Layers", std::vector<QORUnicodeString>{"a", "b"});
  document.Add("Inner", inner);
  QORGMJsonParser parser;
  ASSERT_EQ(parser.Parse(document.PrettyStringify()), S_OK);
  int small = -1;
  int64_t big = 0;
  QORUnicodeString name = "kept";
  // 2 to the power of 40 does not fit an int, so ReadInt refuses it rather than cutting it;
  // ReadInt64 below takes it.
  EXPECT_EQ(parser.ReadInt("Big", small), E_FAIL);
  EXPECT_EQ(parser.ReadInt("Name", small), E_FAIL);
  EXPECT_EQ(parser.ReadString("Big", name), E_FAIL);
  EXPECT_EQ(parser.ReadString("Missing", name), E_FAIL);
  EXPECT_EQ(small, -1);
  EXPECT_EQ(name, "kept");
  EXPECT_EQ(parser.ReadInt64("Big", big), S_OK);
  EXPECT_EQ(big, int64_t(1) << 40);
  // The parser is source and target at once, so the inner object must be taken out before the old
  // document goes. Count is then found at the top.
  EXPECT_EQ(parser.ReadObject("Inner", parser), S_OK);  // into itself
  EXPECT_EQ(parser.ReadInt("Count", small), S_OK);
  EXPECT_EQ(small, 3);
}
