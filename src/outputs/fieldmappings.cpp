/*
 * Keeps a tool's field parameters in step with its inputs. UpdateFieldInfo rebuilds the field
 * information of a parameter when its input has changed, but spares what the user has shaped while
 * CompareFieldInfo finds the same fields in it. PopulateFieldMapping fills a mapping from several
 * input tables, and RemoveUnsupportedInputFields then fits such a mapping to shapefile and dBASE
 * outputs. The mapping has to be filled before it is fitted, since only fields already in it are
 * looked at.
 */
#include "qiro/outputs/fieldmappings.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

using namespace outputs;

// Number of the warning that goes out with the name of a removed field.
enum : std::int32_t { kFieldLeftOut = 592 };

// A parameter of the tool, as far as its value and the user's hand in it go.
struct Parameter {
  // The flags are a snapshot taken here: clearAltered changes the parameter itself, not the copy
  // in altered. Without a parameter both stay false.
  Parameter(IArray* parameters, std::int32_t index) : held(elementAt<IGPParameter>(parameters, index)) {
    GPFunctionBase::UnpackGPValue(parameters, index, value.out());
    if (!held) return;
    held->get_Altered(&altered);
    held->get_HasBeenValidated(&validated);
  }
  void clearAltered() const {
    if (const auto edit = query<IGPParameterEdit>(held)) edit->put_Altered(VARIANT_FALSE);
  }

  ComPtr<IGPParameter> held;
  ComPtr<IGPValue> value;
  VARIANT_BOOL altered = VARIANT_FALSE, validated = VARIANT_FALSE;
};

// The workspace that an output will lie in; null when there is none.
ComPtr<IWorkspace> workspaceAt(IGPUtilities& utilities, IDataElement* output) {
  ComPtr<IName> name;
  ComPtr<IWorkspace> workspace;
  const String path = told(output, &IDataElement::get_CatalogPath);
  if (!path.IsEmpty() && SUCCEEDED(utilities.MakeDatasetName(path, name.out())))
    openWorkspaceOf(query<IDatasetName>(name).get(), workspace);
  return workspace;
}

}  // namespace

// Names are compared in order and without regard to case; types and visibility play no part. Two
// empty lists are the same.
void CompareFieldInfo(IGPFieldInfo* first, IGPFieldInfo* second, VARIANT_BOOL* same) {
  // Nothing is written on this path, so callers set the answer beforehand.
  if (!second || !same) return;
  *same = VARIANT_FALSE;
  std::int32_t count = 0, other = 0;
  if (!first || FAILED(first->get_Count(&count)) || FAILED(second->get_Count(&other)) || count != other)
    return;
  for (std::int32_t i = 0; i < count; ++i) {
    BString a, b;
    if (FAILED(first->get_FieldName(i, a.out())) || FAILED(second->get_FieldName(i, b.out())) ||
        String(a.c_str()).CompareNoCase(b) != 0) {
      return;
    }
  }
  *same = VARIANT_TRUE;
}

HRESULT UpdateFieldInfo(IGPUtilities* utilities, IArray* parameters, std::int32_t infoIndex,
                        std::int32_t inputIndex, std::int32_t otherIndex) {
  if (!utilities || !parameters) return E_FAIL;
  const Parameter own(parameters, infoIndex), input(parameters, inputIndex);
  const auto info = query<IGPFieldInfo>(own.value);
  if (!info) return S_FALSE;
  VARIANT_BOOL empty = VARIANT_FALSE;
  own.value->IsEmpty(&empty);
  std::optional<Parameter> other;
  // An otherIndex of 0 or less means that there is no other parameter, so the first parameter can
  // never serve as one.
  if (otherIndex > 0) other.emplace(parameters, otherIndex);
  const auto previous = other ? query<IGPFieldInfo>(other->value) : nullptr;
  ComPtr<IDETable> table;
  if (input.value) utilities->DecodeDETable(input.value.get(), table.out());

  const auto isOutdated = [&] {
    if (empty || (other && other->altered && !own.altered)) return true;
    // An unchanged input that has been validated gives no reason to rebuild, even if the user has
    // edited the information.
    if (!input.altered && input.validated) return false;
    if (!own.altered) return true;
    // The user has shaped it: it stays as long as it is about the same fields.
    const auto fresh = create<IGPFieldInfo>(CLSID_GPFieldInfo);
    VARIANT_BOOL same = VARIANT_FALSE;
    // Built just as the real one would be, so that a difference in names can only come from
    // changed fields. If creation fails, the null makes CompareFieldInfo answer false and the
    // information counts as outdated.
    if (fresh) fresh->Initialize(table.get(), previous.get());
    CompareFieldInfo(fresh.get(), info.get(), &same);
    return !same;
  };
  // Without fields the input cannot be read now, and says nothing of what the user has shaped.
  if (countOf(told(table, &IDETable::get_Fields).get()) == 0 || !isOutdated()) return S_OK;
  // Scripts give both at once: what they say of some fields holds, and the others are shown as they are.
  const auto said = own.altered && !own.validated && !input.validated ? cloneOf(info) : nullptr;
  // The other parameter's information takes precedence over what a script said. The latter is a
  // clone because info is being overwritten here and cannot also be its own source.
  info->Initialize(table.get(), previous ? previous.get() : said.get());
  // With the flags cleared, the next call does not take this rebuild for an edit by the user, nor
  // the same input change for a new one.
  input.clearAltered();
  own.clearAltered();
  if (other) other->clearAltered();
  return S_OK;
}

