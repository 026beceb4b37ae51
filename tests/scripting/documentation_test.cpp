// docs/reference.md says what scripts can use. It is written from the tables in the code:
//   ./dev reference
#include <algorithm>
#include <cstdlib>

#include "framework/datatypes/datatypes.h"
#include "framework/environment/settingmeaning.h"
#include "framework/scripting/scriptmembers.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/typetexts.h"
#include "platform/objects/typelibrary.h"
#include "platform/os/files.h"
#include "platform/raster/formatlist.h"
#include "qiro/scripting/describedata.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "tests/support/environment.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using test::narrow;

// Builds the reference page for scripts from the program's own tables and compares it with the one
// in docs. The functions below each return a section as Markdown, heading included, and the test
// at the end joins them behind this beginning in a fixed order. Some check their entries on the
// way, such as members without words or examples that their type does not take. With
// QIRO_WRITE_DOCS set, the page is written first and then read back and compared like any other.
constexpr const char* kBeginning = R"(# What scripts can use

How it is used stands in [scripts.md](scripts.md). Arguments in brackets can be left out.
)";

// What stands in a table's row: columns, each with its bars.
std::string row(std::initializer_list<std::string> cells) {
  // An empty cell still gets its bar, so the cells "a", "" and "b" give "| a | | b |" and the
  // columns stay in line. Nothing is escaped: a cell must not hold a bar or a line break of its
  // own.
  std::string line = "|";
  for (const std::string& cell : cells) line += (cell.empty() ? "" : " " + cell) + " |";
  return line + "\n";
}
std::string code(const wchar_t* name) { return "`" + narrow(name) + "`"; }

std::string members() {
  std::string text = "\n## Members of the geoprocessor\n\n| member | answer |\n| --- | --- |\n";
  for (const members::Description& member : members::all()) {
    // Null means that the member is written without parentheses; an empty text means that it takes
    // nothing and gives "()".
    const std::string takes = member.takes ? "(" + narrow(member.takes) + ")" : "";
    text += row({"`" + narrow(member.name) + takes + "`", narrow(member.words)});
  }
  return text;
}

std::string objects() {
  std::string text = "\n## Objects\n";
  for (const DescribedObject& object : describedObjects(scriptingLibrary)) {
    text += "\n### " + narrow(object.title) + "\n\n| member | answer |\n| --- | --- |\n";
    for (const TypeMember& member : object.members) {
      // The kinds are bit flags, hence the test with "&". A property that can also be set would
      // otherwise stand in the table twice.
      if (member.kind & (DISPATCH_PROPERTYPUT | DISPATCH_PROPERTYPUTREF)) continue;  // is the getter's
      // A member without words fails the test, but its row is still written and the loop goes on,
      // so one run names all that lack them.
      EXPECT_TRUE(*member.words) << narrow(object.title) << " " << narrow(member.name);
      const std::string takes = member.kind & DISPATCH_METHOD ? "(" + narrow(member.takes) + ")" : "";
      text += row({"`" + narrow(member.name) + takes + "`", narrow(member.words)});
    }
  }
  return text;
}

std::string installation() {
  ComPtr<IPropertySet> info;
  Variant names, values;
  check(GpScriptBase::GetGpScriptBase()->GetInstallInfo(L"", info.out()));
  check(info->GetAllProperties(names.out(), values.out()));
  std::string text = "\n### Installation, of `GetInstallInfo`\n\n";
  // SafeArrayGetUBound gives the last index and not the count, so the loop below runs up to and
  // including it. An array from 0 without elements has the bound -1, and then the loop does not
  // run at all.
  std::int32_t last = -1;
  check(SafeArrayGetUBound(names.parray, 1, &last));
  for (std::int32_t i = 0; i <= last; ++i) {
    // SafeArrayGetElement hands out a copy of the string, so each turn has its own BString to own
    // and free it.
    BString name;
    check(SafeArrayGetElement(names.parray, &i, name.out()));
    text += (i ? " " : "") + code(name.c_str());
  }
  return text + "\n";
}

std::string types() {
  std::string text =
      "\n## Types of parameters\n\nSeveral values of a type are `GPMultiValue(TYPE)`, a choice of types "
      "`GPComposite(TYPE,TYPE)`, and tables with a column of each `GPValueTable(TYPE,TYPE)`.\n\n| type | takes | like |\n| --- | --- | --- |\n";
  for (const wchar_t* const name : dataTypeNames()) {
    // The names are compared as texts through a wstring_view; an "==" between two plain pointers
    // would compare addresses.
    const auto known = std::ranges::find_if(
        typeTexts(), [&](const TypeText& each) { return std::wstring_view(each.type) == name; });
    // A type that nobody has described fails the test, but the others are still looked at, so one
    // run names all of them.
    if (known == typeTexts().end()) {
      ADD_FAILURE() << narrow(name) << " has no words";
      continue;
    }
    const bool hasExample = *known->example;
    if (hasExample) {
      ComPtr<IGPValue> value;
      // Examples on the page are proven ones: the type itself must make a value of each, and with
      // S_OK exactly. An empty example means that there is none, and leaves the last cell empty.
      EXPECT_EQ(dataTypeByName(name)->CreateValue(known->example, value.out()), S_OK) << narrow(name);
    }
    text += row({code(name), narrow(known->words), hasExample ? code(known->example) : ""});
  }
  return text;
}

