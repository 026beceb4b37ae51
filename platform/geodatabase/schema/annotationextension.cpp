// What annotation and dimension classes know about themselves, beside their rows.
#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/schema/classsettings.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {
namespace {

HRESULT answerObject(const Variant& value, IUnknown** object) {
  return ComPtr<IUnknown>(value.object()).copyTo(object);
}
// The comma expression stores the number first and then yields S_OK. For a null pointer nothing is
// written and the caller gets E_POINTER.
HRESULT answerNumber(const Variant& value, double* number) {
  return number ? (*number = value.number(), S_OK) : E_POINTER;
}
// VARIANT_TRUE is -1, but some callers pass 1. Comparing with VARIANT_FALSE makes a plain true of
// both, so what is kept does not depend on the caller's habit.
Variant flag(VARIANT_BOOL value) { return Variant(value != VARIANT_FALSE); }

// Scale and units for the creation of a class.
class ReferenceScale final : public Object<IReferenceScale> {
 public:
  HRESULT get_ReferenceScale(double* scale) override { return answerValue(scale_, scale); }
  // Any number is taken as it comes, zero and negative ones too. A new object answers zero until
  // somebody sets a scale.
  HRESULT put_ReferenceScale(double scale) override { return scale_ = scale, S_OK; }
  HRESULT get_Units(std::int32_t* units) override { return answerValue(units_, units); }
  HRESULT put_Units(std::int32_t units) override { return units_ = units, S_OK; }

 private:
  double scale_ = 0;
  std::int32_t units_ = 0;
};

// The classes of annotation, kept as a set of properties: names by their ids.
class AnnotationClasses final : public Object<IEnumSubtype> {
 public:
  // Everything is copied here, so later changes to the property set do not reach an enumeration
  // that is under way. Without a set, or when its properties cannot be read, the list stays empty
  // and the first Next reports the end.
  explicit AnnotationClasses(IPropertySet* classes) {
    Variant names, values;
    if (!classes || FAILED(classes->GetAllProperties(names.out(), values.out())) || !names.parray) return;
    // The upper bound of a SAFEARRAY is the last index, not the count: three classes give 2, and
    // an empty array that starts at 0 gives -1, for which the loop does not run.
    std::int32_t last = -1;
    check(SafeArrayGetUBound(names.parray, 1, &last));
    for (std::int32_t i = 0; i <= last; ++i) {
      BString id;
      Variant name;
      // SafeArrayGetElement copies one whole element, so each target must fit its array: a BSTR
      // for the names, a complete VARIANT for the values.
      check(SafeArrayGetElement(names.parray, &i, id.out()));
      check(SafeArrayGetElement(values.parray, &i, name.out()));
      // The property's name is the id as text and its value is the name of the class: "3" with
      // "Rivers" becomes the pair 3, Rivers.
      classes_.emplace_back(String(id.c_str()).AsLong(), name.text());
    }
  }
  HRESULT Next(std::int32_t* code, BSTR* name) override {
    if (!code || !name) return E_POINTER;
    *name = nullptr;
    // At the end the name is null, the code is left as it was, and further calls answer the same
    // until Reset.
    if (next_ == classes_.size()) return S_FALSE;
    *code = classes_[next_].first;
    // The position moves on even if the name cannot be handed out, so a failed call is not
    // repeated for the same class.
    return answerText(classes_[next_++].second.view(), name);
  }
  HRESULT Reset() override { return next_ = 0, S_OK; }

