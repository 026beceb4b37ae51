/*
 * Lets scripts read any name as a property of some data and finds out only at the read whether the
 * data has it. GetIDsOfNames stores the name and hands out a number, Invoke turns the number back
 * into the name, and Describe asks a property set, the script's host or describeData. Answers that
 * are objects then pass through convert, which wraps them for scripts. The names are kept in the
 * object, so a number is good only for the instance that gave it out.
 */
#include "src/scripting/describe/gpdescribedata.h"

#include <algorithm>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/tables.h"
#include "platform/objects/typelibrary.h"
#include "qiro/scripting/describedata.h"
#include "src/scripting/describe/documentation.h"
#include "src/scripting/describe/numbertexts.h"
#include "src/scripting/lists/gpenumlist.h"
#include "src/scripting/rows/gpenumobject.h"

namespace qiro {
namespace {

constexpr TypeMember kMembers[] = {methodOf<&IGpDescribeData::Describe>(L"Describe", 1)};
const TypeRegistration registration = describeInterface<IGpDescribeData>(scriptingLibrary, kMembers);

// Numbers below this go to the base class, where Describe has 1. The first new name gets 1001, the
// second 1002.
constexpr DISPID kFirstName = 1001;

// Arrays that scripts get as they are.
constexpr const wchar_t* kPlainArrays[] = {L"rules", L"originClassKeys", L"destinationClassKeys",
                                           L"relationshipRules"};

// Indexed by the value of qiroGeometryStorage, so the order here has to follow that enumeration.
constexpr const wchar_t* kStorageKinds[] = {L"Binary", L"LOB",     L"WKB",           L"ST",
                                            L"SDO",    L"PostGIS", L"MSSQLGeometry", L"MSSQLGeography"};

bool is(const wchar_t* property, const wchar_t* name) { return String(property).CompareNoCase(name) == 0; }

// Opens the data behind a value and asks it for T. An object that is no value, data that does not
// open and a missing interface all end in null, so callers need one test only.
template <class T>
ComPtr<T> datasetOf(IUnknown* described) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto value = query<IGPValue>(described);
  ComPtr<IUnknown> dataset;
  if (utilities && value) utilities->OpenDataset(value.get(), dataset.out());
  return query<T>(dataset);
}

BString textOf(IUnknown* value) {
  BString text;
  if (const auto content = query<IGPValue>(value)) content->GetAsText(text.out());
  return text;
}

// Null for all that is no layer file.
ComPtr<IGPDescribe> layerInFile(IUnknown* described) {
  const String path(textOf(described).c_str());
  // The ending is tested first, so other data costs neither a utilities object nor an attempt to
  // open a file.
  const auto utilities = path.EndsWithNoCase(L".lyr") ? create<IGPUtilities2>(CLSID_GPUtilities) : nullptr;
  ComPtr<ILayer> layer;
  ComPtr<IGPValue> value;
  const KeptError quiet;
  if (utilities && SUCCEEDED(utilities->OpenLayerFile(path, layer.out())))
    create<IGPLayerObjects>(CLSID_GPUtilities)->MakeValueOfLayer(query<IUnknown>(layer).get(), value.out());
  return query<IGPDescribe>(value);
}

HRESULT describeStorage(IUnknown* described, VARIANT* value) {
  const auto storage = datasetOf<IGeometryStorage>(described);
  qiroGeometryStorage kind = qiroStorageBinary;
  if (!storage || FAILED(storage->get_StorageKind(&kind))) return Variant(L"").copyTo(value);
  // The table covers 0 to 7: 7 answers MSSQLGeography, 8 would answer Unknown. Data without a
  // storage kind has already answered with an empty text.
  const bool known = kind >= 0 && static_cast<std::size_t>(kind) < std::size(kStorageKinds);
  return Variant(known ? kStorageKinds[kind] : L"Unknown").copyTo(value);
}

void expandChildren(IDataElement* element) {
  VARIANT_BOOL expanded = VARIANT_FALSE;
  if (FAILED(element->get_ChildrenExpanded(&expanded)) || expanded) return;
  const auto utilities = create<IGPUtilitiesData>(CLSID_GPUtilities);
  // The flag is set only after a successful expansion, so one that failed is tried again at the
  // next request.
  if (utilities && SUCCEEDED(utilities->ExpandChildren(element, nullptr)))
    element->put_ChildrenExpanded(VARIANT_TRUE);
}

// Script objects for what scripts hand back to tools; null for other objects. They come before descriptions:
// values say little of themselves.
ComPtr<IUnknown> scriptValueOf(IUnknown* object) {
  // Only the column count and the text are carried over. The script gets a table of its own, and
  // changing it does not reach the original.
  if (const auto table = query<IGPValueTable>(object)) {
    const auto made = create<IScriptValueTable>(CLSID_ScriptValueTable);
    std::int32_t columns = 0;
    if (!made) return nullptr;
    table->get_DataTypeCount(&columns);
    made->put_ColumnCount(columns), made->SetAsText(textOf(object));
    return made;
  }
  if (const auto texts = query<IStringArray>(object)) {
    return query<IUnknown>(make<GpEnumList>(StringArray(texts.get())));
  }
  if (const auto reference = query<ISpatialReference>(object)) {
    const auto made = create<IScriptSpatialReference>(CLSID_ScriptSpatialReference);
    if (made) made->putref_SpatialReference(reference.get());
    return made;
  }
  if (query<IGPFieldInfo>(object)) {
    const auto made = create<IScriptFieldInfo>(CLSID_ScriptFieldInfo);
    if (made) made->SetAsText(textOf(object));
    return made;
  }
  return nullptr;
}

}  // namespace

