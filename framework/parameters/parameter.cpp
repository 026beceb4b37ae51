// The framework's parameter, model variable and schema, from the library's bases.
#include "framework/parameters/givenoutputs.h"
#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/toolbox.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/values/gpparameterbase.h"
#include "qiro/values/gpschemabase.h"
#include "qiro/values/gpvariablebase.h"

namespace qiro {
namespace {

// Remembers one replaced value: given_ is what stood here before, made_ is the value object that
// took its place, and madeText_ is the text that object had at that moment. noteMade fills the
// three together; givenValueOf and GivenOutputs read them back through given().
class GPParameter final : public Object<GPParameterBase> {
 public:
  HRESULT GetClassID(CLSID* classId) override {
    return classId ? (*classId = CLSID_GPParameter, S_OK) : E_POINTER;
  }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = isSameObject<IClone, IClone>(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }

  // The made value is read from the parameter itself, so call this only after the new value has
  // been put.
  void keepMade(const ComPtr<IGPValue>& given) {
    made_ = told(this, &IGPParameter::get_Value), given_ = given, madeText_ = textOf(made_.get());
  }
  // The remembered value counts only while the parameter still holds the same object with the same
  // text. With "a" given and "b" made, the answer is "a"; once someone puts "c", the answer is
  // "c". The text is compared as well because a value object can be edited in place, without a
  // put.
  ComPtr<IGPValue> given() {
    const auto value = told(this, &IGPParameter::get_Value);
    return made_ && isSameObject(value, made_) && textOf(value.get()) == madeText_ ? given_ : value;
  }

 private:
  ComPtr<IGPValue> made_, given_;
  String madeText_;
};

// Stands wherever a value does: as a value it answers for the one that it holds.
class GPVariable final : public Object<GPVariableBase, IGPValue, IMdVariableSymbology> {
 public:
  HRESULT GetClassID(CLSID* classId) override {
    return classId ? (*classId = CLSID_GPVariable, S_OK) : E_POINTER;
  }
  // Both bases bring this method, and this one override serves both with the answer that the
  // library gives for variables.
  HRESULT get_DataType(IGPDataType** type) override { return GPVariableBase::get_DataType(type); }
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    if (!empty) return E_POINTER;
    *empty = VARIANT_TRUE;
    const auto held = heldValue();
    return held ? held->IsEmpty(empty) : S_OK;
  }
  // Puts null in place of the held value instead of calling Empty on it, so an object that others
  // may share is not emptied from here.
  HRESULT Empty() override { return putref_Value(nullptr); }
  HRESULT GetAsText(BSTR* text) override {
    const auto held = heldValue();
    return held ? held->GetAsText(text) : answerText({}, text);
  }
  // The variable's data type turns the text into a new value, so a variable without a type fails
  // with E_FAIL. When the type makes no value the answer is S_FALSE and the held value stays.
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    if (message) *message = nullptr;
    ComPtr<IGPDataType> type;
    ComPtr<IGPValue> value;
    RETURN_IF_FAILED(GPVariableBase::get_DataType(type.out()));
    if (!type) return E_FAIL;
    RETURN_IF_FAILED(type->CreateValue(text, value.out()));
    return value ? putref_Value(value.get()) : S_FALSE;
  }
  // How its data is drawn. Models store it beside the variable.
  HRESULT get_SymbologyLayer(BSTR* layerFile) override { return answerText(symbology_.view(), layerFile); }
  HRESULT put_SymbologyLayer(const wchar_t* layerFile) override { return symbology_ = layerFile, S_OK; }

 private:
  // A failed read and a variable without a value both come out as null here, which the callers
  // treat as empty.
  ComPtr<IGPValue> heldValue() {
    ComPtr<IGPValue> value;
    get_Value(value.out());
    return value;
  }

  String symbology_;
};

// The plain schema: an output takes the description of the parameter that it depends on, and a default
// path when one is asked for.
class GPSchema final : public Object<GPSchemaBase> {
 public:
  HRESULT GetClassID(CLSID* classId) override {
    return classId ? (*classId = CLSID_GPSchema, S_OK) : E_POINTER;
  }
  HRESULT Clone(IClone** clone) override { return ComPtr<IClone>(make<GPSchema>(*this)).copyTo(clone); }
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    if (!identical) return E_POINTER;
    *identical = isSameObject<IClone, IClone>(this, other) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  // The path is made before the description, because describeLike does nothing for an output that
  // has no path yet.
  HRESULT UpdateSchema(IGPParameter* output, IArray* parameters, IGPEnvironmentManager* environments,
                       const wchar_t* toolName) override {
    if (!output) return E_POINTER;
    // May be null. The default path is then asked for without an input, and the description step
    // is left out.
    const auto input = firstDependency(output, parameters);
    VARIANT_BOOL flag = VARIANT_FALSE;
    // A setting that cannot be read counts as switched off, here and for the dependency below.
    if (SUCCEEDED(get_GenerateOutputCatalogPath(&flag)) && flag)
      RETURN_IF_FAILED(GenerateDefaultOutputPath(toolName, environments, output, input.get(), L"", 0));
    if (FAILED(get_CloneDependency(&flag)) || !flag || !input) return S_OK;
    qiroGPParameterType kind = qiroGPParameterTypeRequired;
    output->get_ParameterType(&kind);
    // Derived outputs are handed to the library's method; required and optional ones keep their
    // own path and only take over the look.
    return kind == qiroGPParameterTypeDerived ? UpdateDerivedOutputFromInput(output, input.get())
                                              : describeLike(output, input.get());
  }

