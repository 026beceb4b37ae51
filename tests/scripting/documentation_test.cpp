// docs/scripts.md says what scripts can use. It is written from the tables in the code:
//   QIRO_WRITE_DOCS=1 build/release/bin/scripting_tests --gtest_filter=Documentation.*
#include <cstdlib>

#include "framework/environment/settingmeaning.h"
#include "framework/scripting/scriptmembers.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpdatatype.h"
#include "platform/os/files.h"
#include "platform/raster/formatlist.h"
#include "qiro/scripting/describedata.h"
#include "tests/support/environment.h"
#include "tests/support/geodatabase.h"

namespace qiro {
namespace {

using test::narrow;

constexpr const char* kBeginning = R"(# What scripts can use

Scripts call the object `qiroGeoprocessing.GpDispatch` by names, in any letter case. `gp.Exists("roads")` is a member, `gp.workspace = "city.gdb"` a setting, `gp.CopyFeatures_sample("roads", "copy")` a tool, with the alias of its toolbox. An output comes back as the result's `ReturnValue`. What fails is thrown with its words.

Paths are looked for in the setting `workspace`, then in the current folder. `in_memory/NAME` is a table in memory, and `%SETTING%` in a path stands for a setting's value.

Python has the same as a module, which lies in the folder `python` beside the library:

```python
import tovask

tovask.env.workspace = "/data/city.gdb"
tovask.CopyFeatures_sample("roads", "copy")
for row in tovask.SearchCursor("copy", "LANES > 2"):
    print(row.NAME)
```

A list arrives as a list of values, a list of lists as a table of them, and `None` leaves a parameter as it is. Arguments of tools may have names: `tovask.CopyFeatures_sample("roads", where="LANES > 2", out_features="copy")`. Ctrl+C stops a tool, and leaves its old output.

Four tools come with the library: `CreateFileGDB_management(folder, name)` makes a geodatabase, `CopyRaster_management` and `CopyRasterCatalogItems_management` copy rasters, and `ClearSelection_management(layer)` ends a selection. `ListTools()` has the names of all, and `Usage(name)` tells what one takes.

Threads of a script take turns. What a thread sets holds for it, and the other settings are as the first thread has them. Work side by side is for processes: each has an `in_memory` of its own, a forked one with a copy of its parent's, and leaves its parent's rows alone. Cursors of one process do not wait for each other: threads that change the same rows need a lock of the script's own.

The script of a tool gets its values with `GetParameterAsText(0)` and hands on what it made with `SetParameterAsText`. `tovask.env.packageWorkspace` is the folder of its toolbox.

## Selections

A tool that selects rows leaves a layer with the name of their data. The name means the selected rows from then on, for tools and cursors; a path always means all rows:

```python
tovask.SelectByLocation_sample("/data/city.gdb/roads", "INTERSECT", "/data/city.gdb/lakes")
tovask.CopyFeatures_sample("roads", "wet")                  # the selected ones
tovask.CopyFeatures_sample("/data/city.gdb/roads", "all")
tovask.ClearSelection_management("roads")
```

Other data of the name is reached by its path, and by its name when a tool has written it since, or when `workspace` is set to where it lies.

A selection also ends when a tool writes the data anew, with the request for which a server made it, and with the process.

## Rows and shapes

`SearchCursor` and `UpdateCursor` take the data, a condition, a coordinate system for the shapes ("EPSG:25833"), the fields, an order and an area ("8 45 12 50"), which counts in the system of the data; an empty text stands for nothing.

```python
rows = tovask.UpdateCursor("copy", "LANES = 0", "", "NAME;LANES", "NAME A")
for row in rows:
    row.LANES = 1
    rows.UpdateRow(row)       # or rows.DeleteRow(row)

rows = tovask.InsertCursor("towns")
row, point = rows.NewRow(), tovask.CreateObject("Point")
point.X, point.Y = 8.5, 50.1
row.Shape = point             # lines and areas take an "Array", to which points are added with Add
rows.InsertRow(row)
rows.release()                # keeps what was written, as the end of a loop does, or raises ExecuteError
```

Fields of a layer with a join are called `towns.NAME`; `NAME` alone means the first of them.

A row keeps its values, wherever the cursor goes. The cursor changes and deletes the one that came last, and no other.

A script or process that ends by itself keeps what its cursors have written; one that is killed while it writes leaves the data as they were before that cursor, where they lie in a geodatabase.

While such a cursor is at work, others wait who want to write to the same file geodatabase. `row.GetValue("Main street")` and `SetValue` reach fields whose names are no names of Python.

The field of shapes is called `Describe("towns").ShapeFieldName`. A shape has its `Type`, `Extent`, `Centroid`, `LabelPoint`, `FirstPoint`, `LastPoint`, `Area`, `Length`, `IsMultipart`, `PartCount` and `PointCount`; places are texts like "8.5 50.1". `GetPart(0)` is an array of its points, `shape.GetPart(0).GetObject(0).X`, and of a point the point itself.

## Tools in Python

A file that ends in `.pyt` is a toolbox. `toolbox` and `tools` are plain literals; a tool is the function of its name.

```python
import tovask

toolbox = {"label": "Town Tools", "alias": "town"}
tools = [{"name": "Large", "label": "Copy Large Towns", "parameters": [
    {"name": "towns", "type": "GPFeatureLayer"},
    {"name": "people", "type": "GPLong", "value": "100000"},
    {"name": "out", "type": "DEFeatureClass", "direction": "Output"}]}]

def Large():
    towns, people, out = (tovask.GetParameterAsText(i) for i in range(3))
    tovask.CopyFeatures_sample(towns, out, "population >= " + people)
```

`AddToolbox("/tools/town.pyt")` makes it known, and `Large_town("towns", 50000, "large")` runs it. Parameters that need no value have `"need": "Optional"`; results that the tool sets with `SetParameterAsText` have `"need": "Derived"` and the direction `Output`.
)";

constexpr const char* kConnections = R"(
## Connections to servers

A workspace may be a file that ends in `.pld`, with a line for each property of the connection: `SERVER=db.example.org,5432`, `DATABASE=city`, `USER=anna`, and `ENVIRONMENT=sslmode=verify-full` where it is to be encrypted. `ENCRYPTED_PASSWORD` can be read by the user who wrote it alone. What is left out is the system's to find: password files, certificates, the system's user.
)";

