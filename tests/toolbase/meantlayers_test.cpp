// Two layers are called "lots", and two table views "plots", over different data. Who is handed a value of one works with
// that one.
#include <functional>

#include "platform/carto/layer.h"
#include "platform/carto/layerwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/text/told.h"
#include "qiro/outputs/derivedoutputs.h"
#include "src/toolbase/partition/layerfiles.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// For the names first and second, SetUp makes a point table, a layer and a table view, and gives
// the layer and the view a condition and a field name that carry the table's name. Whatever a
// caller gets back, be it a class, field names or a condition, can so be traced to one of the two
// tables, though the layers and views themselves are called alike.
class MeantLayers : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    for (const wchar_t* const data : {L"first", L"second"}) {
      const auto table = createPoints(data, 1);
      const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
      const auto view = create<IStandaloneTable>(CLSID_StandaloneTable);
      const auto fields = create<IGPFieldInfo>(CLSID_GPFieldInfo);
      // The caller "a description" below cuts the table's name out of this text by position, so a
      // change in front of the name must be matched there.
      const String condition = L"NAME <> '" + String(data) + L"'";
      // Field NAME is shown as first or second, which is what shownName reads back.
      ASSERT_OK(fields->AddField(L"NAME", data, VARIANT_TRUE, 0));
      ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(table).get()));
      ASSERT_OK(view->putref_Table(table.get()));
      ASSERT_OK(query<ILayer>(layer)->put_Name(L"lots"));
      ASSERT_OK(view->put_Name(L"plots"));
      // As tools make them: in each place there may be one of that name.
      ASSERT_OK(query<ILayerWords>(layer)->put_Words(L"lots"));
      ASSERT_OK(query<ILayerWords>(view)->put_Words(L"plots"));
      ASSERT_OK(query<ILayerDefinition>(layer)->put_DefinitionExpression(condition));
      ASSERT_OK(query<ITableDefinition>(view)->put_DefinitionExpression(condition));
      ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(fields.get()));
      ASSERT_OK(query<IFieldInfoHolder>(view)->putref_FieldInfo(fields.get()));
      ASSERT_OK(utilities->AddLayer(query<ILayer>(layer).get()));
      ASSERT_OK(utilities->AddTable(view.get()));
      // The layer comes first and the view second, and valueWithLayer unpacks the pair in that
      // order.
      objects[data] = {query<IUnknown>(layer), query<IUnknown>(view)};
    }
  }
  void TearDown() override {
    // RemoveLayer goes by name and two objects have the same one, so it is repeated until it no
    // longer says S_OK.
    for (const wchar_t* const name : {L"lots", L"plots"})
      while (utilities->RemoveLayer(name) == S_OK) {
      }
    Geodatabase::TearDown();
  }
  // As it comes from a store: with the name and the data.
  ComPtr<IGPValue> valueWithData(bool isView, const std::wstring& data) const {
    const auto element = valueOf(L"DEFeatureClass", path(data).c_str());
    if (!isView) {
      const auto layer = create<IGPLayer>(CLSID_GPFeatureLayer);
      EXPECT_OK(layer->put_NameString(L"lots"));
      EXPECT_OK(layer->putref_DataElement(query<IDataElement>(element).get()));
      return query<IGPValue>(layer);
    }
    const auto view = create<IGPTableView>(CLSID_GPTableView);
    EXPECT_OK(view->put_NameString(L"plots"));
    EXPECT_OK(view->putref_DETable(query<IDETable>(element).get()));
    return query<IGPValue>(view);
  }
  ComPtr<IGPValue> valueWithLayer(bool isView, const std::wstring& data) const {
    ComPtr<IGPValue> value;
    const auto& [layer, view] = objects.at(data);
    // Here the value is made from the object itself, so the test gives neither a name nor a path.
    EXPECT_OK(
        query<IGPLayerObjects>(utilities)->MakeValueOfLayer((isView ? view : layer).get(), value.out()));
    return value;
  }
  static std::wstring shownName(const ComPtr<IGPFieldInfo>& fields) {
    BString name;
    // A missing or unreadable field info gives a text that is no table's name, so the comparison
    // fails and nothing is read through a null pointer.
    return fields && SUCCEEDED(fields->get_NewName(0, name.out())) ? std::wstring(name.view()) : L"no fields";
  }
  static std::wstring nameOf(IUnknown* data) {
    return told(query<IDataset>(data), &IDataset::get_Name).str();
  }

  const ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  std::map<std::wstring, std::pair<ComPtr<IUnknown>, ComPtr<IUnknown>>> objects;
};

