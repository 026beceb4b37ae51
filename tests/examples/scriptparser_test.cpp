// What is found in scripts, without running them, and put into them.
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <set>
#include <sstream>

#include "framework/scripting/scriptreader.h"
#include "platform/com/errorinfo.h"
#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// write() puts a script into the folder, parse() reads it there and told() turns the findings into
// lines that can be compared. parse() expects success; tests of failures call the parser
// themselves.
struct Scripts : ::testing::Test {
  // Binary, so that line ends and single bytes of other encodings reach the file as given. The
  // stream closes with the statement, before the parser reads.
  void write(const wchar_t* name, const std::string& text) {
    std::ofstream(toSystemPath(folder.file(name)), std::ios::binary) << text;
  }
  std::string contentOf(const wchar_t* name) {
    std::string bytes;
    EXPECT_TRUE(readFile(folder.file(name), bytes));
    return bytes;
  }
  // The path goes in twice: as the name and as what is to be read. TakeEveryTextAsPythonDoes hands
  // over the text of a script in the second place instead.
  ComPtr<IArray> parse(const wchar_t* name) {
    ComPtr<IArray> findings;
    const std::wstring path = folder.file(name);
    EXPECT_OK(parser->Parse(path.c_str(), path.c_str(), VARIANT_FALSE, nullptr, findings.out()));
    return findings;
  }
  // "line:column+length text flags", without variables.
  std::string told(IArray* findings) {
    std::ostringstream all;
    for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
      std::int32_t line = 0, column = 0, length = 0, flags = 0;
      BString text;
      finding->get_Line(&line), finding->get_Column(&column), finding->get_Length(&length);
      finding->get_Flags(&flags), finding->get_Text(text.out());
      if (length != -1)
        all << line << ":" << column << "+" << length << " " << toUtf8(text.view()) << " " << flags << "\n";
    }
    return all.str();
  }

  TemporaryFolder folder;
  ComPtr<IScriptParser> parser = create<IScriptParser>(CLSID_ScriptParser);
};

TEST_F(Scripts, TellWhatTheirTextsAreFor) {
  // Empty, but it has to lie beside run.py: the import is then found as a file, and its path is
  // the text of that finding.
  write(L"parts.py", "");
  write(L"run.py",
        "\"\"\"Documentation.\"\"\"\n"
        "import os, parts, tovask\n"
        "tovask.env.workspace = '/data/\xC3\xA4.gdb'\n"
        "target = 'copy'; other = f'{target} x'\n"
        "tovask.CopyFeatures_sample('\xC3\xA4 roads', target, \"LANES > 2\")\n"
        "print('plain')\n"
        "tovask.CopyFeatures_sample(out_features='new', in_features='old')\n");
  constexpr int kInTool = qiroScriptFindingInTool;
  std::ostringstream expected;
  // What a text is for follows from where it ends up: 'copy' counts as output, as target is handed
  // to the tool later. The f-string is told with its value, copy x. In the last call the keywords
  // decide and not the order. A tool comes behind its arguments, and the docstring is no finding.
  expected << "2:11+5 " << toUtf8(folder.file(L"parts.py")) << " " << qiroScriptFindingImport << "\n"
           << "3:23+13 /data/\xC3\xA4.gdb " << qiroScriptFindingWorkspace << "\n"
           << "4:9+6 copy " << (kInTool | qiroScriptFindingOutput) << "\n"
           << "4:25+13 copy x " << qiroScriptFindingJoined << "\n"
           << "5:27+9 \xC3\xA4 roads " << kInTool << "\n"
           << "5:46+11 LANES > 2 " << kInTool << "\n"
           << "5:7+19 CopyFeatures_sample " << qiroScriptFindingTool << "\n"
           << "6:6+7 plain 0\n"
           << "7:40+5 new " << (kInTool | qiroScriptFindingOutput) << "\n"
           << "7:59+5 old " << kInTool << "\n"
           << "7:7+19 CopyFeatures_sample " << qiroScriptFindingTool << "\n";
  EXPECT_EQ(told(parse(L"run.py").get()), expected.str());
}

TEST_F(Scripts, MaySetTheWorkspaceOnTheModule) {
  write(L"run.py", "import tovask as gp\ngp.workspace = '/data/city.gdb'\n");
  EXPECT_EQ(told(parse(L"run.py").get()),
            "2:15+16 /data/city.gdb " + std::to_string(qiroScriptFindingWorkspace) + "\n");
}