HRESULT PopulateFieldMapping(IGPUtilities* utilities, IArray* inputs, IDataElement* output,
                             IGPFieldMapping* mapping) {
  const auto tables = create<IArray>(CLSID_Array);
  if (!utilities || !mapping || !tables) return E_POINTER;
  for (const auto& value : elementsOf<IGPValue>(inputs)) {
    ComPtr<IDETable> table;
    BString text;
    // An input that cannot be decoded is passed over, and the mapping is built from the rest.
    if (!value || FAILED(utilities->DecodeDETable(value.get(), table.out())) || !table) continue;
    value->GetAsText(text.out());
    const auto named = query<IDataElement>(cloneOf(table));  // a layer's own element keeps its path
    if (!named) continue;
    named->put_CatalogPath(text);
    RETURN_IF_FAILED(tables->Add(named.get()));
  }
  // The workspace may be null, when the output has no path or its name cannot be resolved.
  return mapping->Initialize(tables.get(), workspaceAt(*utilities, output).get());
}

void RemoveUnsupportedInputFields(IDataElement* output, IGPFieldMapping* mapping) {
  const String extension = GPCatalogPath(told(output, &IDataElement::get_CatalogPath)).GetExtension(false);
  ComPtr<IFields> fields;
  if (!output || !mapping || (extension.CompareNoCase(L"shp") != 0 && extension.CompareNoCase(L"dbf") != 0))
    return;
  mapping->get_Fields(fields.out());
  // The vector keeps the fields alive and the loop steady while entries are removed from the
  // mapping.
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    constexpr auto xml = static_cast<qiroFieldType>(12);
    const qiroFieldType type = typeOf(field);
    const String name = nameOf(field);
    std::int32_t index = -1;
    ComPtr<IGPFieldMap> map;
    // Looked up afresh for each field, because a removal shifts later entries: once entry 2 is
    // gone, the former 3 is found at 2.
    if (FAILED(mapping->FindFieldMap(name, &index)) || index < 0) continue;
    if (type == qiroFieldTypeGUID && SUCCEEDED(mapping->GetFieldMap(index, map.out())) && map) {
      // GUIDs are kept as text. The type is changed on a clone, and the mapping takes it over only
      // through ReplaceFieldMap.
      const auto text = cloneOf(field);
      query<IFieldEdit>(text)->put_Type(qiroFieldTypeString);
      map->putref_OutputField(text.get());
      mapping->ReplaceFieldMap(index, map.get());
    } else if (type == qiroFieldTypeBlob || type == qiroFieldTypeRaster || type == qiroFieldTypeGlobalID ||
               type == xml) {
      mapping->RemoveFieldMap(index);
      const auto errors = create<IGPErrorService>(CLSID_GPUtilities);
      // Global ids are dropped without a warning; the other removed types are reported.
      if (errors && type != qiroFieldTypeGlobalID)
        errors->AddWithInsert(qiroGPMessageTypeWarning, kFieldLeftOut, name, nullptr);
    }
  }
}

}  // namespace qiro
