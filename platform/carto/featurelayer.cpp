// A layer of features, and a standalone table.
#include "platform/carto/datalayer.h"
#include "platform/com/answer.h"
#include "platform/com/foundonce.h"
#include "platform/objects/persistent.h"

namespace qiro {
namespace {

// The settings of a layer's picture that are numbers.
struct Effects {
  VARIANT_BOOL visible = VARIANT_TRUE;
  std::int16_t transparency = 0;
  std::int16_t brightness = 0;
  std::int16_t contrast = 0;
  // Compares member by member, so a new setting joins hasSameState and copyState by itself, while
  // saveState and loadState need a line for it.
  friend bool operator==(const Effects&, const Effects&) = default;
};

// Joins a data source with the way it is drawn. The table, its selection and its searches are left
// to source_, which comes from the DataLayer base; this class adds the name, the description, the
// effects, the renderer, the labels and the legend group. Questions about the data go to source_
// at the time of the call. A new field must be entered in copyState, saveState, loadState and
// hasSameState alike.
class FeatureLayer final
    : public Object<ILayer, IFeatureLayer, IGeoFeatureLayer, ILayerEffects, ILayerDescription,
                    DataLayer<ILayerSelection, ILayerDefinition, ITableDefinition>, ILayerSelectionUse,
                    IFeatureSearch, ILabelClassCollection, ILabelClassCollectionEdit, ILegendInfo,
                    IGeoDataset, PersistentValue<FeatureLayer, CLSID_FeatureLayer>> {
 public:
  FeatureLayer() = default;
  // The base part brings source_ along; copyState sees only to the fields declared in this class.
  FeatureLayer(const FeatureLayer& other) : Object(other) { copyState(other); }
  FeatureLayer& operator=(const FeatureLayer& other) {
    Object::operator=(other);
    copyState(other);
    return *this;
  }

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Description(BSTR* text) override { return answerText(description_.view(), text); }
  HRESULT put_Description(const wchar_t* text) override { return description_ = text, S_OK; }
  HRESULT get_Valid(VARIANT_BOOL* valid) override {
    // A source that is there is not enough: a plain table without IFeatureClass leaves the layer
    // invalid.
    return answer(
        [&] { return answerBool(source_.isThere() && query<IFeatureClass>(source_.table()), valid); });
  }
  HRESULT get_Visible(VARIANT_BOOL* visible) override { return answerValue(effects_.visible, visible); }
  HRESULT put_Visible(VARIANT_BOOL visible) override { return effects_.visible = visible, S_OK; }
  HRESULT get_Transparency(std::int16_t* percent) override {
    return answerValue(effects_.transparency, percent);
  }
  HRESULT put_Transparency(std::int16_t percent) override { return effects_.transparency = percent, S_OK; }
  HRESULT get_Brightness(std::int16_t* percent) override { return answerValue(effects_.brightness, percent); }
  HRESULT put_Brightness(std::int16_t percent) override { return effects_.brightness = percent, S_OK; }
  HRESULT get_Contrast(std::int16_t* percent) override { return answerValue(effects_.contrast, percent); }
  HRESULT put_Contrast(std::int16_t percent) override { return effects_.contrast = percent, S_OK; }

  HRESULT get_FeatureClass(IFeatureClass** out) override {
    return query<IFeatureClass>(source_.table()).copyTo(out);
  }
  HRESULT putref_FeatureClass(IFeatureClass* featureClass) override {
    return setTable(query<ITable>(featureClass).get(), name_), S_OK;
  }
  HRESULT get_DataSourceType(BSTR* type) override {
    if (!type) return E_POINTER;
    // Without a table there is no category to give, so the answer is an empty text.
    return source_.table() ? get_Category(type) : answerText({}, type);
  }
  HRESULT get_DisplayFeatureClass(IFeatureClass** out) override {
    if (!out) return E_POINTER;
    *out = nullptr;
    // Asks shown(), not table(): the two may be different objects, and get_FeatureClass answers
    // with the latter.
    return answer([&] { return query<IFeatureClass>(source_.shown()).copyTo(out); });
  }
  HRESULT get_Renderer(IFeatureRenderer** renderer) override { return renderer_.copyTo(renderer); }
  // Keeps the caller's own object, so later changes to it show in this layer.
  HRESULT putref_Renderer(IFeatureRenderer* renderer) override { return renderer_ = renderer, S_OK; }
  HRESULT SelectFeatures(IQueryFilter* filter, qiroSelectionResultEnum method,
                         VARIANT_BOOL justOne) override {
    return answer([&] {
      // A failed selection leaves here, so the layer is noted only after the rows have been
      // selected. Any value but VARIANT_FALSE asks for a single row.
      check(source_.select(filter, method, justOne != VARIANT_FALSE));
      SelectedRows::note(static_cast<IDataLayer*>(this));
    });
  }

  HRESULT get_Count(std::int32_t* count) override { return answerValue(countOf(labels_.get()), count); }
  HRESULT get_LabelClass(std::int32_t index, ILabelClass** labelClass) override {
    if (!labelClass) return E_POINTER;
    *labelClass = nullptr;
    const auto found = elementAt<ILabelClass>(labels_.get(), index);
    // elementAt gives null where the index has no label class, which is told as a bad argument.
    return found ? found.copyTo(labelClass) : E_INVALIDARG;
  }
  HRESULT AddLabelClass(ILabelClass* labelClass) override {
    if (!labelClass) return E_POINTER;
    if (!labels_) labels_ = create<IArray>(CLSID_Array);
    return labels_->Add(labelClass);
  }
  // Drops the array and does not empty it: labels_ is null again, as in a layer that never had
  // labels. The next AddLabelClass makes a new array.
  HRESULT RemoveLabelClasses() override { return labels_.reset(), S_OK; }

  // A renderer has one group: what it draws, under a heading.
  HRESULT get_LegendGroupCount(std::int32_t* count) override { return answerValue(renderer_ ? 1 : 0, count); }
  HRESULT get_LegendGroup(std::int32_t index, ILegendGroup** group) override {
    if (!group) return E_POINTER;
    *group = nullptr;
    // The one group has index 0 and can be had only while there is a renderer, in step with
    // get_LegendGroupCount.
    if (!renderer_ || index != 0) return E_INVALIDARG;
    // Made at the first request and kept, so that later requests meet the changes made to the same
    // group.
    return legend_.get([] { return create<ILegendGroup>(CLSID_LegendGroup); }).copyTo(group);
  }

  HRESULT get_UsesLayerSelection(VARIANT_BOOL* uses) override {
    return answerBool(source_.selection() != nullptr, uses);
  }
  HRESULT SearchFeatures(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** features) override {
    if (!features) return E_POINTER;
    ComPtr<ICursor> rows;
    RETURN_IF_FAILED(source_.search(filter, recycling, rows.out()));
    return query<IFeatureCursor>(rows).copyTo(features);
  }

  HRESULT get_SpatialReference(ISpatialReference** reference) override {
    if (!reference) return E_POINTER;
    *reference = nullptr;
    const auto data = query<IGeoDataset>(source_.table());
    // No table, or a table without IGeoDataset, is a failure and not an empty success.
    return data ? data->get_SpatialReference(reference) : E_FAIL;
  }
  HRESULT get_Extent(IEnvelope** extent) override {
    if (!extent) return E_POINTER;
    *extent = nullptr;
    const auto data = query<IGeoDataset>(source_.table());
    return data ? data->get_Extent(extent) : E_FAIL;
  }

  // The order is the format: loadState reads the same ten things in the same order, and nothing
  // written here names them. A field put in the middle of one method alone would make the later
  // reads take the wrong bytes.
  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    RETURN_IF_FAILED(WriteString(stream, description_));
    RETURN_IF_FAILED(KelStreamWrite(stream, effects_.visible));
    RETURN_IF_FAILED(KelStreamWrite(stream, effects_.transparency));
    RETURN_IF_FAILED(KelStreamWrite(stream, effects_.brightness));
    RETURN_IF_FAILED(KelStreamWrite(stream, effects_.contrast));
    RETURN_IF_FAILED(SaveObject(renderer_.get(), stream, false));
    RETURN_IF_FAILED(source_.save(stream));
    RETURN_IF_FAILED(SaveObject(labels_.get(), stream, false));
    // now() is given no maker, so saving does not bring a legend group into being that nobody
    // asked for.
    return SaveObject(legend_.now().get(), stream, false);
  }
  HRESULT loadState(IStream* stream) {
    // Reads straight into the fields: after a failure the ones read so far hold the new values and
    // the later ones the old.
    RETURN_IF_FAILED(ReadString(stream, name_));
    RETURN_IF_FAILED(ReadString(stream, description_));
    RETURN_IF_FAILED(KelStreamRead(stream, &effects_.visible));
    RETURN_IF_FAILED(KelStreamRead(stream, &effects_.transparency));
    RETURN_IF_FAILED(KelStreamRead(stream, &effects_.brightness));
    RETURN_IF_FAILED(KelStreamRead(stream, &effects_.contrast));
    RETURN_IF_FAILED(LoadObject(renderer_, stream));
    RETURN_IF_FAILED(source_.load(stream));
    RETURN_IF_FAILED(LoadObject(labels_, stream));
    ComPtr<ILegendGroup> legend;
    RETURN_IF_FAILED(LoadObject(legend, stream));
    return legend_.put(legend), S_OK;
  }
  bool hasSameState(const FeatureLayer& other) const {
    return name_ == other.name_ && description_ == other.description_ && effects_ == other.effects_ &&
           isEqualObject(renderer_.get(), other.renderer_.get()) && source_ == other.source_ &&
           isEqualObject(labels_.get(), other.labels_.get()) &&
           isEqualObject(legend_.now().get(), other.legend_.now().get());
  }

