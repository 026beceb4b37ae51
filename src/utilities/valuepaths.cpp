#include "src/utilities/valuepaths.h"

#include "platform/com/array.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/valueparts.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class ValuePaths {
 public:
  ValuePaths(const PathChange& change, const TextChange& changeText)
      : newPath_(change), newText_(changeText) {}

  // The first kind that fits decides.
  void change(IGPValue* value) const {
    if (value && newText_ && changeText(*value)) return;
    const bool hasData = !query<IGPPathlessValue>(value);
    if (const auto element = hasData ? query<IDataElement>(value) : nullptr) return changeElement(*element);
    const bool hasParts = hasData && changeParts(value, [&](const ValuePart& part) {
                            return change(part.value.get()), part.value;
                          });
    if (!hasParts) return changeStored(query<IGPStoredPath>(value).get());
    if (const auto layer = query<IGPLayer>(value)) return changeName(*layer);
    if (const auto view = query<IGPTableView>(value)) return changeName(*view);
    changeStored(query<IGPVariablePath>(value).get());
  }

 private:
  // Whether the value is a text, or has an address.
  bool changeText(IGPValue& value) const {
    BString text;
    ComPtr<IGDSData> data;
    const auto string = query<IGPString>(&value);
    const auto rows = query<IGPRecordSetUrl>(&value);
    if (const auto file = query<IGPDataFile>(&value)) file->get_Data(data.out());
    if (const auto raster = query<IGPRasterData>(&value)) raster->get_Data(data.out());
    if (string && string->get_Value(text.out()) == S_OK) string->put_Value(newText_(text.c_str()));
    if (rows && rows->get_URL(text.out()) == S_OK) rows->put_URL(newText_(text.c_str()));
    if (data && data->get_URL(text.out()) == S_OK) data->put_URL(newText_(text.c_str()));
    return string || rows || data;
  }

  void changeElement(IDataElement& element) const {
    BString path;
    if (FAILED(element.get_CatalogPath(path.out()))) return;
    const NewPath changed = newPath_(path.c_str());
    if (!changed.path.IsEmpty()) move(element, &IDataElement::put_CatalogPath, changed.path);
    ComPtr<IArray> children;
    if (changed.withChildren) element.get_Children(children.out());
    for (const auto& child : elementsOf<IGPValue>(children)) change(child.get());
  }

  // Layers and tables are named by a map, or by the path of a layer file or a dataset.
  template <class Named>
  void changeName(Named& value) const {
    BString name;
    if (FAILED(value.get_NameString(name.out()))) return;
    const NewPath changed = newPath_(name.c_str());
    if (!changed.path.IsEmpty()) move(value, &Named::put_NameString, changed.path);
  }

  // The name by which data was said may mean a layer of it by the time it is used. It stays, as the data is called now.
  template <class Named>
  static void move(Named& named, HRESULT (Named::*putPath)(const wchar_t*), const String& path) {
    const auto value = query<IGPValue>(&named);
    const String said = saidNameOf(value.get()), before = GPCatalogPath(textOf(value.get())).GetFile();
    (named.*putPath)(path);
    if (!said.IsEmpty())
      keepWords(value.get(), said.CompareNoCase(before) == 0 ? GPCatalogPath(path).GetFile() : said);
  }

  template <class HasPath>
  void changeStored(HasPath* stored) const {
    BString path;
    if (!stored || FAILED(stored->get_Path(path.out()))) return;
    const NewPath changed = newPath_(path.c_str());
    if (!changed.path.IsEmpty()) stored->put_Path(changed.path);
  }

  const PathChange& newPath_;
  const TextChange& newText_;
};

}  // namespace

void changePaths(IGPValue* value, const PathChange& change) { changePaths(value, change, nullptr); }

void changePaths(IGPValue* value, const PathChange& change, const TextChange& changeText) {
  ValuePaths(change, changeText).change(value);
}

}  // namespace qiro
