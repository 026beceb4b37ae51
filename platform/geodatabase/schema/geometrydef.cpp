/*
 * Describes the shape column and the raster column of a table as objects that can be compared,
 * saved to a stream and written as XML. The geometry definition writes its stream by hand, with
 * its flags packed in one byte, and goes through a separate form for XML. The raster definition
 * uses one list of members for both. In either stream a version comes first, and loading has to
 * read the parts in the order in which saving wrote them. Registrations by class id and by XML
 * type name stand beside each class.
 */
#include "platform/geodatabase/geometrydef.h"

#include <array>

#include "platform/com/createinstance.h"
#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/fields.h"
#include "platform/objects/member.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

// The type name and namespace go out before the members, and the first failure ends the writing.
HRESULT writeXml(const wchar_t* type, const Members& members, IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(type));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  return members.write(data);
}

class GeometryDef final : public ValueObject<GeometryDef, IGeometryDef, IGeometryDefEdit,
                                             IOptionalVertexValues, IPersistStream, IXMLSerialize> {
 public:
  // The average point count, the grids and the may-lack flags take no part: two definitions that
  // differ only in grid size are equal.
  bool equals(const GeometryDef& other) const {
    return type_ == other.type_ && z_ == other.z_ && m_ == other.m_ &&
           isSameSystem(reference_.get(), other.reference_.get());
  }

  HRESULT get_GeometryType(qiroGeometryType* type) override { return answerValue(type_, type); }
  HRESULT get_HasZ(VARIANT_BOOL* has) override { return answerBool(z_, has); }
  HRESULT get_HasM(VARIANT_BOOL* has) override { return answerBool(m_, has); }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT get_AvgNumPoints(std::int32_t* count) override { return answerValue(points_, count); }
  HRESULT get_GridCount(std::int32_t* count) override { return answerValue(gridCount_, count); }
  // The index is checked against the three places there are, not against gridCount_, so a size can
  // be set or read before the count is raised to include it.
  HRESULT get_GridSize(std::int32_t index, double* size) override {
    return isGrid(index) ? answerValue(grids_[static_cast<std::size_t>(index)], size) : E_INVALIDARG;
  }

  HRESULT put_GeometryType(qiroGeometryType type) override {
    type_ = type;
    return S_OK;
  }
  HRESULT put_HasZ(VARIANT_BOOL has) override {
    z_ = has;
    return S_OK;
  }
  HRESULT put_HasM(VARIANT_BOOL has) override {
    m_ = has;
    return S_OK;
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    reference_ = reference;
    return S_OK;
  }
  HRESULT put_AvgNumPoints(std::int32_t count) override {
    points_ = count;
    return S_OK;
  }
  HRESULT put_GridCount(std::int32_t count) override {
    // Keeps gridCount_ within 0 to 3. XmlForm takes that many elements from grids_, so a larger
    // count would read past the array. Lowering the count leaves the sizes behind it in place.
    if (count < 0 || static_cast<std::size_t>(count) > grids_.size()) return E_INVALIDARG;
    gridCount_ = count;
    return S_OK;
  }
  HRESULT put_GridSize(std::int32_t index, double size) override {
    if (!isGrid(index)) return E_INVALIDARG;
    grids_[static_cast<std::size_t>(index)] = size;
    return S_OK;
  }

  HRESULT GetMayLack(VARIANT_BOOL* z, VARIANT_BOOL* m) override {
    RETURN_IF_FAILED(answerBool(mayLackZ_, z));
    return answerBool(mayLackM_, m);
  }
  HRESULT SetMayLack(VARIANT_BOOL z, VARIANT_BOOL m) override {
    mayLackZ_ = z, mayLackM_ = m;
    return S_OK;
  }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_GeometryDef, classId); }
  // Reports no changes whatever the setters did, so a caller that saves only dirty objects would
  // skip this one.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    RETURN_IF_FAILED(KelStreamWrite(stream, type_));
    // One bit for each flag: a definition with Z that may lack M gives 1 | 8 = 9. Load takes the
    // same bits apart, so they must change together.
    const int aware = (z_ ? 1 : 0) | (m_ ? 2 : 0) | (mayLackZ_ ? 4 : 0) | (mayLackM_ ? 8 : 0);
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint8_t>(aware)));
    RETURN_IF_FAILED(SaveObject(reference_.get(), stream, clearDirty));
    RETURN_IF_FAILED(KelStreamWrite(stream, points_));
    RETURN_IF_FAILED(KelStreamWrite(stream, gridCount_));
    // All three sizes are written whatever the count is, which keeps this part of the stream at a
    // fixed length.
    return KelStreamWrite(stream, grids_.data(), sizeof grids_);
  }
  HRESULT Load(IStream* stream) override {
    std::uint8_t aware = 0;
    RETURN_IF_FAILED(ReadVersion(stream));
    RETURN_IF_FAILED(KelStreamRead(stream, &type_));
    RETURN_IF_FAILED(KelStreamRead(stream, &aware));
    // The masked bit becomes a bool, so 2, 4 and 8 all turn into true.
    z_ = aware & 1;
    m_ = aware & 2;
    mayLackZ_ = aware & 4;
    mayLackM_ = aware & 8;
    RETURN_IF_FAILED(LoadObject(reference_, stream));
    // The count is read into a local and goes through put_GridCount at the end, so that a number
    // outside 0 to 3 in the stream fails with E_INVALIDARG and never reaches gridCount_.
    std::int32_t grids = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &points_));
    RETURN_IF_FAILED(KelStreamRead(stream, &grids));
    RETURN_IF_FAILED(KelStreamRead(stream, grids_.data(), sizeof grids_));
    return put_GridCount(grids);
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }

  HRESULT Serialize(IXMLSerializeData* data) override {
    // Building the form allocates memory and may throw, so it happens inside answer. The temporary
    // form lives until writeXml has returned, which the members need as they refer to it.
    return answer([&] { check(writeXml(L"GeometryDef", XmlForm(*this).members(), data)); });
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    return answer([&] {
      // Reading fills the form and not the object, so a failed read leaves the definition as it
      // was. The may-lack flags are not part of the XML and keep their values.
      XmlForm form(*this);
      check(form.members().read(data));
      // The count has to pass before the copy: four sizes in the XML end here with E_INVALIDARG
      // instead of running over the end of grids_.
      check(put_GridCount(static_cast<std::int32_t>(form.grids.size())));
      std::ranges::copy(form.grids, grids_.begin());
      type_ = static_cast<qiroGeometryType>(form.type), points_ = form.points;
      z_ = form.z, m_ = form.m;
      reference_ = form.reference;
    });
  }

 private:
  // The parts as they stand in XML.
  struct XmlForm {
    // Takes the enumeration as an integer, the flags as VARIANT_BOOL and only the grids in use, so
    // a count of 1 gives a list of one size.
    explicit XmlForm(const GeometryDef& own)
        : type(own.type_),
          points(own.points_),
          z(toVariantBool(own.z_)),
          m(toVariantBool(own.m_)),
          grids(own.grids_.begin(), own.grids_.begin() + own.gridCount_),
          reference(own.reference_) {}
    // The list refers to the fields of this form, so the form must outlive it.
    Members members() {
      return {{L"GeometryType", type}, {L"AvgNumPoints", points},       {L"HasZ", z}, {L"HasM", m},
              {L"GridSizes", grids},   {L"SpatialReference", reference}};
    }
    std::int32_t type, points;
    VARIANT_BOOL z, m;
    std::vector<double> grids;
    ComPtr<ISpatialReference> reference;
  };

  // Sizes the array and bounds the index. As Save writes the whole array, another number here
  // changes the stream's layout.
  static constexpr std::int32_t mostGrids = 3;
  bool isGrid(std::int32_t index) const { return index >= 0 && index < mostGrids; }

  qiroGeometryType type_ = qiroGeometryAny;
  bool z_ = false;
  bool m_ = false;
  bool mayLackZ_ = false, mayLackM_ = false;
  ComPtr<ISpatialReference> reference_;
  std::int32_t points_ = 0;
  // A new definition has one grid, of size 0.
  std::int32_t gridCount_ = 1;
  std::array<double, mostGrids> grids_{};
};
const ClassRegistration registration = registerClass<GeometryDef>(CLSID_GeometryDef, L"qiro.GeometryDef");
const XmlTypeRegistration xmlRegistration(L"GeometryDef", CLSID_GeometryDef);