DispatchClass GpDescribeData::s_class{L"GpDescribeData", scriptingLibrary.id, IGpDescribeData::iid};

ComPtr<IUnknown> scriptObjectOf(IUnknown* element) {
  // What scripts can already call is handed over as it is; the wrappers below are for objects
  // without IDispatch.
  if (query<IDispatch>(element)) return ComPtr<IUnknown>(element);
  if (const auto field = query<IField>(element)) {
    const auto object = create<IScriptFieldObject>(CLSID_ScriptFieldObject);
    return object && SUCCEEDED(object->Initialise(field.get())) ? ComPtr<IUnknown>(object.get()) : nullptr;
  }
  if (const auto index = query<IIndex>(element)) return query<IUnknown>(make<GpDescribeIndex>(index.get()));
  if (query<IGPDescribe>(element) || query<IPropertySet>(element))
    return query<IUnknown>(make<GpDescribeData>(element));
  return nullptr;
}

// Every name gets a number, whatever it is.
HRESULT GpDescribeData::GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) {
  // The base class is asked first, so Describe keeps its fixed number and only names unknown there
  // are stored.
  const HRESULT own = DispatchObject::GetIDsOfNames(id, names, count, locale, ids);
  if (SUCCEEDED(own) || !names || !ids || count == 0) return own;
  // A name's number is its place in the list, so names may be added but not removed or reordered.
  // Case is ignored: Name and name share one number.
  int index = names_.FindNoCase(names[0]);
  if (index < 0) {
    index = names_.GetCount();
    names_.Add(names[0]);
  }
  // Only the first name is a member; by the rules of IDispatch the others name its arguments.
  return ids[0] = kFirstName + index, S_OK;
}

HRESULT GpDescribeData::Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params,
                               VARIANT* result, EXCEPINFO* exception, UINT* argumentError) {
  if (id < kFirstName)
    return DispatchObject::Invoke(id, riid, locale, flags, params, result, exception, argumentError);
  // A number that was not handed out, a call without room for a result and anything but a property
  // read end in DISP_E_MEMBERNOTFOUND. Only the get bit is tested, so a call flagged as both
  // method and get passes.
  const bool known = id - kFirstName < names_.GetCount();
  return known && result && (flags & DISPATCH_PROPERTYGET) ? Describe(names_[id - kFirstName], result)
                                                           : DISP_E_MEMBERNOTFOUND;
}

// S_FALSE is a success code: a script that reads a property the data lacks sees an empty value and
// no error.
HRESULT GpDescribeData::Describe(const wchar_t* property, VARIANT* value) {
  if (!value) return E_POINTER;
  // Clearing releases what the variant holds, so callers must pass an initialised one.
  VariantClear(value);
  if (!described_) return S_FALSE;
  if (is(property, L"IsArchived")) {
    VARIANT_BOOL archiving = VARIANT_FALSE;
    // The opened dataset knows this, not its description. If it does not open or cannot tell, the
    // name goes on like any other.
    const auto archive = datasetOf<IArchivableDataset>(described_.get());
    if (archive && SUCCEEDED(archive->get_IsArchiving(&archiving)))
      return Variant(archiving != VARIANT_FALSE).copyTo(value);
  }
  const bool describes = query<IGPDescribe>(described_) != nullptr;
  // An object can be both a property set and a describer; the describer then answers, and the set
  // is not read.
  if (const auto properties = query<IPropertySet>(described_); properties && !describes) {
    if (FAILED(properties->GetProperty(property, value))) return VariantClear(value), S_FALSE;
  } else if (!describes) {
    return S_FALSE;
  } else {
    PipeChannel* const host = script_ ? script_->GetOperationsChannel() : nullptr;
    const HRESULT hr = host ? host->describe(described_.get(), property, value)
                            : describeData(described_.get(), property, value);
    // Whatever a failed or empty answer left behind is dropped, so convert sees only values that
    // came with S_OK.
    if (hr != S_OK) return VariantClear(value), hr;
  }
  return convert(property, value);
}