std::string members() {
  std::string text = "\n## Members\n\n";
  const char* separator = "";
  for (const wchar_t* const name : members::names()) {
    text += separator + ("`" + narrow(name) + "`");
    separator = ", ";
  }
  return text + "\n";
}

std::string settings() {
  std::string text =
      "\n## Settings\n\nThe numbers of an extent count in the coordinate system of the data that a tool "
      "reads, "
      "also where a script has them from this setting or from `Describe`. The name of a dataset brings the "
      "system "
      "along. Tools of several layers take from the first one what lies in the extent, and from the others "
      "all that meets this.\n\n| name | takes | at first |\n| --- | --- | --- |\n";
  for (const SettingInfo& setting : knownSettings()) {
    text += "| `" + narrow(setting.name) + "` | " + narrow(whatIsTaken(setting).view()) + " | " +
            narrow(setting.initial ? setting.initial : L"") + " |\n";
  }
  return text;
}

std::string properties() {
  constexpr const wchar_t* kNames[] = {L"CatalogPath",
                                       L"Name",
                                       L"BaseName",
                                       L"Extension",
                                       L"Path",
                                       L"DataElementType",
                                       L"Children",
                                       L"Extent",
                                       L"SpatialReference",
                                       L"HasOID",
                                       L"OIDFieldName",
                                       L"Fields",
                                       L"Indexes",
                                       L"ShapeType",
                                       L"ShapeFieldName",
                                       L"HasZ",
                                       L"HasM",
                                       L"HasSpatialIndex",
                                       L"BandCount",
                                       L"Format",
                                       L"IsInteger",
                                       L"MeanCellWidth",
                                       L"MeanCellHeight",
                                       L"Width",
                                       L"Height",
                                       L"WorkspaceType",
                                       L"WorkspaceFactoryProgID",
                                       L"ConnectionProperties"};
  const std::pair<const char*, CLSID> kinds[] = {
      {"table", CLSID_DETable},          {"feature class", CLSID_DEFeatureClass},
      {"raster", CLSID_DERasterDataset}, {"band of a raster", CLSID_DERasterBand},
      {"workspace", CLSID_DEWorkspace},  {"folder, file", CLSID_DEFolder}};
  std::string text = "\n## Properties of `Describe`\n\n| data | properties |\n| --- | --- |\n";
  for (const auto& [kind, element] : kinds) {
    text += std::string("| ") + kind + " |";
    const auto described = create<IUnknown>(element);
    for (const wchar_t* const name : kNames) {
      Variant value;
      if (describeData(described.get(), name, value.out()) == S_OK) text += " `" + narrow(name) + "`";
    }
    text += " |\n";
  }
  return text +
         "\nData with a description has its `Title`, `Summary`, `Description`, `Tags`, `Author` and "
         "`Credits` "
         "too.\n";
}

std::string formats() {
  std::string text = "\n## Raster formats\n\n| format | extension | |\n| --- | --- | --- |\n";
  for (const RasterFormat& format : rasterFormats()) {
    if (!*format.extension) continue;
    const bool isWritten = format.writing != RasterFormat::Writing::never && format.driver;
    text += "| " + narrow(format.keyword) + " | `." + narrow(format.extension) + "` | " +
            (isWritten ? "read and written" : "only named") + " |\n";
  }
  return text;
}

TEST(Documentation, SaysWhatScriptsCanUse) {
  const std::wstring page = fromUtf8(
      (test::sampleData("").parent_path().parent_path().parent_path() / "docs" / "scripts.md").string());
  const std::string wanted = kBeginning + members() + settings() + properties() + formats() + kConnections;
  if (std::getenv("QIRO_WRITE_DOCS")) {
    ASSERT_TRUE(writeFileWhole(page, wanted));
  }
  std::string written;
  ASSERT_TRUE(readFile(page, written));
  EXPECT_EQ(written, wanted) << "The page is written anew as the head of this file says.";
}

}  // namespace
}  // namespace qiro