 private:
  void copyState(const FeatureLayer& other) {
    name_ = other.name_;
    description_ = other.description_;
    effects_ = other.effects_;
    // Plain assignment would leave two layers with one renderer, and a change to it through one
    // would show in both. The same holds for the labels and the legend group.
    renderer_ = copyOrSame(other.renderer_);
    labels_ = copyOrSame(other.labels_);
    legend_.put(copyOrSame(other.legend_.now()));
  }

  String name_;
  String description_;
  Effects effects_;
  ComPtr<IFeatureRenderer> renderer_;
  ComPtr<IArray> labels_;  // of ILabelClass; null for none
  FoundOnce<ComPtr<ILegendGroup>> legend_;
};

// A table with a name and no drawing. It needs no copyState: name_ is a value and source_ is
// copied with the base, so the default copy will do.
class StandaloneTable final : public Object<IStandaloneTable, DataLayer<ITableSelection, ITableDefinition>,
                                            PersistentValue<StandaloneTable, CLSID_StandaloneTable>> {
 public:
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  HRESULT get_Valid(VARIANT_BOOL* valid) override {
    // Any table will do here, unlike in the feature layer, which also wants a feature class.
    return answer([&] { return answerBool(source_.isThere(), valid); });
  }
  HRESULT get_Table(ITable** table) override { return source_.table().copyTo(table); }
  HRESULT putref_Table(ITable* table) override { return setTable(table, name_), S_OK; }

  HRESULT saveState(IStream* stream) {
    RETURN_IF_FAILED(WriteString(stream, name_));
    return source_.save(stream);
  }
  HRESULT loadState(IStream* stream) {
    RETURN_IF_FAILED(ReadString(stream, name_));
    return source_.load(stream);
  }
  bool hasSameState(const StandaloneTable& other) const {
    return name_ == other.name_ && source_ == other.source_;
  }

 private:
  String name_;
};

const ClassRegistration featureLayer = registerClass<FeatureLayer>(CLSID_FeatureLayer, L"qiro.FeatureLayer");
const ClassRegistration standaloneTable =
    registerClass<StandaloneTable>(CLSID_StandaloneTable, L"qiro.StandaloneTable");

}  // namespace
}  // namespace qiro