TEST_F(MeantLayers, AreThoseOfTheirValues) {
  const auto fieldsOfFeatures = [&](IGPValue* value) {
    ComPtr<IFeatureClass> found;
    ComPtr<IGPFieldInfo> fields;
    EXPECT_OK(GPFunctionBase::DecodeFeatureLayerWithMapping(value, utilities.get(), found.out(), nullptr,
                                                            fields.out()));
    return shownName(fields);
  };
  const struct {
    const char* who;
    bool takesViews;
    std::function<std::wstring(IGPValue*)> dataUsedFor;
  } callers[] = {
      {"the inputs of derived outputs", false,
       [&](IGPValue* value) {
         ComPtr<IFeatureClass> found;
         ComPtr<IDEFeatureClass> element;
         EXPECT_OK(DecodeFeatureLayer2(utilities.get(), value, found.out(), element.out()));
         return nameOf(found.get());
       }},
      {"the fields of features", false, fieldsOfFeatures},
      {"the fields of features in a table view", true, fieldsOfFeatures},
      {"the fields of tables", true,
       [&](IGPValue* value) {
         ComPtr<ITable> table;
         ComPtr<IGPFieldInfo> fields;
         if (!query<IGPTableView>(value)) return std::wstring();
         EXPECT_OK(GPFunctionBase::DecodeTableViewWithMapping(value, utilities.get(), table.out(), nullptr,
                                                              fields.out()));
         return shownName(fields);
       }},
      {"a description", true,
       [&](IGPValue* value) {
         Variant condition;
         EXPECT_OK(query<IGPDescribe>(value)->Describe(L"WhereClause", condition.out()));
         const std::wstring text(condition.text().view());
         // Nine characters stand before the name and a quote behind it: NAME <> 'first' has 15, so
         // 5 are taken from position 9. A text of nine or fewer is returned as it is, since the
         // length would wrap below zero and substr throws beyond the end.
         return text.size() > 9 ? text.substr(9, text.size() - 10) : text;
       }},
      {"jobs of other processes", false,
       [&](IGPValue* value) {
         ComPtr<ILayer> layer;
         ComPtr<IFeatureClass> found;
         // Appending an empty part leaves the folder's path with a separator at its end. The text
         // of the value that comes back is then opened as a layer file.
         const auto file = withLayerFiles(value, (folder.path() / "").wstring().c_str());
         EXPECT_OK(query<IGPUtilities2>(utilities)->OpenLayerFile(textOf(file.get()), layer.out()));
         EXPECT_OK(query<IFeatureLayer>(layer)->get_FeatureClass(found.out()));
         return nameOf(found.get());
       }},
  };
  for (const auto& caller : callers) {
    for (const wchar_t* const data : {L"first", L"second"}) {
      // Both ways to make a value are tried with both tables, so a lookup that went by the name
      // alone would give the same table twice and fail for one of them.
      EXPECT_EQ(caller.dataUsedFor(valueWithData(caller.takesViews, data).get()), data) << caller.who;
      EXPECT_EQ(caller.dataUsedFor(valueWithLayer(caller.takesViews, data).get()), data) << caller.who;
    }
  }
}

// The name may be that of data, too, when the layer is gone.
TEST_F(MeantLayers, AreDeletedAlone) {
  createPoints(L"lots", 1);
  ASSERT_OK(utilities->put_CurrentWorkspace(path().c_str()));
  for (const wchar_t* const data : {L"first", L"second"}) {
    const auto isKnown = [&](const wchar_t* name) {
      return layerMeantBy<IUnknown>(valueWithData(false, name).get()) != nullptr;
    };
    const auto layer = valueWithData(false, data);
    EXPECT_TRUE(isKnown(data));
    EXPECT_OK(utilities->Delete(layer.get()));
    EXPECT_FALSE(isKnown(data));
    // After the first round the other layer is still known; after the second both are gone.
    EXPECT_EQ(isKnown(L"second"), data == std::wstring_view(L"first"));
    // A second deletion of the same value must fail: its layer is gone, and the table lots in the
    // current workspace must not be taken in its stead.
    EXPECT_TRUE(FAILED(utilities->Delete(layer.get())));
  }
  ComPtr<ITable> still;
  // Deleting layers must leave the tables under them, and the one that shares their name, in
  // place.
  for (const wchar_t* const data : {L"first", L"second", L"lots"})
    EXPECT_OK(features->OpenTable(data, still.out())) << narrow(data);
  utilities->put_CurrentWorkspace(L"");
}

}  // namespace
}  // namespace qiro::test
