// What a script hands over, as values of the framework: texts, numbers, objects, and the script's own objects
// for tables, field information and coordinate systems.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/ownwords.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tables.h"
#include "platform/gp/typetexts.h"
#include "platform/text/told.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/objectvalues.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/pipe/work.h"
#include "src/scripting/values/parametervalues.h"
#include "src/utilities/variabletexts.h"

namespace qiro {
namespace {

using scripting::takeText;

// Opens a report and goes with the tool's label; one of the messages below follows it with the
// parameter's name.
constexpr std::int32_t kInvalidParameters = 622;
enum Message : std::int32_t {
  kNoReference = 614,
  kNoText = 620,
  kNoCode = 621,
  kWrongObject = 623,
  kNotMade = 628
};

// Call it only after isObject() said yes, since it reads the union without a check. An IDispatch
// pointer may be read as punkVal because IDispatch derives from IUnknown and both lie in the same
// place of the union.
ComPtr<IUnknown> objectIn(const VARIANT& argument) {
  const bool byReference = (argument.vt & VT_BYREF) != 0;
  return ComPtr<IUnknown>(byReference ? *argument.ppunkVal : argument.punkVal);
}
// Compares the whole type and not single bits, so an array of objects does not pass as an object.
bool isObject(const VARIANT& argument, VARTYPE kind) {
  return argument.vt == kind || argument.vt == (kind | VT_BYREF);
}

// A reference that was not built yet is built now.
HRESULT referenceOf(IScriptSpatialReference* object, ComPtr<ISpatialReference>& reference) {
  // The pointer decides, not the returned code: an empty one means that the reference still has to
  // be built.
  object->get_SpatialReference(reference.out());
  if (reference) return S_OK;
  RETURN_IF_FAILED(object->Build());
  // Success does not promise a reference, so callers test the pointer as well.
  return object->get_SpatialReference(reference.out());
}

// As the settings take it, by its name, its number or a well-known text. Null for no text.
ComPtr<ISpatialReference> referenceNamed(const String& text) {
  ComPtr<IGPValue> value;
  ComPtr<ISpatialReference> reference;
  if (text.IsEmpty() || text == L"#") return nullptr;
  // Neither call is checked, because each failure ends the same way: no reference, and the throw
  // below. Callers therefore run this inside answer(), as GetSpRef does.
  if (const auto type = dataTypeByName(L"GPCoordinateSystem")) type->CreateValue(text, value.out());
  if (const auto system = query<IGPCoordinateSystem>(value)) system->get_CoordinateSystem(reference.out());
  if (reference) return reference;
  throw Failure{DISP_E_TYPEMISMATCH, L"'" + text.str() +
                                         L"' is no coordinate system. Use a name or number of the EPSG "
                                         L"register, or a well-known text."};
}

// Gives the data type. The function of the same name in qiro::scripting gives the parameter type
// instead and is not brought in by the using declaration above.
ComPtr<IGPDataType> typeOf(IGPParameter* parameter) { return told(parameter, &IGPParameter::get_DataType); }

}  // namespace

// Sorts the argument by its variant type: script objects go to valueFromScriptObject, plain COM
// objects to valueFromObject, and the rest is read as text. S_FALSE means that the script gave no
// value; *newValue is then not written, nor is it after a failure.
HRESULT GpScriptBase::ScriptVariant2GPValue(const VARIANT* argument, IGPParameter* parameter,
                                            IArray* parameters, bool reportErrors, bool checkCodedDomain,
                                            const wchar_t* toolLabel, IGPValue* currentValue,
                                            IGPValue** newValue) {
  if (!argument || !parameter || !newValue) return E_POINTER;
  // Automation passes an optional argument that was left out as VT_ERROR, so this is no failure.
  const bool isLeftOut = argument->vt == VT_ERROR;
  if (argument->vt == VT_EMPTY || argument->vt == VT_NULL || isLeftOut) return S_FALSE;
  const String name = nameOf(parameter);
  ComPtr<IGPValue> value;

  if (isObject(*argument, VT_DISPATCH)) {
    // Stands unless valueFromScriptObject replaces it, which it does when a spatial reference
    // cannot be built.
    std::int32_t message = kWrongObject;
    // What a parameter without a value holds is said by its type.
    ComPtr<IGPValue> held(currentValue);
    const auto type = typeOf(parameter);
    // valueFromScriptObject chooses its branch by the kind of this value, so an empty one is made
    // when the parameter holds none yet.
    if (!held && type) type->CreateValue(nullptr, held.out());
    const HRESULT hr =
        valueFromScriptObject(objectIn(*argument).get(), parameter, held.get(), value, message);
    if (FAILED(hr))
      return reportErrors ? failWithMessages(hr, {{kInvalidParameters, toolLabel}, {message, name}}) : hr;
  } else if (isObject(*argument, VT_UNKNOWN)) {
    value = valueFromObject(objectIn(*argument).get(), parameter);
    if (!value)
      return reportErrors ? failWithMessages(E_FAIL, {{kInvalidParameters, toolLabel}, {kWrongObject, name}})
                          : E_FAIL;
  } else {
    const HRESULT hr = valueFromText(*argument, parameter, parameters, reportErrors, checkCodedDomain,
                                     toolLabel, currentValue, value);
    // Also passes on S_FALSE, which valueFromText gives for an empty text or "#".
    if (hr != S_OK) return hr;
  }
  return value ? value.copyTo(newValue) : E_FAIL;
}

namespace {

// What the choices of a yes or no say to a text that is neither, and what a type of somebody's own says; null for
// other parameters.
ComPtr<IGPMessage> refusalOfText(IGPParameter* parameter, const String& text) {
  ComPtr<IGPDomain> domain;
  ComPtr<IGPDataType> type;
  ComPtr<IGPMessage> message;
  // The domain tests values and not texts, so the text is wrapped in a string value first.
  const auto value = create<IGPString>(CLSID_GPString);
  parameter->get_Domain(domain.out());
  parameter->get_DataType(type.out());
  if (!query<IGPBooleanType>(type) || !query<IGPCodedValueDomain>(domain) || !value ||
      FAILED(value->put_Value(text)))
    return ownWordsAgainst(type.get(), text);
  // The message stays null when the domain has nothing to say; valueFromText then falls back to
  // its general report.
  domain->MemberOf(query<IGPValue>(value).get(), message.out());
  return message;
}

}  // namespace

// Makes the value in steps: read the text, create the value, let the geoprocessor substitute
// another, then decide on a value that was made without a plain S_OK. Such a value passes unless
// the parameter has a coded domain and the caller wants that checked.
HRESULT GpScriptBase::valueFromText(const VARIANT& argument, IGPParameter* parameter, IArray* parameters,
                                    bool reportErrors, bool checkCodedDomain, const wchar_t* toolLabel,
                                    IGPValue* currentValue, ComPtr<IGPValue>& value) {
  const String name = nameOf(parameter);
  // Ends a failed conversion: it hands back the code it was given and, if errors are wanted,
  // reports the tool and the parameter. For kNotMade it adds what the type takes, if the type has
  // a text for that.
  const auto fail = [&](HRESULT hr, std::int32_t message) {
    if (!reportErrors) return hr;
    failWithMessages(hr, {{kInvalidParameters, toolLabel}, {message, name}});
    ComPtr<IGPDataType> type;
    parameter->get_DataType(type.out());
    if (const String takes = textsOf(type.get()); message == kNotMade && !takes.IsEmpty())
      m_returnMessages->AddError(hr, L"It takes " + takes + L".");
    return hr;
  };
  // takeText converts in place, so it works on a copy: a number 5 becomes "5" here, while the
  // script's own argument stays a number.
  Variant copy(argument);
  String text;
  if (!takeText(&copy, text)) return fail(E_FAIL, kNoText);
  // An empty text and "#" both mean that the parameter is left at its default; S_FALSE tells this
  // apart from a failure.
  if (text.IsEmpty() || text == L"#") return S_FALSE;

  HRESULT hr = work<PipeOperation::createValue>(currentValue, text.c_str(), parameter, value.out());
  if (FAILED(hr)) {
    const auto refusal = refusalOfText(parameter, text);
    // Without a special refusal, or when nothing is to be reported, the general way out is enough;
    // it stays silent by itself if reportErrors is false.
    if (!refusal || !reportErrors) return fail(hr, kNotMade);
    failWithMessages(hr, {{kInvalidParameters, toolLabel}});
    m_returnMessages->Add(refusal.get());
    return hr;
  }
  ComPtr<IGPValue> substitute;
  // A substitute counts as fully valid: hr becomes S_OK, so the domain check below is skipped for
  // it. Without the parameter list there is nothing to derive one from, and the step is left out.
  if (value && parameters &&
      m_geoProcessor->SubstituteValue(value.get(), parameters, parameter, substitute.out()) == S_OK &&
      substitute)
    value = substitute, hr = S_OK;
  if (hr == S_OK && value) return S_OK;

  ComPtr<IGPDomain> domain;
  parameter->get_Domain(domain.out());
  // Reached when creation succeeded with a code other than S_OK, or gave no value. With a coded
  // domain this is refused as an unknown code if the caller asked for the check.
  if (checkCodedDomain && query<IGPCodedValueDomain>(domain)) return fail(E_FAIL, kNoCode);
  return value ? S_OK : fail(E_FAIL, kNotMade);
}

// What an object must be depends on what the parameter holds.
HRESULT GpScriptBase::valueFromScriptObject(IUnknown* object, IGPParameter* parameter, IGPValue* currentValue,
                                            ComPtr<IGPValue>& value, std::int32_t& message) {
  // The current value serves here as a sample of what the parameter holds; its contents do not
  // matter in this branch.
  if (query<IGPSpatialReference>(currentValue) || query<IGPCoordinateSystem>(currentValue)) {
    const auto system = query<IScriptSpatialReference>(object);
    ComPtr<ISpatialReference> reference;
    if (!system) return E_FAIL;
    if (const HRESULT hr = referenceOf(system.get(), reference); FAILED(hr))
      return message = kNoReference, hr;
    // Building may succeed and still leave no reference; the message then stays the one for a
    // wrong object.
    if (!reference) return E_FAIL;
    value = valueOfObject(reference.get(), typeOf(parameter).get());
  } else if (const auto table = query<IGPValueTable>(currentValue)) {
    const auto rows = query<IScriptValueTable>(object);
    if (!rows) return E_FAIL;
    // The rows go straight into the current value, which is also the result, so the caller's
    // object changes here instead of a new one being made.
    RETURN_IF_FAILED(rows->FillValueTable(table.get()));
    value = currentValue;
  } else if (query<IGPFieldMapping>(currentValue)) {
    const auto mappings = query<IScriptFieldMappings>(object);
    if (!mappings) return DISP_E_TYPEMISMATCH;
    RETURN_IF_FAILED(mappings->get_Value(value.out()));
  } else if (query<IGPFieldInfo>(currentValue)) {
    const auto info = query<IScriptFieldInfo>(object);
    BString text;
    ComPtr<IGPMessage> ignored;
    if (!info) return E_FAIL;
    // Field information crosses over as text and is read back into the current value, which is
    // changed in place like the value table above.
    RETURN_IF_FAILED(info->GetAsText(text.out()));
    RETURN_IF_FAILED(currentValue->SetAsText(text, ignored.out()));
    value = currentValue;
  } else {
    value = valueFromObject(object, parameter);
  }
  return value ? S_OK : E_FAIL;
}

// The host knows best what lies behind a name.
ComPtr<IGPValue> GpScriptBase::valueFromObject(IUnknown* object, IGPParameter* parameter) {
  const auto plain = travellingForm(object);
  ComPtr<IGPValue> value;
  // Objects without a name are converted right here, guided by the parameter's type. Names go
  // through work(), whose code is dropped: a failure shows as a null value, which the callers have
  // to test.
  if (!query<IName>(plain)) return valueOfObject(plain.get(), typeOf(parameter).get());
  work<PipeOperation::valueOfObject>(plain.get(), value.out());
  return value;
}

// Gives no code, so a null *value is the sign that nothing could be made. A parameter is unpacked
// to its value, other objects are converted without a parameter to guide them, and the rest is
// read as text.
void GpScriptBase::Variant2GPValue(VARIANT* argument, IGPDataType* dataType, IGPValue** value) {
  if (!argument || !value) return;
  *value = nullptr;
  if (argument->vt == VT_UNKNOWN && query<IGPParameter>(argument->punkVal)) {
    GPFunctionBase::UnpackGPValue(argument->punkVal, value);
  } else if (argument->vt == VT_UNKNOWN || argument->vt == VT_DISPATCH) {
    valueFromObject(argument->punkVal, nullptr).copyTo(value);
  } else if (String text; m_utilities && takeText(argument, text)) {
    // Variables in the text are replaced before the value is made. After takeText the caller's
    // argument holds a string, whatever it held before.
    CreateParameterValue(withVariables(text, m_environmentManager.get()), dataType,
                         qiroGPParameterDirectionInput, value);
  }
}

// S_OK does not promise an element: a missing argument, an unreadable text and a text that yields
// no element all leave *element null, so callers test the pointer.
HRESULT GpScriptBase::Variant2DataElement(VARIANT* argument, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  if (!argument) return S_OK;
  if (argument->vt == VT_UNKNOWN || argument->vt == VT_DISPATCH)
    return query<IDataElement>(argument->punkVal).copyTo(element);
  String text;
  if (!m_utilities || !takeText(argument, text)) return S_OK;
  text = withVariables(text, m_environmentManager.get());
  work<PipeOperation::makeDataElement>(text.c_str(), element);
  return S_OK;
}

// The direction has no influence on the result. Just the type's name travels with the text, and a
// null type travels as an empty name.
HRESULT GpScriptBase::CreateParameterValue(const wchar_t* text, IGPDataType* type, qiroGPParameterDirection,
                                           IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  const String name = type ? dataTypeName(type) : String();
  return work<PipeOperation::createParameterValue>(text, name.c_str(), value);
}

HRESULT GpScriptBase::DecodeDETable(IGPValue* value, IDETable** table) {
  if (!table) return E_POINTER;
  *table = nullptr;
  return value ? work<PipeOperation::decodeTable>(value, table) : E_FAIL;
}

HRESULT GpScriptBase::GetNameObjectFromLocation(const wchar_t* path, IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  return work<PipeOperation::nameOfLocation>(path, name);
}

HRESULT GpScriptBase::FindEnvironment(const wchar_t* name, IGPEnvironment** environment) {
  return m_environmentManager ? m_environmentManager->FindEnvironment(name, environment) : E_FAIL;
}

// Returns S_OK without writing *reference when the argument is null or its text is empty or "#",
// so the caller sets the pointer to null beforehand.
HRESULT GpScriptBase::GetSpRef(const VARIANT* argument, ISpatialReference** reference) {
  if (!argument) return S_OK;
  if (!reference) return E_POINTER;
  ComPtr<ISpatialReference> found;
  if (argument->vt != VT_DISPATCH) {
    // Works on a copy, so the argument keeps its type; answer() takes up the Failure that an
    // unknown name throws.
    RETURN_IF_FAILED(answer([&] { found = referenceNamed(Variant(*argument).text()); }));
  } else {
    const auto object = query<IScriptSpatialReference>(argument->punkVal);
    if (!object || FAILED(referenceOf(object.get(), found))) return DISP_E_TYPEMISMATCH;
  }
  if (!found) return S_OK;
  // The range that references had before coordinates were stored with high precision.
  constexpr double kOldOrigin = -10000, kOldUnits = 100000;
  VARIANT_BOOL precise = VARIANT_FALSE;
  double x = 0, y = 0, units = 0;
  found->HasXYPrecision(&precise);
  found->GetFalseOriginAndUnits(&x, &y, &units);
  // Modernizes a reference that has no XY precision or exactly the old default range. One with
  // origin -10000, -10000 and units 50000 was set on purpose as far as this test goes, and keeps
  // its values.
  if (!precise || (x == kOldOrigin && y == kOldOrigin && units == kOldUnits)) {
    const auto precision = query<ISpatialReferencePrecision>(found);
    const auto resolution = query<ISpatialReferenceResolution>(found);
    const auto tolerance = query<ISpatialReferenceTolerance>(found);
    // The order matters: high precision is switched on first, then the domain is built from the
    // horizon, and resolution and tolerance take their defaults on top of that.
    if (precision) precision->put_IsHighPrecision(VARIANT_TRUE);
    if (resolution) resolution->ConstructFromHorizon(), resolution->SetDefaultXYResolution();
    if (tolerance) tolerance->SetDefaultXYTolerance();
  }
  return found.copyTo(reference);
}

HRESULT GpScriptBase::GetValueTable(VARIANT* argument, String& text) {
  text = L"";
  if (!argument) return S_OK;
  // An argument that cannot be read as text still gives S_OK, with the text left empty. Reading it
  // turns the argument itself into a string.
  if (argument->vt != VT_DISPATCH) return takeText(argument, text), S_OK;
  const auto table = query<IScriptValueTable>(argument->punkVal);
  BString content;
  if (!table) return DISP_E_TYPEMISMATCH;
  RETURN_IF_FAILED(table->GetAsText(content.out()));
  return text = content.c_str(), S_OK;
}

void GpScriptBase::GetWorkspace(VARIANT* argument, IWorkspace** workspace) {
  // The current workspace is the default; a text from the script replaces it. If no workspace is
  // found at the path, *workspace is not written.
  String path = GPFunctionBase::GetCurrentWorkspace(m_environmentManager.get()), given;
  if (takeText(argument, given) && !given.IsEmpty()) path = withVariables(given, m_environmentManager.get());
  if (const auto found = workspaceAt(path, m_utilities.get())) found.copyTo(workspace);
}

HRESULT GpScriptBase::GetDataType(const wchar_t* name, IGPDataType** type) {
  if (!type) return E_POINTER;
  // Takes the name without its prefix: "FeatureClass" is looked up as "DEFeatureClass".
  return dataTypeByName(String(L"DE") + name).copyTo(type);
}

// Matches by the beginning of a name, without regard to case, and the first hit in domain order
// wins: "me" finds "Mean" before "Median" if it is listed first. S_FALSE means no match or an
// unreadable count. A hit whose value cannot be read is passed over.
HRESULT GpScriptBase::MatchCodedValue(IGPCodedValueDomain* domain, const wchar_t* text, IGPValue** value) {
  if (!domain || !value) return E_FAIL;
  std::int32_t count = 0;
  if (FAILED(domain->get_CodeCount(&count))) return S_FALSE;
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    if (SUCCEEDED(domain->get_Name(i, name.out())) && String(name.c_str()).StartsWithNoCase(text) &&
        SUCCEEDED(domain->get_Value(i, value)))
      return S_OK;
  }
  return S_FALSE;
}

}  // namespace qiro