ComPtr<IDispatch> descriptionOf(IUnknown* described) {
  return described ? query<IDispatch>(make<GpDescribeData>(described)) : nullptr;
}

// Scripts ask all data alike, and look whether there is an answer: a property of other data is none of theirs.
bool isMisspelled(IUnknown* description, const wchar_t* property) {
  constexpr CLSID kKinds[] = {CLSID_DEFeatureClass, CLSID_DETable,      CLSID_DERasterDataset,
                              CLSID_DERasterBand,   CLSID_DEWorkspace,  CLSID_GPFeatureLayer,
                              CLSID_GPTableView,    CLSID_GPRasterLayer};
  const auto held = query<IGpDescribeData>(description);
  const auto* const own = dynamic_cast<GpDescribeData*>(held.get());
  // Plain property sets have no kinds to compare with. The two exceptions hang on the dataset
  // itself, its metadata or its archive, so the blank samples below could not vouch for them.
  if (!own || !query<IGPDescribe>(own->described()) || isDocumentation(property) ||
      is(property, L"IsArchived"))
    return false;
  // A name counts as misspelled when none of the eight kinds, each created blank, answers it with
  // S_OK. One that does shows that the name exists, even if not for this data.
  return std::ranges::none_of(kKinds, [&](const CLSID& kind) {
    Variant value;
    return describeData(create<IUnknown>(kind).get(), property, value.out()) == S_OK;
  });
}

HRESULT describeData(IUnknown* described, const wchar_t* property, VARIANT* value) {
  const auto description = query<IGPDescribe>(described);
  if (!description) return S_FALSE;
  if (const auto element = query<IDataElement>(described)) {
    // Has to come before the call of Describe below, which then finds the children filled in.
    if (is(property, L"Children")) expandChildren(element.get());
    if (is(property, L"GeometryStorage") && query<IDEFeatureClass>(element))
      return describeStorage(described, value);
    // Without S_OK the value is still untouched, and the element itself is asked next.
    if (isDocumentation(property) &&
        describeDocumentation(datasetOf<IUnknown>(described).get(), property, value) == S_OK)
      return S_OK;
  }
  const HRESULT hr = description->Describe(property, value);
  // What a layer file does not say of itself its layer does.
  const auto layer = hr == S_FALSE ? layerInFile(described) : nullptr;
  return layer ? layer->Describe(property, value) : hr;
}

HRESULT GpDescribeData::convert(const wchar_t* property, VARIANT* value) const {
  // Texts, numbers and null objects need no wrapping and stay as they are.
  if (value->vt != VT_UNKNOWN || !value->punkVal) return S_OK;
  // Holds the object on its own, because value, through which it came, is overwritten below.
  const ComPtr<IUnknown> object(value->punkVal);
  if (const auto made = scriptValueOf(object.get())) return answerDispatch(made.get(), value);
  if (query<IGPDescribe>(object) || query<IPropertySet>(object))
    return answerDispatch(query<IUnknown>(make<GpDescribeData>(object.get())).get(), value);
  if (const auto array = query<IArray>(object)) {
    for (const wchar_t* const plain : kPlainArrays)
      if (is(property, plain)) return S_OK;
    const auto list = make<GpEnumObject>();
    RETURN_IF_FAILED(list->SetArray(array.get()));
    return answerDispatch(query<IUnknown>(list).get(), value);
  }
  // The default version 9.2 takes this branch and gets a text such as "0 0 10 5"; from 9.25 on the
  // envelope stays an object.
  if (const auto envelope = query<IEnvelope>(object); envelope && scriptVersion_ < 9.25) {
    BString text;
    RETURN_IF_FAILED(describeEnvelope(envelope.get(), text.out()));
    return Variant(text).copyTo(value);
  }
  return S_OK;
}

}  // namespace qiro
