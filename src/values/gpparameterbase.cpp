/*
 * Keeps a tool parameter's state in plain fields and offers it through get and put methods, with
 * the text and value getters going through the shared answer helpers. Clone, Assign and IsEqual
 * treat the other parameter as an IGPParameter3 and read it through its getters, so it may be of
 * another class. Many setters also raise modified_, which a load clears, as does a save that is
 * asked to. The small templates at the top let the comparison and the copying name one getter for
 * each property.
 */
#include "qiro/values/gpparameterbase.h"

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "qiro/support/enumbstr.h"
#include "qiro/values/clonecompare.h"

namespace qiro {
namespace {

// The getter comes in as a member pointer, so IsEqual can spend one line on each property. Case
// does not count: "Input" and "INPUT" match.
bool sameNoCase(const String& mine, HRESULT (IGPParameter3::*get)(BSTR*), IGPParameter3& other) {
  BString theirs;
  (other.*get)(theirs.out());
  return mine.CompareNoCase(theirs) == 0;
}

// The other value starts at zero. A getter that fails without writing is therefore compared as 0,
// because its result is not looked at.
template <class T, class Get>
bool sameNumber(T mine, Get get, IGPParameter3& other) {
  T theirs{};
  (other.*get)(&theirs);
  return mine == theirs;
}

// Leaves the decision to AreClonesDifferent instead of comparing addresses, so two separate copies
// can still count as equal.
template <class T, class Get>
bool sameObject(const ComPtr<T>& mine, Get get, IGPParameter3& other) {
  ComPtr<T> theirs;
  (other.*get)(theirs.out());
  return !AreClonesDifferent(theirs, mine);
}

// Gives the caller a clone of what the getter hands out, so that the parameter being filled does
// not share the object with its source.
template <class T, class Get>
ComPtr<T> copyOf(Get get, IGPParameter3& source) {
  ComPtr<T> object;
  (source.*get)(object.out());
  return cloneOf(object);
}

}  // namespace

HRESULT GPParameterBase::get_Name(BSTR* name) { return answerText(name_.view(), name); }
HRESULT GPParameterBase::get_DisplayName(BSTR* name) { return answerText(displayName_.view(), name); }
HRESULT GPParameterBase::get_Category(BSTR* category) { return answerText(category_.view(), category); }
HRESULT GPParameterBase::get_DefaultEnvironmentName(BSTR* name) {
  return answerText(environment_.view(), name);
}
HRESULT GPParameterBase::get_SymbologyLayer(BSTR* layer) { return answerText(symbologyLayer_.view(), layer); }
HRESULT GPParameterBase::get_Direction(qiroGPParameterDirection* direction) {
  return answerValue(direction_, direction);
}
HRESULT GPParameterBase::get_ParameterType(qiroGPParameterType* type) { return answerValue(type_, type); }
HRESULT GPParameterBase::get_Enabled(VARIANT_BOOL* enabled) { return answerValue(enabled_, enabled); }
HRESULT GPParameterBase::get_DisplayOrder(std::int32_t* order) { return answerValue(displayOrder_, order); }
HRESULT GPParameterBase::get_HasBeenValidated(VARIANT_BOOL* validated) {
  return answerValue(validated_, validated);
}
HRESULT GPParameterBase::get_Managed(VARIANT_BOOL* managed) { return answerValue(managed_, managed); }
HRESULT GPParameterBase::get_DataType(IGPDataType** type) { return dataType_.copyTo(type); }
HRESULT GPParameterBase::get_Domain(IGPDomain** domain) { return domain_.copyTo(domain); }
HRESULT GPParameterBase::get_Value(IGPValue** value) { return value_.copyTo(value); }
HRESULT GPParameterBase::get_ChoiceList(IGPChoiceList** choices) { return choices_.copyTo(choices); }
HRESULT GPParameterBase::get_Schema(IGPSchema** schema) { return schema_.copyTo(schema); }
// While managed_ is set the answer is false, whatever altered_ holds. The field itself is kept, so
// a true altered_ shows again once managed_ is cleared.
HRESULT GPParameterBase::get_Altered(VARIANT_BOOL* altered) {
  return answerValue(managed_ ? VARIANT_FALSE : altered_, altered);
}

// An empty list is a success with a null enumerator, so callers have to test the pointer as well
// as the result.
HRESULT GPParameterBase::get_ParameterDependencies(IEnumBSTR** names) {
  if (!names) return E_POINTER;
  *names = nullptr;
  if (dependencies_.empty()) return S_OK;
  BaseArray<BSTR> texts;
  // The array below holds bare BSTR pointers that belong to these strings, so this vector has to
  // live at least until the enumerator has been built.
  std::vector<BString> owned(dependencies_.begin(), dependencies_.end());
  for (const BString& text : owned) texts.Add(text.get());
  return ComPtr<IEnumBSTR>::attach(new EnumBSTR(texts)).copyTo(names);
}

HRESULT GPParameterBase::get_ControlCLSID(IUID** control) {
  if (!control) return E_POINTER;
  *control = nullptr;
  // Without a control class the answer is S_FALSE and a null pointer. SUCCEEDED lets that through,
  // so the pointer is what tells the two cases apart.
  return control_ == CLSID_NULL ? S_FALSE : makeUid(control_).copyTo(control);
}

// The comma expression stores the value, raises the flag and yields its last operand, S_OK. The
// one-line setters below are built the same way.
HRESULT GPParameterBase::put_Name(const wchar_t* name) { return name_ = name, modified_ = true, S_OK; }
HRESULT GPParameterBase::put_DisplayName(const wchar_t* name) {
  return displayName_ = name, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_Category(const wchar_t* category) {
  return category_ = category, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_DefaultEnvironmentName(const wchar_t* name) {
  return environment_ = name, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_Direction(qiroGPParameterDirection direction) {
  return direction_ = direction, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_ParameterType(qiroGPParameterType type) {
  return type_ = type, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_Enabled(VARIANT_BOOL enabled) {
  return enabled_ = enabled, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_DisplayOrder(std::int32_t order) {
  return displayOrder_ = order, modified_ = true, S_OK;
}
HRESULT GPParameterBase::put_Altered(VARIANT_BOOL altered) {
  return altered_ = altered, modified_ = true, S_OK;
}
HRESULT GPParameterBase::putref_DataType(IGPDataType* type) {
  return dataType_ = type, modified_ = true, S_OK;
}
HRESULT GPParameterBase::putref_Domain(IGPDomain* domain) { return domain_ = domain, modified_ = true, S_OK; }
HRESULT GPParameterBase::putref_ChoiceList(IGPChoiceList* choices) {
  return choices_ = choices, modified_ = true, S_OK;
}
// Keeps the caller's object and not a clone, so changes made to it later show up here without
// raising modified_.
HRESULT GPParameterBase::putref_Value(IGPValue* value) { return value_ = value, modified_ = true, S_OK; }
// Only the GUID is kept; get_ControlCLSID wraps it in a UID object again when asked.
HRESULT GPParameterBase::put_ControlCLSID(IUID* control) {
  return control_ = guidOf(control), modified_ = true, S_OK;
}
// State and appearance do not make a parameter worth saving again.
HRESULT GPParameterBase::put_HasBeenValidated(VARIANT_BOOL validated) { return validated_ = validated, S_OK; }
HRESULT GPParameterBase::put_Managed(VARIANT_BOOL managed) { return managed_ = managed, S_OK; }
HRESULT GPParameterBase::putref_Schema(IGPSchema* schema) { return schema_ = schema, S_OK; }
HRESULT GPParameterBase::put_SymbologyLayer(const wchar_t* layer) { return symbologyLayer_ = layer, S_OK; }

// Replaces the whole list. A null enumerator leaves it empty, and modified_ is raised even when no
// name follows. The loop ends at the first answer other than S_OK.
HRESULT GPParameterBase::put_ParameterDependencies(IEnumBSTR* names) {
  dependencies_.clear();
  modified_ = true;
  BString name;
  while (names && names->Next(name.out()) == S_OK) AddDependency(name);
  return S_OK;
}

// Null and empty names are dropped with S_OK, while duplicates stay: adding "a", "" and "a" gives
// two entries.
HRESULT GPParameterBase::AddDependency(const wchar_t* name) {
  if (!name || !*name) return S_OK;
  dependencies_.emplace_back(name);
  modified_ = true;
  return S_OK;
}

// Creates the copy from its class id and fills it through Assign. When Assign fails, its code is
// returned and the caller's pointer stays null.
HRESULT GPParameterBase::Clone(IClone** clone) {
  if (!clone) return E_POINTER;
  *clone = nullptr;
  const auto copy = create<IClone>(CLSID_GPParameter);
  if (!copy) return E_FAIL;
  RETURN_IF_FAILED(copy->Assign(this));
  return copy.copyTo(clone);
}

// Reads the source getter by getter without checking their results, and raises modified_ at the
// end. Ownership differs by property: domain, schema and choice list are cloned, the data type is
// shared, and the value depends on its kind.
HRESULT GPParameterBase::Assign(IClone* source) {
  if (!source) return E_POINTER;
  const auto from = query<IGPParameter3>(source);
  if (!from) return E_INVALIDARG;
  // With itself as the source, the steps below would read members while overwriting them.
  if (isSameObject<IClone, IClone>(source, this)) return S_OK;
  const auto text = [&](HRESULT (IGPParameter3::*get)(BSTR*)) {
    BString value;
    (from.get()->*get)(value.out());
    return String(value.c_str());
  };
  name_ = text(&IGPParameter3::get_Name);
  displayName_ = text(&IGPParameter3::get_DisplayName);
  category_ = text(&IGPParameter3::get_Category);
  from->get_Direction(&direction_);
  from->get_ParameterType(&type_);
  from->get_Enabled(&enabled_);
  from->get_DataType(dataType_.out());
  from->get_DisplayOrder(&displayOrder_);
  // This goes through the getter, so a managed source of this class hands over false even when its
  // own altered_ is true.
  from->get_Altered(&altered_);
  from->get_HasBeenValidated(&validated_);
  from->get_Managed(&managed_);
  domain_ = copyOf<IGPDomain>(&IGPParameter3::get_Domain, *from);
  ComPtr<IGPValue> value;
  from->get_Value(value.out());
  // A value that is a variable stays the same object, so both parameters go on referring to one
  // variable. Other values are cloned.
  value_ = query<IGPVariable>(value) ? value : cloneOf(value);
  schema_ = copyOf<IGPSchema>(&IGPParameter3::get_Schema, *from);
  symbologyLayer_ = text(&IGPParameter3::get_SymbologyLayer);
  ComPtr<IEnumBSTR> dependencies;
  from->get_ParameterDependencies(dependencies.out());
  // A source without dependencies hands out a null enumerator, which simply clears the list here.
  put_ParameterDependencies(dependencies.get());
  environment_ = text(&IGPParameter3::get_DefaultEnvironmentName);
  ComPtr<IUID> control;
  from->get_ControlCLSID(control.out());
  control_ = guidOf(control.get());
  choices_ = copyOf<IGPChoiceList>(&IGPParameter3::get_ChoiceList, *from);
  modified_ = true;
  return S_OK;
}

// An object that is not a parameter is unequal, not an error. The enabled and validated flags, the
// dependencies and the symbology layer take no part, so parameters that differ only in those are
// equal.
HRESULT GPParameterBase::IsEqual(IClone* other, VARIANT_BOOL* equal) {
  if (!other || !equal) return E_POINTER;
  *equal = VARIANT_FALSE;
  const auto that = query<IGPParameter3>(other);
  if (!that) return S_OK;
  ComPtr<IUID> control;
  that->get_ControlCLSID(control.out());
  VARIANT_BOOL altered = VARIANT_FALSE;
  // Our own flag is read through the getter too, so the rule for managed parameters applies to it:
  // with managed_ set, a true altered_ compares as false.
  get_Altered(&altered);
  const bool same = sameNoCase(name_, &IGPParameter3::get_Name, *that) &&
                    sameNumber(direction_, &IGPParameter3::get_Direction, *that) &&
                    sameNoCase(displayName_, &IGPParameter3::get_DisplayName, *that) &&
                    sameNoCase(category_, &IGPParameter3::get_Category, *that) &&
                    sameNumber(type_, &IGPParameter3::get_ParameterType, *that) &&
                    guidOf(control.get()) == control_ &&
                    sameNoCase(environment_, &IGPParameter3::get_DefaultEnvironmentName, *that) &&
                    sameNumber(displayOrder_, &IGPParameter3::get_DisplayOrder, *that) &&
                    sameNumber(altered, &IGPParameter3::get_Altered, *that) &&
                    sameObject(dataType_, &IGPParameter3::get_DataType, *that) &&
                    sameObject(domain_, &IGPParameter3::get_Domain, *that) &&
                    sameObject(schema_, &IGPParameter3::get_Schema, *that) &&
                    sameObject(value_, &IGPParameter3::get_Value, *that) &&
                    sameObject(choices_, &IGPParameter3::get_ChoiceList, *that) &&
                    sameNumber(managed_, &IGPParameter3::get_Managed, *that);
  if (same) *equal = VARIANT_TRUE;
  return S_OK;
}

}  // namespace qiro