// Unlike GeometryDef it keeps its flag as a VARIANT_BOOL, so the fields can be read and written
// directly, with no form between them and the XML.
class RasterDef final : public ValueObject<RasterDef, IRasterDef, IPersistStream, IXMLSerialize> {
 public:
  bool equals(const RasterDef& other) const {
    return managed_ == other.managed_ && description_ == other.description_;
  }
  HRESULT get_Description(BSTR* description) override { return answerText(description_.view(), description); }
  HRESULT put_Description(const wchar_t* description) override {
    // Copying the text may throw, and answer keeps the exception from crossing the interface.
    return answer([&] { description_ = description; });
  }
  HRESULT get_IsManaged(VARIANT_BOOL* managed) override { return answerValue(managed_, managed); }
  HRESULT put_IsManaged(VARIANT_BOOL managed) override {
    managed_ = managed;
    return S_OK;
  }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    reference_ = reference;
    return S_OK;
  }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_RasterDef, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Save(IStream* stream, BOOL clearDirty) override {
    RETURN_IF_FAILED(WriteVersion(stream));
    return members().save(stream, clearDirty);
  }
  HRESULT Load(IStream* stream) override {
    RETURN_IF_FAILED(ReadVersion(stream));
    return members().load(stream);
  }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override { return writeXml(L"RasterDef", members(), data); }
  HRESULT Deserialize(IXMLSerializeData* data) override { return data ? members().read(data) : E_POINTER; }

 private:
  // Save, Load, Serialize and Deserialize all use this list, so a member added here enters the
  // stream and the XML at once.
  Members members() {
    return {{L"Description", description_}, {L"IsManaged", managed_}, {L"SpatialReference", reference_}};
  }

  String description_;
  VARIANT_BOOL managed_ = VARIANT_TRUE;
  ComPtr<ISpatialReference> reference_;
};
const ClassRegistration rasterRegistration = registerClass<RasterDef>(CLSID_RasterDef, L"qiro.RasterDef");
const XmlTypeRegistration rasterXmlRegistration(L"RasterDef", CLSID_RasterDef);

}  // namespace
}  // namespace qiro
