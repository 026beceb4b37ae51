/*
 * Holds a table view as a name, the table element that is shown and a TableSource with the
 * original element, field info, where clause and row ids. The shown element is derived: when the
 * original or the field info is set, ModifyFields fetches it again from the source. Text is first
 * looked up as a known view and kept as a bare name if none is found. Copying, comparing and
 * storing handle name, element and source here and leave the common part to GPValue. The type
 * class at the end makes such values and decides which others may stand in for them.
 */
#include "qiro/values/gptableviewbase.h"

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/selection.h"
#include "platform/gp/browsefilters.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/messages.h"
#include "platform/gp/servicevalues.h"
#include "qiro/values/clonecompare.h"
#include "src/values/expression.h"
#include "src/values/standsfor.h"
#include "src/values/tablesource.h"
#include "src/values/valuenamed.h"
#include "src/values/xmlelements.h"

namespace qiro {
namespace {
// Load refuses streams above this number and tells the source when it reads one below 2.
constexpr std::uint16_t kStreamVersion = 2;
}  // namespace

GPTableViewBase::GPTableViewBase(REFCLSID classId, const wchar_t* dataType)
    : GPValue(classId, dataType), source_(std::make_unique<TableSource>()) {}
// The copy owns a TableSource of its own, so setting a clause on one view leaves the other alone.
// element_ is copied as a pointer, so both views refer to the same element, whereas Assign clones
// it.
GPTableViewBase::GPTableViewBase(const GPTableViewBase& other)
    : GPValue(other),
      name_(other.name_),
      element_(other.element_),
      source_(std::make_unique<TableSource>(*other.source_)) {}
GPTableViewBase& GPTableViewBase::operator=(const GPTableViewBase& other) {
  GPValue::operator=(other);
  name_ = other.name_;
  element_ = other.element_;
  *source_ = *other.source_;
  return *this;
}
// Defined here because unique_ptr needs the complete TableSource to delete it.
GPTableViewBase::~GPTableViewBase() = default;

// The name alone decides, so a view with an element but no name counts as empty.
HRESULT GPTableViewBase::IsEmpty(VARIANT_BOOL* empty) {
  return empty ? (*empty = name_.IsEmpty() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
}
HRESULT GPTableViewBase::Empty() {
  GPValue::Empty();
  name_.Empty();
  element_.reset();
  source_->empty();
  return S_OK;
}
HRESULT GPTableViewBase::GetAsText(BSTR* text) { return answerText(name_.view(), text); }

// Takes over the known view of that name, or keeps the text as the name and answers S_FALSE. The
// message is handed out before the lookup, so the caller holds one even when the lookup fails.
HRESULT GPTableViewBase::SetAsText(const wchar_t* text, IGPMessage** message) {
  if (!message) return E_POINTER;
  *message = nullptr;
  // Copied before Empty() clears name_, in case the text points into this view's own name.
  const String wanted(text);
  const auto outcome = create<IGPMessage>(CLSID_GPMessage);
  if (!outcome) return E_FAIL;
  RETURN_IF_FAILED(outcome.copyTo(message));
  // The old content goes before the lookup, so a failed lookup leaves an empty view and not the
  // former one.
  Empty();
  ComPtr<IGPValue> known;
  if (const auto utilities = create<IGPUtilities>(CLSID_GPUtilities)) {
    RETURN_IF_FAILED(utilities->FindTableView(wanted, nullptr, known.out()));
  }
  SetXmlFlag(0);
  if (const auto source = query<IClone>(known)) return Assign(source.get());
  put_NameString(wanted);
  return S_FALSE;
}

// Asks in turn this view, its source, the base class and finally the element. S_FALSE means that a
// name is not known there and passes the question on; a success or an error ends the search.
HRESULT GPTableViewBase::Describe(const wchar_t* name, VARIANT* value) {
  if (!value) return E_POINTER;
  if (String(name).CompareNoCase(L"NameString") == 0) return DescribeString(name_, value);
  if (String(name).CompareNoCase(L"Table") == 0) return DescribeUnknown(element_.get(), value);
  const auto element = query<IDataElement>(element_);
  // The layer is passed as a function, so it is looked up only if the source calls for it.
  HRESULT hr = source_->describe(
      name, [this] { return layerMeantBy<IUnknown>(this); }, element.get(), value);
  if (hr == S_FALSE) hr = GPValue::Describe(name, value);
  const auto data = query<IGPDescribe>(element_);
  return hr == S_FALSE && data ? data->Describe(name, value) : hr;
}

HRESULT GPTableViewBase::get_NameString(BSTR* name) { return GetAsText(name); }
HRESULT GPTableViewBase::put_NameString(const wchar_t* name) {
  keepMeant({});  // a new name may be that of another one
  return name_ = name, SetModified(), S_OK;
}
HRESULT GPTableViewBase::get_DETable(IDETable** element) { return element_.copyTo(element); }
// Has to run after a change to the original or the field info, since element_ is what get_DETable
// hands out. It becomes null if the source shows nothing that is a table element.
void GPTableViewBase::ModifyFields() { element_ = query<IDETable>(source_->shown()); }
// The given element becomes the original, and the shown one is derived from it. get_DETable may
// therefore return another object than the one put in, while get_OriginalDE goes back to the
// original.
HRESULT GPTableViewBase::putref_DETable(IDETable* element) {
  source_->original = query<IDataElement>(element);
  ModifyFields();
  SetModified();
  return S_OK;
}
HRESULT GPTableViewBase::get_OriginalDE(IDETable** element) {
  return query<IDETable>(source_->original).copyTo(element);
}
HRESULT GPTableViewBase::get_FieldInfo(IGPFieldInfo** info) { return source_->fieldInfo.copyTo(info); }
HRESULT GPTableViewBase::putref_FieldInfo(IGPFieldInfo* info) {
  source_->fieldInfo = info;
  ModifyFields();
  SetModified();
  return S_OK;
}
HRESULT GPTableViewBase::get_WhereClause(BSTR* clause) {
  return answerText(source_->whereClause.view(), clause);
}
HRESULT GPTableViewBase::put_WhereClause(const wchar_t* clause) {
  return source_->whereClause = clause, SetOwnRows(), S_OK;
}
HRESULT GPTableViewBase::get_FIDSet(IFIDSet** ids) { return source_->ids.copyTo(ids); }
HRESULT GPTableViewBase::putref_FIDSet(IFIDSet* ids) { return source_->ids = ids, SetOwnRows(), S_OK; }
// SetOwnRows comes first here, so it takes effect even when adding the id fails; the result is
// that of addId.
HRESULT GPTableViewBase::AddToFIDSet(std::int32_t id) { return SetOwnRows(), source_->addId(id); }

HRESULT GPTableViewBase::get_Resolved(VARIANT_BOOL* resolved) {
  return resolved ? (*resolved = VARIANT_FALSE, S_OK) : E_POINTER;
}
// A null array with S_OK, so callers have to test the pointer. Variables in the value's text are
// handled by the functions below.
HRESULT GPTableViewBase::get_Variables(IArray** variables) {
  return variables ? (*variables = nullptr, S_OK) : E_POINTER;
}
HRESULT GPTableViewBase::ResolveValue(IGPVariableManager* variables, IGPValue** value) {
  return ResolveValueText(this, variables, value);
}
HRESULT GPTableViewBase::GetVariableNames(IStringArray** names) { return VariableNamesOfValue(this, names); }
HRESULT GPTableViewBase::GetAsText(IGPVariableManager* variables, BSTR* text) {
  return ExpandValueText(this, variables, text);
}

// Clones the element and copies the source's TableSource, so the views do not share an element.
// The base class comes last, and its result is the answer.
HRESULT GPTableViewBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = TableSource::of<IGPTableView>(source);
  if (!from) return E_INVALIDARG;
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  BString name;
  ComPtr<IDETable> element;
  query<IGPTableView>(source)->get_NameString(name.out());
  query<IGPTableView>(source)->get_DETable(element.out());
  // Set directly and not through put_NameString, which would also reset what the name was taken to
  // mean.
  name_ = name.c_str();
  element_ = cloneOf(element);
  *source_ = from->copy();
  return GPValue::Assign(source);
}

// The view's own parts come first, names without regard to case, and the base class is asked only
// when they match. Something that is not a table view is unequal with S_OK.
HRESULT GPTableViewBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = TableSource::of<IGPTableView>(other);
  BString name;
  ComPtr<IDETable> element;
  if (!that) return S_OK;
  query<IGPTableView>(other)->get_NameString(name.out());
  query<IGPTableView>(other)->get_DETable(element.out());
  const bool same =
      name_.CompareNoCase(name) == 0 && !AreClonesDifferent(element_, element) && source_->isLike(*that);
  return same ? GPValue::IsEqual(other, equal) : S_OK;
}