TEST_F(Scripts, GetNewValuesInTheirOwnEncodingAndLineEnds) {
  const std::string latin =
      "#!/usr/bin/env python3\r\n# coding: latin-1\r\nfrom __future__ import annotations\r\n"
      "name = '\xE4'; path = ('/data/'\r\n  'roads.shp')\r\nprint(name, path, '/data/roads.shp')\r\n";
  write(L"old.py", latin);
  const auto findings = parse(L"old.py");
  // New values are set on the variables and not at the places themselves. The one for
  // /data/roads.shp then reaches both: the text that is split over two lines and the whole one in
  // the call of print.
  for (const auto& finding : elementsOf<IScriptFinding>(findings)) {
    BString text;
    std::int32_t length = 0;
    finding->get_Text(text.out()), finding->get_Length(&length);
    if (length == -1 && text == L"/data/roads.shp")
      finding->put_NewValue(L"os.path.join(tovask.env.packageWorkspace,'d\\u00fcta/roads.shp')");
    if (length == -1 && text == L"\u00e4") finding->put_NewValue(L"it's \u20ac");
  }
  BString text;
  const std::wstring path = folder.file(L"old.py");
  ASSERT_OK(parser->RebuildText(path.c_str(), findings.get(), text.out()));
  ASSERT_OK(query<IScriptWriter>(parser)->WriteText(path.c_str(), text, path.c_str()));
  const std::string place = "os.path.join(tovask.env.packageWorkspace,'d\\u00fcta/roads.shp')";
  // The added import goes behind the one from __future__, which Python wants before other imports.
  // The text with an apostrophe gets double quotes, and the euro sign, which latin-1 lacks, is
  // written as an escape.
  EXPECT_EQ(contentOf(L"old.py"),
            "#!/usr/bin/env python3\r\n# coding: latin-1\r\nfrom __future__ import annotations\r\n"
            "import os, sys, tovask\r\nname = \"it's \\u20ac\"; path = (" +
                place + ")\r\nprint(name, path, " + place + ")\r\n");
}

// What other programs write for scripts to read: all data in one line.
TEST_F(Scripts, MayHaveLongLines) {
  const std::string data = "os.path.join(tovask.env.packageWorkspace,'roads.shp')";
  std::string list = "paths = [", expected = "import os, sys, tovask\n" + list;
  // Each text has a letter of two bytes, so places in characters and in bytes drift apart along
  // the line, by 10,000 at its end.
  for (int i = 0; i < 10'000; ++i) list += "'\xC3\xA4/roads', ", expected += data + ", ";
  write(L"run.py", list + "]");
  const auto findings = parse(L"run.py");
  BString text;
  for (const auto& finding : elementsOf<IScriptFinding>(findings))
    ASSERT_OK(finding->put_NewValue(fromUtf8(data).c_str()));
  const auto start = std::chrono::steady_clock::now();
  ASSERT_OK(parser->RebuildText(folder.file(L"run.py").c_str(), findings.get(), text.out()));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60));  // it took minutes
  EXPECT_EQ(toUtf8(text.view()), expected + "]");
}

// As long as any Python can run: some end at 1,500 calls. Two steps for each are more than a reader has room for that
// takes the usual one.
TEST_F(Scripts, MayHaveLongChainsOfCalls) {
  // Each call hangs on the one before, so the tree of the script is 700 calls deep. They hold 700
  // texts, and one finding more makes 701.
  std::string chain = "x = query";
  for (int i = 0; i < 700; ++i) chain += ".where('a')";
  write(L"run.py", chain + "\n");
  EXPECT_EQ(countOf(parse(L"run.py").get()), 701);
}

// Each name stands for the one before, twice: who looks behind them again and again never ends.
TEST_F(Scripts, AreReadInNoTimeHoweverTheirNamesHangTogether) {
  // p99 leads back to p0 on 2^99 ways, as each step doubles them, and sys.path.append gives the
  // reader a reason to ask for its value. No time is measured: a reader that follows each way does
  // not return.
  std::string script = "import os, sys\np0 = ''\n";
  for (int i = 1; i < 100; ++i)
    script +=
        "p" + std::to_string(i) + " = p" + std::to_string(i - 1) + " + p" + std::to_string(i - 1) + "\n";
  write(L"run.py", script + "sys.path.append(os.path.dirname(__file__) + p99)\n");
  EXPECT_GT(countOf(parse(L"run.py").get()), 0);
}

TEST_F(Scripts, ThatCannotBeReadAreNamedWithTheirLine) {
  write(L"bad.py", "x = 1\nif x\n");
  ComPtr<IArray> findings;
  const std::wstring path = folder.file(L"bad.py");
  // The colon is missing after "if x". parse() would count the failure against the test, so the
  // parser is called here.
  EXPECT_TRUE(FAILED(parser->Parse(path.c_str(), path.c_str(), VARIANT_FALSE, nullptr, findings.out())));
  const std::string error = pendingError();
  EXPECT_NE(error.find("bad.py' cannot be used: line 2"), std::string::npos) << error;
}