 private:
  // An output of its own looks like the input, and stays where it is.
  HRESULT describeLike(IGPParameter* output, IGPValue* input) {
    ComPtr<IGPValue> held;
    ComPtr<IDataElement> source;
    BString path;
    ComPtr<ILayer> layer;
    ComPtr<IGPValue> shown;
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    GPFunctionBase::UnpackGPValue(output, held.out());
    const auto target = query<IDataElement>(held);
    // A missing description is no error for the schema: every early way out answers S_OK and
    // leaves the output as it was.
    if (!utilities || !target || FAILED(target->get_CatalogPath(path.out())) || path.IsEmpty()) return S_OK;
    // The element of a layer file is the file.
    if (textOf(input).EndsWithNoCase(L".lyr") && SUCCEEDED(utilities->DecodeLayer(input, layer.out())))
      query<IGPLayerObjects>(utilities)->MakeValueOfLayer(layer.get(), shown.out());
    if (FAILED(utilities->DecodeDataElement(shown ? shown.get() : input, source.out())) || !source)
      return S_OK;
    // An output of another kind keeps its own description. A variable has handed out a copy.
    return CloneTable(target.get(), source.get(), path) == S_OK
               ? GPFunctionBase::PackGPValue(held.get(), output)
               : S_OK;
  }

  // Only the first name in the list of dependencies counts: an output that depends on "in_a" and
  // "in_b" is described after "in_a". The answer is null when there is no such name or no
  // parameter bears it.
  static ComPtr<IGPValue> firstDependency(IGPParameter* output, IArray* parameters) {
    ComPtr<IEnumBSTR> names;
    BString wanted;
    ComPtr<IGPValue> value;
    if (FAILED(output->get_ParameterDependencies(names.out())) || !names) return nullptr;
    if (names->Next(wanted.out()) != S_OK) return nullptr;
    for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
      BString name;
      if (!parameter || FAILED(parameter->get_Name(name.out()))) continue;
      // Names match without regard to case. The search ends at the first match, whether or not
      // that parameter yields a value.
      if (String(name.c_str()).CompareNoCase(wanted) != 0) continue;
      GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
      return value;
    }
    return nullptr;
  }
};

const ClassRegistration classes[] = {
    registerClass<GPParameter>(CLSID_GPParameter, L"qiro.GPParameter"),
    registerClass<GPVariable>(CLSID_GPVariable, L"qiro.GPVariable"),
    registerClass<GPSchema>(CLSID_GPSchema, L"qiro.GPSchema"),
};
// These names lack the "qiro." prefix of the class names above, but lead to the same class ids.
const XmlTypeRegistration xmlTypes[] = {
    {L"GPParameter", CLSID_GPParameter},
    {L"GPVariable", CLSID_GPVariable},
    {L"GPSchema", CLSID_GPSchema},
};

}  // namespace

// Only GPParameter has the memory; for another implementation of the interface the current value
// is the answer.
ComPtr<IGPValue> givenValueOf(IGPParameter* parameter) {
  auto* const own = dynamic_cast<GPParameter*>(parameter);
  return own ? own->given() : told(parameter, &IGPParameter::get_Value);
}
// Does nothing for a parameter of another class. As with keepMade, the new value must already be
// in place.
void noteMade(IGPParameter* output, const ComPtr<IGPValue>& given) {
  if (auto* const own = dynamic_cast<GPParameter*>(output)) own->keepMade(given);
}

// Puts the given values back into the outputs for as long as this object lives. If "a" was given
// and "b" was made from it, the parameter holds "a" again from here on. Inputs, derived outputs
// and parameters of other classes are passed over.
GivenOutputs::GivenOutputs(IArray* parameters) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    auto* const own = dynamic_cast<GPParameter*>(parameter.get());
    if (!own || !isOutput(own) || told(own, &IGPParameter::get_ParameterType) == qiroGPParameterTypeDerived)
      continue;
    held_.push_back({parameter, own->given()});
    own->putref_Value(held_.back().given.get());
  }
}

// Whatever changed during the object's life is noted as made. With "a" given, an output that now
// reads "b" is noted, so given() leads back to "a"; one that still reads "a" is not. A given value
// that is not filled is not noted either.
GivenOutputs::~GivenOutputs() {
  for (const auto& [parameter, given] : held_)
    if (isFilled(given.get()) &&
        textOf(told(parameter, &IGPParameter::get_Value).get()) != textOf(given.get()))
      noteMade(parameter.get(), given);
}

}  // namespace qiro