HRESULT GPTableViewBase::Save(IStream* stream, BOOL clearDirty) {
  if (!stream) return E_POINTER;
  // Each write runs only if the one before succeeded. The base gets false, so it is not told to
  // clear its modified state before the name, element and source are out; SetClean does that at
  // the end.
  const bool written = SUCCEEDED(KelStreamWrite(stream, kStreamVersion)) &&
                       SUCCEEDED(GPValue::Save(stream, false)) && SUCCEEDED(name_.Write(stream)) &&
                       SUCCEEDED(SaveObject(element_.get(), stream, clearDirty)) &&
                       SUCCEEDED(source_->save(stream, clearDirty));
  if (!written) return E_FAIL;
  if (clearDirty) SetClean();
  return S_OK;
}

HRESULT GPTableViewBase::Load(IStream* stream) {
  if (!stream) return E_POINTER;
  std::uint16_t version = 0;
  if (FAILED(KelStreamRead(stream, &version)) || version > kStreamVersion) return E_FAIL;
  // The order is that of Save. The element has to be read before the source, which receives it
  // together with a flag for streams older than version 2.
  const bool read = SUCCEEDED(GPValue::Load(stream)) && SUCCEEDED(name_.Read(stream)) &&
                    SUCCEEDED(LoadObject(element_, stream)) &&
                    SUCCEEDED(source_->load(stream, version < 2, element_.get()));
  if (!read) return E_FAIL;
  SetClean();
  return S_OK;
}