std::string settings() {
  std::string text =
      "\n## Settings\n\nThe numbers of an extent count in the coordinate system of the data that a tool "
      "reads, "
      "also where a script has them from this setting or from `Describe`. The name of a dataset brings the "
      "system "
      "along. Tools of several layers take from the first one what lies in the extent, and from the others "
      "all that meets this.\n\n| name | takes | at first | changes |\n| --- | --- | --- | --- |\n";
  for (const SettingInfo& setting : knownSettings()) {
    // Put together without row(), so an empty cell has two blanks between its bars here. The page
    // is compared letter by letter, so such a difference counts. A setting whose initial value is
    // null gets an empty cell.
    text += "| `" + narrow(setting.name) + "` | " + narrow(whatIsTaken(setting).view()) + " | " +
            narrow(setting.initial ? setting.initial : L"") + " | " + narrow(whoHeeds(setting)) + " |\n";
  }
  text +=
      "\nHow many processes share a run over partitions is a matter of the machine. Its file "
      "`/etc/xdg/qiro/machine.settings` has a section for them:\n\n```\n[Software\\QIRO\\ZRM]\n\"UseService\" = 1\n"
      "\"JobCount\" = 4\n\"JobDir\" = \"/var/tmp/jobs\"\n```\n";
  return text;
}

std::string properties() {
  // The names that are tried on every kind of data below, in the order in which the page shows
  // them. A property that is not in this list does not get into the table, even if describeData
  // knows it.
  constexpr const wchar_t* kNames[] = {L"CatalogPath",   L"Name",           L"BaseName",
                                       L"Extension",     L"Path",           L"DataElementType",
                                       L"Children",      L"Extent",         L"SpatialReference",
                                       L"HasOID",        L"OIDFieldName",   L"Fields",
                                       L"Indexes",       L"ShapeType",      L"ShapeFieldName",
                                       L"HasZ",          L"HasM",           L"HasSpatialIndex",
                                       L"BandCount",     L"Format",         L"IsInteger",
                                       L"MeanCellWidth", L"MeanCellHeight", L"Width",
                                       L"Height",        L"WorkspaceType",  L"WorkspaceFactoryProgID",
                                       L"WhereClause",   L"FIDSet"};
  const std::pair<const char*, CLSID> kinds[] = {{"table", CLSID_DETable},
                                                 {"feature class", CLSID_DEFeatureClass},
                                                 {"raster", CLSID_DERasterDataset},
                                                 {"band of a raster", CLSID_DERasterBand},
                                                 {"layer, table view", CLSID_GPFeatureLayer},
                                                 {"workspace", CLSID_DEWorkspace},
                                                 {"folder, file", CLSID_DEFolder}};
  std::string text = "\n## Properties of `Describe`\n\n| data | properties |\n| --- | --- |\n";
  for (const auto& [kind, element] : kinds) {
    text += std::string("| ") + kind + " |";
    // A new element with no data behind it is enough: what counts is whether describeData answers
    // S_OK for the name, and the value itself is dropped. Any other result leaves the name out of
    // this kind's row.
    const auto described = create<IUnknown>(element);
    for (const wchar_t* const name : kNames) {
      Variant value;
      if (describeData(described.get(), name, value.out()) == S_OK) text += " `" + narrow(name) + "`";
    }
    text += " |\n";
  }
  return text +
         "\nLayers and table views have the properties of their data, too. Data with a description has its `Title`, `Summary`, `Description`, `Tags`, `Author` and "
         "`Credits` "
         "too.\n";
}

// Whether tools take such a name for an output.
bool isOutput(const wchar_t* extension) {
  // Asks the check that tools have for their outputs, with a made-up path such as
  // "/tmp/raster.tif". What it finds goes into the messages, so their highest severity decides: 0
  // means no complaint, and a mere warning already counts as a no.
  const auto messages = create<IGPMessages>(CLSID_GPMessages);
  const auto values = create<IArray>(CLSID_Array);
  ComPtr<IGPValue> path;
  check(dataTypeByName(L"GPString")->CreateValue(String(L"/tmp/raster.") + extension, path.out()));
  for (int i = 0; i < 2; ++i) check(values->Add(path.get()));  // an input and an output
  std::int32_t severity = 0;
  GPFunctionBase::TestOutputRasterFileName(values.get(), messages.get(), 1, 0, 1);
  messages->get_MaxSeverity(&severity);
  return severity == 0;
}

std::string formats() {
  std::string text = "\n## Raster formats\n\n| format | extension | |\n| --- | --- | --- |\n";
  for (const RasterFormat& format : rasterFormats()) {
    if (!*format.extension) continue;
    // The order of the questions matters: an extension that tools take for an output is "read and
    // written" without a look at the driver. Of the rest, those with a driver are "read", and
    // those without one are "only named".
    text += "| " + narrow(format.keyword) + " | `." + narrow(format.extension) + "` | " +
            (isOutput(format.extension) ? "read and written"
             : format.driver            ? "read"
                                        : "only named") +
            " |\n";
  }
  return text;
}

TEST(Documentation, SaysWhatScriptsCanUse) {
  // The folder that holds docs lies three steps above the sample data, so the page is found
  // wherever the test is started.
  const std::wstring page = fromUtf8(
      (test::sampleData("").parent_path().parent_path().parent_path() / "docs" / "reference.md").string());
  const std::string wanted =
      kBeginning + members() + objects() + installation() + properties() + settings() + types() + formats();
  // The variable only has to be there; its value is not looked at. A page that cannot be written
  // ends the test, since what is read below would then be the old one.
  if (std::getenv("QIRO_WRITE_DOCS")) {
    ASSERT_TRUE(writeFileWhole(page, wanted));
  }
  std::string written;
  ASSERT_TRUE(readFile(page, written));
  EXPECT_EQ(written, wanted) << "The page is written anew as the head of this file says.";
}

}  // namespace
}  // namespace qiro