 private:
  std::vector<std::pair<std::int32_t, String>> classes_;
  std::size_t next_ = 0;
};

// Getters read from the settings at each call, and setters change them in memory alone;
// SaveProperties writes them to the workspace. putref_Class has to come first: before it there is
// no property set, and setters fail with E_UNEXPECTED.
class AnnotationExtension final
    : public Object<IAnnotationClassExtension, IAnnotationSettings, IClassExtension> {
 public:
  HRESULT putref_Class(IClass* featureClass) override { return settings_.attach(featureClass); }

  HRESULT get_AnnotationClasses(IUnknown** classes) override {
    return answer([&] {
      // Each call makes an enumerator with a position of its own. If the property holds no
      // property set, the constructor gets null and the enumeration is empty.
      const auto kept = query<IPropertySet>(settings_.get(L"Classes").object());
      return make<AnnotationClasses>(kept.get()).copyTo(classes);
    });
  }
  HRESULT get_ReferenceScale(double* scale) override {
    return answerNumber(settings_.get(L"ReferenceScale"), scale);
  }
  HRESULT get_ReferenceScaleUnits(std::int32_t* units) override {
    return answerValue(settings_.get(L"Units").integer(), units);
  }
  HRESULT get_SymbolCollection(IUnknown** symbols) override {
    return answerObject(settings_.get(L"Symbols"), symbols);
  }
  HRESULT get_LinkedFeatureClass(IFeatureClass** linked) override {
    if (!linked) return E_POINTER;
    *linked = nullptr;
    const String name = settings_.get(L"LinkedClass").text();
    const auto dataset = query<IDataset>(settings_.featureClass());
    ComPtr<IWorkspace> workspace;
    // No link is no error: the caller gets S_OK and a null pointer, and must test the pointer as
    // well. The same goes for a class whose workspace cannot be had.
    if (name.IsEmpty() || !dataset || FAILED(dataset->get_Workspace(workspace.out()))) return S_OK;
    // The link is kept as a name only and is looked up in the annotation class's own workspace, at
    // each call anew. A failure to open it goes to the caller.
    return query<IFeatureWorkspace>(workspace)->OpenFeatureClass(name, linked);
  }
  HRESULT get_RequireSymbolFromTable(VARIANT_BOOL* required) override {
    return answerBool(settings_.get(L"RequireSymbol").boolean(), required);
  }
  HRESULT ApplyElement(IUnknown*, IRowBuffer*) override { return E_NOTIMPL; }

  HRESULT get_UpdateOnShapeChange(VARIANT_BOOL* update) override {
    return answerBool(settings_.get(L"UpdateOnShapeChange").boolean(), update);
  }
  HRESULT put_UpdateOnShapeChange(VARIANT_BOOL update) override {
    return settings_.set(L"UpdateOnShapeChange", flag(update));
  }
  HRESULT get_CreateOnNewFeature(VARIANT_BOOL* create) override {
    return answerBool(settings_.get(L"CreateOnNewFeature").boolean(), create);
  }
  HRESULT put_CreateOnNewFeature(VARIANT_BOOL create) override {
    return settings_.set(L"CreateOnNewFeature", flag(create));
  }
  HRESULT get_OverposterProperties(IUnknown** properties) override {
    return answerObject(settings_.get(L"Overposter"), properties);
  }
  HRESULT putref_OverposterProperties(IUnknown* properties) override {
    // A null pointer is stored as a null value under the same name, so it replaces the earlier
    // properties instead of leaving them there.
    return settings_.set(L"Overposter", properties ? Variant(properties) : Variant::null());
  }
  HRESULT SaveProperties() override { return settings_.save(); }

 private:
  ClassSettings settings_{annotationSettings};
};

// Scale and units go straight to the settings, while the styles live in an array beside them,
// which joins the settings only on saving.
class DimensionExtension final : public Object<IDimensionClassExtension, IClassExtension> {
 public:
  HRESULT putref_Class(IClass* featureClass) override {
    // The styles come out of the settings, so these must be read first. If that fails, the styles
    // of the class before stay.
    RETURN_IF_FAILED(settings_.attach(featureClass));
    styles_ = query<IArray>(settings_.get(L"Styles").object());
    // A class that has no styles yet starts with an empty array, so after success there is always
    // one to hand out.
    if (!styles_) styles_ = create<IArray>(CLSID_Array);
    return styles_ ? S_OK : E_FAIL;
  }
  HRESULT get_ReferenceScale(double* scale) override {
    return answerNumber(settings_.get(L"ReferenceScale"), scale);
  }
  HRESULT put_ReferenceScale(double scale) override {
    return settings_.set(L"ReferenceScale", Variant(scale));
  }
  HRESULT get_ReferenceScaleUnits(std::int32_t* units) override {
    return answerValue(settings_.get(L"Units").integer(), units);
  }
  HRESULT put_ReferenceScaleUnits(std::int32_t units) override {
    return settings_.set(L"Units", Variant(units));
  }
  // Callers get the array itself, not a copy: what they add to it is written by the next
  // SaveProperties.
  HRESULT get_DimensionStyles(IUnknown** styles) override { return styles_.copyTo(styles); }
  HRESULT SaveProperties() override {
    // An array that putref_Class has created is not in the settings until now; without this step
    // its styles would be lost.
    RETURN_IF_FAILED(settings_.set(L"Styles", Variant(query<IUnknown>(styles_).get())));
    return settings_.save();
  }

 private:
  ClassSettings settings_{dimensionSettings};
  ComPtr<IArray> styles_;
};

// The classes are in an unnamed namespace, so other code can reach them only by these ids.
const ClassRegistration registrations[] = {
    registerClass<AnnotationExtension>(CLSID_AnnotationClassExtension, L"qiro.AnnotationExtension"),
    registerClass<DimensionExtension>(CLSID_DimensionClassExtension, L"qiro.DimensionExtension"),
    registerClass<ReferenceScale>(CLSID_ReferenceScale, L"qiro.ReferenceScale"),
};

}  // namespace
}  // namespace qiro
