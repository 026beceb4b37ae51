// The geometry that holds others, of any kind, by reference.
#include "platform/geometry/geometryobject.h"
#include "platform/geometry/operations.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

// A copy of a bag has copies of its geometries.
class Members {
 public:
  Members() = default;
  // Clones each member, so that what is done to the copy's geometries leaves the originals alone.
  // Project depends on this.
  Members(const Members& other) {
    for (const auto& each : other.list) list.push_back(cloneOf(each));
  }
  // The argument comes by value: the cloning is over before the swap, and if it throws, this list
  // is still as it was.
  Members& operator=(Members other) noexcept {
    list.swap(other.list);
    return *this;
  }
  std::vector<ComPtr<IGeometry>> list;
};

// Members are the very objects that were added, so a change made through one of them shows in the
// bag. No extent is stored: each call works it out again, which leaves GeometriesChanged nothing
// to do.
class GeometryBag final : public Object<IGeometryBag, IGeometry, IGeometryCollection,
                                        PersistentValue<GeometryBag, CLSID_GeometryBag>, IXMLSerialize> {
 public:
  HRESULT get_GeometryCount(std::int32_t* count) override {
    return count ? (*count = static_cast<std::int32_t>(members_.list.size()), S_OK) : E_POINTER;
  }
  HRESULT get_Geometry(std::int32_t index, IGeometry** geometry) override {
    if (!geometry) return E_POINTER;
    *geometry = nullptr;
    if (index < 0 || static_cast<std::size_t>(index) >= members_.list.size()) return E_INVALIDARG;
    return members_.list[static_cast<std::size_t>(index)].copyTo(geometry);
  }
  HRESULT AddGeometry(IGeometry* geometry) override {
    if (!geometry) return E_POINTER;
    // A bag that held itself would be kept alive by its own reference, and get_Dimension would
    // call itself without end.
    if (geometry == static_cast<IGeometry*>(this)) return E_INVALIDARG;
    return members_.list.emplace_back(geometry), setDirty(), S_OK;
  }
  HRESULT RemoveGeometries(std::int32_t index, std::int32_t count) override {
    auto& list = members_.list;
    const auto size = static_cast<std::int64_t>(list.size());
    // The sum is made in 64 bits: index 2147483647 with count 1 would overflow 32. A count of 0 is
    // fine, even at the very end.
    if (index < 0 || count < 0 || std::int64_t{index} + count > size) return E_INVALIDARG;
    list.erase(list.begin() + index, list.begin() + index + count);
    return setDirty(), S_OK;
  }
  HRESULT GeometriesChanged() override { return S_OK; }

  HRESULT get_GeometryType(qiroGeometryType* type) override {
    return type ? (*type = qiroGeometryBag, S_OK) : E_POINTER;
  }
  HRESULT get_Dimension(std::int32_t* dimension) override {
    if (!dimension) return E_POINTER;
    *dimension = -1;
    // The highest dimension wins: members that answer 0 and 2 give 2. One that fails is passed
    // over, and a bag without members keeps -1.
    for (const auto& member : members_.list) {
      std::int32_t own = -1;
      if (SUCCEEDED(member->get_Dimension(&own))) *dimension = std::max(*dimension, own);
    }
    return S_OK;
  }
  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    return reference_.copyTo(reference);
  }
  HRESULT putref_SpatialReference(ISpatialReference* reference) override {
    return reference_ = reference, setDirty(), S_OK;
  }
  HRESULT IsEmpty(VARIANT_BOOL* empty) override {
    // Counts members, not their content: a bag with one empty point is not empty.
    return empty ? (*empty = members_.list.empty() ? VARIANT_TRUE : VARIANT_FALSE, S_OK) : E_POINTER;
  }
  HRESULT SetEmpty() override { return members_.list.clear(), setDirty(), S_OK; }
  HRESULT get_Envelope(IEnvelope** envelope) override {
    return makeEnvelope(extent(), reference_.get()).copyTo(envelope);
  }
  HRESULT QueryEnvelope(IEnvelope* envelope) override {
    return envelope ? envelope->PutWKSCoords(extent()) : E_POINTER;
  }
  // All members or none.
  HRESULT Project(ISpatialReference* reference) override {
    return answer([&] {
      // Works on clones, and the first failure returns before anything is assigned. After success
      // the bag holds other objects than before: geometries added or handed out earlier are no
      // longer its members and keep their coordinates.
      Members projected = members_;
      for (const auto& member : projected.list) RETURN_IF_FAILED(member->Project(reference));
      members_ = std::move(projected);
      reference_ = reference;
      return S_OK;
    });
  }

  HRESULT Serialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    RETURN_IF_FAILED(data->SetTypeName(L"GeometryBag"));
    RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
    if (reference_) RETURN_IF_FAILED(data->AddObject(L"SpatialReference", reference_.get()));
    for (const auto& member : members_.list) RETURN_IF_FAILED(data->AddObject(L"Geometry", member.get()));
    return S_OK;
  }
  HRESULT Deserialize(IXMLSerializeData* data) override {
    if (!data) return E_POINTER;
    // Reads into a bag of its own, so that a failure halfway leaves this one unchanged. If no
    // reference is found, the present one is replaced by null.
    GeometryBag read;
    std::int32_t count = 0;
    RETURN_IF_FAILED(data->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      ComPtr<IUnknown> object;
      RETURN_IF_FAILED(data->GetName(i, name.out()));
      RETURN_IF_FAILED(data->GetObject(i, c_xml_ns_qiro, L"SpatialReference", object.out()));
      // Only the reference is known by its name. Any other element is taken if its object is a
      // geometry, whatever it is called; anything else fails the whole read.
      if (name.view() == L"SpatialReference") {
        read.reference_ = query<ISpatialReference>(object);
      } else if (const auto geometry = query<IGeometry>(object)) {
        read.members_.list.push_back(geometry);
      } else {
        return E_FAIL;
      }
    }
    members_ = std::move(read.members_);
    reference_ = read.reference_;
    return S_OK;
  }

  // The order is count, members, reference; loadState has to read it the same way.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(members_.list.size())));
    for (const auto& member : members_.list) RETURN_IF_FAILED(SaveObject(member.get(), stream, false));
    return SaveObject(reference_.get(), stream, false);
  }
  // Appends to the list without clearing it, so the bag must be empty beforehand.
  HRESULT loadState(IStream* stream) {
    std::uint32_t count = 0;
    RETURN_IF_FAILED(KelStreamRead(stream, &count));
    for (std::uint32_t i = 0; i < count; ++i) {
      ComPtr<IGeometry> member;
      RETURN_IF_FAILED(LoadObject(member, stream));
      // The other methods call members without a test for null, so none may get in here.
      if (!member) return STG_E_READFAULT;
      members_.list.push_back(member);
    }
    return LoadObject(reference_, stream);
  }
  bool hasSameState(const GeometryBag& other) const {
    // Members are compared in pairs, so their order counts. One that offers no IClone equals
    // nothing.
    const auto same = [](const ComPtr<IGeometry>& a, const ComPtr<IGeometry>& b) {
      VARIANT_BOOL equal = VARIANT_FALSE;
      const auto clone = query<IClone>(a);
      return clone && SUCCEEDED(clone->IsEqual(query<IClone>(b).get(), &equal)) && equal;
    };
    return isSameSystem(reference_.get(), other.reference_.get()) &&
           std::equal(members_.list.begin(), members_.list.end(), other.members_.list.begin(),
                      other.members_.list.end(), same);
  }

 private:
  WKSEnvelope extent() const {
    WKSEnvelope box;
    // Boxes are joined as they stand, without projection: the result makes sense only if the
    // members share one system.
    for (const auto& member : members_.list) box.Union(envelopeOf(member.get()));
    return box;
  }

  Members members_;
  ComPtr<ISpatialReference> reference_;
};

const ClassRegistration bagClass = registerClass<GeometryBag>(CLSID_GeometryBag, L"qiro.GeometryBag");
const XmlTypeRegistration bagXml(L"GeometryBag", CLSID_GeometryBag);

}  // namespace
}  // namespace qiro
