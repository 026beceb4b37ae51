// Long lists: the codes of a domain, the values that a condition names, the classes of a layer, the fields
// of an output.
#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "platform/carto/renderer.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/domain.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"
#include "qiro/toolbase/gpfunctionbase.h"

using namespace qiro;

namespace {

// The work gets a new folder with an empty geodatabase in it and returns the time it has measured
// itself, so that its preparations don't count. The place is a temporary that ends with this
// call's statement, before the folder is removed.
double inFolder(const std::function<double(const std::filesystem::path& folder, const Place& place)>& work) {
  const auto folder = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const double time = work(folder, Place(folder, L"lists"));
  std::filesystem::remove_all(folder);
  return time;
}

const GrowthRace codes("codes", 5'000, [](int size) {
  return inFolder([&](const std::filesystem::path&, const Place& place) {
    const auto table = place.createClass(L"places", qiroGeometryPoint);
    // Making the domain, storing it and giving it to the field all count. The domain is in the
    // workspace before the field NUM refers to it.
    return seconds([&] {
      const auto domain = create<IDomain>(CLSID_CodedValueDomain);
      domain->put_Name(L"Kinds"), domain->put_FieldType(qiroFieldTypeInteger);
      for (int i = 0; i < size; ++i)
        need(query<ICodedValueDomain>(domain)->AddCode(Variant(i), L"a kind"), "code");
      need(query<IWorkspaceDomains>(place.workspace)->AddDomain(domain.get()), "domain");
      need(query<IClassSchemaEdit>(table)->AlterDomain(L"NUM", domain.get()), "field");
    });
  });
});

// Each has a default of its own for a field.
const GrowthRace subtypes("subtypes", 50, [](int size) {
  return inFolder([&](const std::filesystem::path&, const Place& place) {
    const auto from = place.createClass(L"places", qiroGeometryPoint);
    const auto to = place.createClass(L"copies", qiroGeometryPoint);
    const auto changes = query<IClassSchemaEdit>(from);
    const auto kinds = query<ISubtypes>(from);
    // The subtypes of the source are preparation; only their transfer to the second class is
    // timed. Subtype 7, for instance, has 7 as its default for NUM, so no two defaults are the
    // same.
    need(changes->BeginChanges(), "begin");
    need(kinds->put_SubtypeFieldName(L"NUM"), "field");
    for (int i = 0; i < size; ++i) {
      need(kinds->AddSubtype(i, L"a kind"), "subtype");
      need(kinds->put_DefaultValue(i, L"NUM", Variant(i)), "value");
    }
    need(changes->EndChanges(), "end");
    return seconds([&] { need(GPFunctionBase::TransferSubtypes(from.get(), to.get()), "transfer"); });
  });
});

// As many rows of a shapefile as values.
const GrowthRace listed("listed_values", 5'000, [](int size) {
  return inFolder([&](const std::filesystem::path& folder, const Place& place) {
    fill(*place.createClass(L"places", qiroGeometryPoint), size, false);
    LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
    Variant result;
    const std::wstring file = (folder / "places.shp").wstring();
    // Making the shapefile is not timed, only the second copy, which reads it through the
    // condition.
    need(gp.call(L"CopyFeatures_sample", {(place.path + L"/places").c_str(), file.c_str()}, result), "copy");
    // The first value is there so that each of the others can follow with a comma. For two rows
    // the condition is NAME IN ('none', 'place number 0', 'place number 1'), and with no rows it
    // would still be valid.
    std::wstring condition = L"NAME IN ('none'";
    for (int i = 0; i < size; ++i) condition += L", 'place number " + std::to_wstring(i) + L"'";
    condition += L")";
    return seconds([&] {
      need(gp.call(L"CopyFeatures_sample",
                   {file.c_str(), (place.path + L"/listed").c_str(), condition.c_str()}, result),
           "listed");
    });
  });
});

// Needs no geodatabase: the values are the texts of 0 up to size - 1, all different, so each call
// brings a class that the renderer doesn't have yet.
const GrowthRace classes("classes_of_layer", 20'000, [](int size) {
  const auto renderer = create<IUniqueValueRenderer>(CLSID_UniqueValueRenderer);
  return seconds([&] {
    for (int i = 0; i < size; ++i)
      need(renderer->AddValue(std::to_wstring(i).c_str(), L"a class", nullptr), "value");
  });
});

// Ten tables with the same fields, one after the other.
const GrowthRace mappings("mapped_fields", 200, [](int size) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (int i = 0; i < size; ++i) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name((L"FIELD" + std::to_wstring(i)).c_str());
    fields->AddField(query<IField>(field).get());
  }
  // The table is only a description in memory, so no reading of data is in the time. As the same
  // one is added ten times, nine of the inputs bring only field names that the mapping has met
  // before: with 200 fields, 1,800 of 2,000.
  const auto table = create<IDETable>(CLSID_DETable);
  need(table->putref_Fields(query<IFields>(fields).get()), "fields");
  const auto mapping = create<IGPFieldMappingInputs>(CLSID_GPFieldMapping);
  return seconds([&] {
    for (int i = 0; i < 10; ++i) need(mapping->AddInput(table.get()), "input");
  });
});

}  // namespace