HRESULT GPTableViewBase::Serialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Serialize(data));
  // Asked after the base has run, as in Deserialize, so writing and reading agree on whether the
  // view's own elements follow.
  if (!WritesOwnXml()) return S_OK;
  RETURN_IF_FAILED(data->AddText(kXmlNameString, name_));
  RETURN_IF_FAILED(AddXmlObject(data, L"DETable", element_.get()));
  return source_->serialize(data);
}

HRESULT GPTableViewBase::Deserialize(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(GPValue::Deserialize(data));
  if (!WritesOwnXml()) return S_OK;
  RETURN_IF_FAILED(ReadXmlString(data, kXmlNameString, name_));
  if (FAILED(ReadXmlObject(data, L"DETable", L"DETable", element_))) return E_FAIL;
  // Set before the source reads its part, so that it does not work with the original from earlier
  // content.
  source_->original = query<IDataElement>(element_);
  return source_->deserialize(data);
}

// Looks for an existing view that the text names and that AcceptsValue admits. Without one, the
// base class makes a value from the text.
HRESULT GPTableViewTypeBase::CreateValue(const wchar_t* text, IGPValue** value) {
  if (!value) return E_POINTER;
  const auto find = [&](IGPUtilities& utilities) {
    ComPtr<IGPValue> known;
    // The result is not checked: a failed lookup leaves known null, which counts as not found.
    utilities.FindTableView(text, nullptr, known.out());
    return known;
  };
  const auto named = valueNamed(text, find, [&](IGPValue* data) { return AcceptsValue(data); });
  return named ? named.copyTo(value) : GPDataType::CreateValue(text, value);
}

HRESULT GPTableViewTypeBase::get_OpenGxObjectFilters(IArray** filters) {
  using namespace qiroForwardDeclare;
  return makeBrowseFilters({CLSID_GxFilterTables, CLSID_GxFilterFeatureClasses, CLSID_GxFilterLayers,
                            CLSID_GxFilterRelationshipClasses, CLSID_GxFilterRasterCatalogDatasets},
                           filters);
}

HRESULT GPTableViewTypeBase::ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) {
  return ValidateKindOfValue(value, domain, message);
}

// One matching interface is enough, so table and layer types pass besides table view types.
bool GPTableViewTypeBase::AcceptsDataType(IGPDataType* type) {
  return query<IGPTableViewType>(type) || query<IDETableType>(type) || query<IDELayerType>(type);
}

// Wider than the test for types: record sets pass as well, and so do values that stand for a table
// view. That last check runs only when the direct interfaces are missing.
bool GPTableViewTypeBase::AcceptsValue(IGPValue* value) {
  return query<IGPTableView>(value) || query<IDETable>(value) || query<IGPRecordSet>(value) ||
         standsFor<IGPTableView>(value);
}

}  // namespace qiro