// A text in a script is what Python makes of it.
TEST_F(Scripts, TakeEveryTextAsPythonDoes) {
  // Among them are texts that break when they are put between quotes as they are: in C:\temp\new
  // Python would read a tab and a line break. The last has a character beyond 16 bits.
  for (const wchar_t* const text :
       {L"", L"plain", L"it's", L"C:\\temp\\new", L"a\nb\t\x7f", L"\u00e4\u20ac\U0001F600"}) {
    BString literal;
    ASSERT_OK(parser->MakeLiteral(text, literal.out()));
    ComPtr<IArray> findings;
    const std::wstring script = L"\nx = " + std::wstring(literal.c_str()) + L"\n";
    ASSERT_OK(parser->Parse(L"x", script.c_str(), VARIANT_FALSE, nullptr, findings.out()));
    BString read;
    // The text went through a literal into a script, and the last finding has to give it back
    // unchanged.
    ASSERT_OK(elementAt<IScriptFinding>(findings.get(), countOf(findings.get()) - 1)->get_Text(read.out()));
    EXPECT_EQ(toUtf8(read.view()), toUtf8(text));
  }
}

// Its parts are called without the library.
const std::string reader = "env '" + toUtf8(namesForScriptReader()) + "' python3";

// The same for many scripts of others: Python's own library.
TEST_F(Scripts, StandWhereTheirFindingsSay) {
  // -I keeps Python from using PYTHONPATH, so the folder of the reader is given as an argument.
  // The checks are made in Python, and this test looks at what was printed.
  const std::string sources = std::string(SAMPLE_DATA) + "/../..";
  const std::string told = run(reader + " -I '" + sources + "/tests/examples/scriptplaces.py' '" + sources +
                               "/python/scriptparser' 7");
  EXPECT_NE(told.find(" texts"), std::string::npos) << told;
}

TEST_F(Scripts, MayHaveLongTexts) {
  const std::string sources = std::string(SAMPLE_DATA) + "/../..";
  const std::string told = run(reader + " -I '" + sources + "/tests/examples/longtexts.py' '" + sources +
                               "/python/scriptparser' 2>&1");
  EXPECT_NE(told.find(" texts"), std::string::npos) << told;
}

// They name the data of this machine, and find it elsewhere.
TEST_F(Scripts, SayTheSameInAnotherPlace) {
  const std::string sources = std::string(SAMPLE_DATA) + "/../..";
  const std::string told = run(reader + " -I '" + sources + "/tests/examples/carriedscripts.py' '" + sources +
                               "/python/scriptparser' 7 2>&1");
  EXPECT_NE(told.find(" scripts"), std::string::npos) << told;
}

// Its call of open leaves a file named ran beside the toolbox when the code runs, which is how the
// test tells reading from running.
constexpr const char* kGarden = R"(import os
import tovask
open(os.path.join(os.path.dirname(__file__), 'ran'), 'a').close()

toolbox = {"label": "Garden Tools", "alias": "garden"}
tools = [{"name": "Water", "label": "Water Beds", "parameters": [
    {"name": "beds", "label": "Beds", "type": "GPLong"},
    {"name": "litres", "type": "GPLong", "direction": "Output", "need": "Derived"}]}]


def Water():
    tovask.SetParameterAsText(1, int(tovask.GetParameterAsText(0)) * 5)
)";

// Listing a Python toolbox runs nothing of it.
TEST_F(Scripts, MayBeToolboxes) {
  write(L"Garden.pyt", kGarden);
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  const auto values = create<IVariantArray>(CLSID_VariantArray);
  ComPtr<IGPTool> tool, again;
  ComPtr<IGeoProcessorResult> result;
  BString names, usage;
  Variant value;
  const auto main = query<IGeoProcessorImpl>(geoprocessor);
  ASSERT_OK(main->AddToolboxFile(folder.file(L"Garden.pyt").c_str()));
  ASSERT_OK(main->ListTools(L"*_garden", names.out()));
  EXPECT_EQ(narrow(names.view()), "Water_garden");
  // litres is derived, so a caller gives no value for it and the usage names beds alone.
  ASSERT_OK(main->GetToolUsage(L"Water_garden", usage.out()));
  EXPECT_EQ(narrow(usage.view()), "Water <beds>");
  ASSERT_OK(main->FindTool(L"Water_garden", tool.out()));
  ASSERT_OK(main->FindTool(L"garden.Water", again.out()));
  EXPECT_TRUE(isSameObject(tool, again));
  // Has to stand before Execute, which runs the code and leaves the file.
  EXPECT_FALSE(FileExists(folder.file(L"ran")));

  // 4 * 5 gives 20, handed back as text. That the file ran exists afterwards shows that the check
  // before could have failed.
  values->Add(Variant(L"4"));
  ASSERT_OK(geoprocessor->Execute(L"Water_garden", values.get(), nullptr, result.out()));
  ASSERT_OK(result->get_ReturnValue(value.out()));
  EXPECT_EQ(value.text(), L"20");
  EXPECT_TRUE(FileExists(folder.file(L"ran")));

  // The name of this tool is a call, whose value is known only by running it, so the toolbox is
  // refused and the error names its file.
  write(L"Odd.pyt", "tools = [{'name': open('x')}]\n");
  EXPECT_TRUE(FAILED(main->AddToolboxFile(folder.file(L"Odd.pyt").c_str())));
  EXPECT_NE(pendingError().find("Odd.pyt"), std::string::npos);
}

}  // namespace
}  // namespace qiro::test
