// The fields that classes of each kind must have.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geodatabase/schema/fieldobject.h"
#include "platform/geodatabase/store/shapes.h"

namespace qiro {
namespace {

// The defaults suit most fields: only text gives a length, and only the id forbids null.
struct RequiredField {
  const wchar_t* name;
  qiroFieldType type;
  std::int32_t length = 0;
  bool nullable = true;
};
// The length 0 is written out because the initializers go by position, and nullable comes behind
// it.
constexpr RequiredField idField{L"OBJECTID", qiroFieldTypeOID, 0, false};
constexpr RequiredField shapeField{L"SHAPE", qiroFieldTypeGeometry};

constexpr RequiredField tableFields[] = {idField};
constexpr RequiredField featureFields[] = {idField, shapeField};
// The order here is the order of the fields that callers get.
constexpr RequiredField annotationFields[] = {idField,
                                              shapeField,
                                              {L"FeatureID", qiroFieldTypeInteger},
                                              {L"ZOrder", qiroFieldTypeInteger},
                                              {L"AnnotationClassID", qiroFieldTypeInteger},
                                              {L"Element", qiroFieldTypeBlob},
                                              {L"SymbolID", qiroFieldTypeInteger},
                                              {L"Status", qiroFieldTypeSmallInteger},
                                              {L"TextString", qiroFieldTypeString, 255},
                                              {L"FontName", qiroFieldTypeString, 255},
                                              {L"FontSize", qiroFieldTypeDouble},
                                              {L"Angle", qiroFieldTypeDouble}};
constexpr RequiredField dimensionFields[] = {idField,
                                             shapeField,
                                             {L"DimensionType", qiroFieldTypeSmallInteger},
                                             {L"StyleID", qiroFieldTypeInteger},
                                             {L"UseCustomLength", qiroFieldTypeSmallInteger},
                                             {L"CustomLength", qiroFieldTypeDouble}};

// The span only points to its fields, so these must live as long as the kinds do, as the constant
// arrays above do.
struct ClassKind {
  CLSID description;
  const wchar_t* progId;
  std::span<const RequiredField> fields;
};
// The position in this array is the number that makeDescription and the registrations below use. A
// kind put in the middle moves all behind it, and a new one needs a registration too.
constexpr ClassKind kinds[] = {
    {CLSID_ObjectClassDescription, L"qiro.ObjectClassDescription", tableFields},
    {CLSID_FeatureClassDescription, L"qiro.FeatureClassDescription", featureFields},
    {CLSID_AnnotationClassDescription, L"qiro.AnnotationClassDescription", annotationFields},
    {CLSID_DimensionClassDescription, L"qiro.DimensionClassDescription", dimensionFields},
};

// It keeps a reference into kinds and no state of its own, so one object can answer any number of
// times.
class ClassDescription final : public Object<IObjectClassDescription> {
 public:
  explicit ClassDescription(const ClassKind& kind) : kind_(kind) {}

  // The fields are built anew at each call, so a caller who changes its set does not change what
  // the next one gets.
  HRESULT get_RequiredFields(IFields** fields) override {
    if (!fields) return E_POINTER;
    *fields = nullptr;
    return answer([&] {
      std::vector<store::FieldInfo> infos;
      for (const RequiredField& required : kind_.fields) {
        // The reference holds only until the next emplace_back, which may move the whole vector;
        // it is not used beyond this pass.
        store::FieldInfo& info = infos.emplace_back();
        info.name = required.name;
        info.type = required.type;
        info.length = required.length;
        info.nullable = required.nullable;
        // Nobody may write the id; all other required fields can be edited.
        info.editable = required.type != qiroFieldTypeOID;
        info.required = true;
        if (required.type != qiroFieldTypeGeometry) continue;
        // All three kinds with a shape start with polygons, the plain feature class too.
        info.geometry = store::definitionOf({qiroGeometryPolygon, false, false, nullptr});
      }
      return make<Fields>(infos).copyTo(fields);
    });
  }

 private:
  const ClassKind& kind_;
};

// A registration takes a function that has no room for a kind, so the kind is a template argument
// and each gets a function of its own. Only the reference from QueryInterface keeps the new
// object; if the interface is unknown, it goes at once.
template <std::size_t kind>
HRESULT makeDescription(REFIID id, void** out) {
  return answer([&] { return make<ClassDescription>(kinds[kind])->QueryInterface(id, out); });
}
// The three numbers in a line must agree. With makeDescription<1> beside kinds[2], who asks for
// annotation would get only the id and the shape.
const ClassRegistration registrations[] = {
    {kinds[0].description, kinds[0].progId, makeDescription<0>},
    {kinds[1].description, kinds[1].progId, makeDescription<1>},
    {kinds[2].description, kinds[2].progId, makeDescription<2>},
    {kinds[3].description, kinds[3].progId, makeDescription<3>},
};

}  // namespace
}  // namespace qiro
