/*
 * Implements a layer over a table that names images. The layer holds its name and visibility
 * itself and leaves the table to source_, which comes from DataLayer. Saving, loading and
 * comparing go through the same three parts, so a new field has to be added to each of them.
 */
#include "platform/carto/rastercataloglayer.h"

#include "platform/carto/datalayer.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

class RasterCatalogLayer final
    : public Object<ILayer, IRasterCatalogLayer, DataLayer<ITableSelection, ITableDefinition>,
                    PersistentValue<RasterCatalogLayer, CLSID_RasterCatalogLayer>> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  // Another table names no images.
  HRESULT get_Valid(VARIANT_BOOL* valid) override {
    return answer([&] {
      // The table is asked for only if the source is there. Without one, `field` stays -1 and the
      // layer is not valid; an IMAGE field at index 0 is enough to make it valid.
      const auto table = source_.isThere() ? source_.table() : nullptr;
      std::int32_t field = -1;
      if (table) check(table->FindField(L"IMAGE", &field));
      return answerBool(field >= 0, valid);
    });
  }
  HRESULT get_Visible(VARIANT_BOOL* visible) override { return answerValue(visible_, visible); }
  HRESULT put_Visible(VARIANT_BOOL visible) override { return visible_ = visible, S_OK; }

  HRESULT saveState(IStream* stream) {
    // The stream has no marks between its parts: loadState must read name, visibility and source
    // in this same order.
    RETURN_IF_FAILED(WriteString(stream, name_));
    RETURN_IF_FAILED(KelStreamWrite(stream, visible_));
    return source_.save(stream);
  }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(ReadString(stream, name_));
    RETURN_IF_FAILED(KelStreamRead(stream, &visible_));
    return source_.load(stream);
  }
  bool hasSameState(const RasterCatalogLayer& other) const {
    return name_ == other.name_ && visible_ == other.visible_ && source_ == other.source_;
  }

 private:
  String name_;
  VARIANT_BOOL visible_ = VARIANT_TRUE;
};

const ClassRegistration registration =
    registerClass<RasterCatalogLayer>(CLSID_RasterCatalogLayer, L"qiro.RasterCatalogLayer");

}  // namespace
}  // namespace qiro
