// Families of data types, variables of scripts, and the tools that lists show.
#include "platform/gp/gpdatatype.h"
#include "platform/gp/scripting.h"
#include "qiro/scripting/toolvisibility.h"
#include "qiro/scripting/typetests.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

// Builds the type of a list whose elements are of the given type, as a parameter with many values
// has it.
ComPtr<IGPDataType> listOf(const ComPtr<IGPDataType>& member) {
  const auto list = create<IGPMultiValueType>(CLSID_GPMultiValueType);
  list->putref_MemberDataType(member.get());
  return query<IGPDataType>(list);
}
// Builds the type of a parameter that accepts a value of one of several types.
ComPtr<IGPDataType> anyOf(std::initializer_list<ComPtr<IGPDataType>> members) {
  const auto composite = create<IGPCompositeDataType>(CLSID_GPCompositeDataType);
  for (const auto& member : members) composite->AddDataType(member.get());
  return query<IGPDataType>(composite);
}

TEST(TypeFamilies, LookThroughListsAndChoices) {
  const auto field = dataTypeByName(L"Field"), text = dataTypeByName(L"GPString"),
             layer = dataTypeByName(L"GPFeatureLayer"), expression = dataTypeByName(L"GPSQLExpression");
  using namespace GeoprocessingUtil;
  // Each row pairs a test with a type and the expected answer. The row with anyOf({text,
  // listOf(field)}) needs two steps down, through the choice and then through the list, and one
  // matching member is enough. A null type belongs to no family.
  const struct {
    bool (*test)(IGPDataType*);
    ComPtr<IGPDataType> type;
    bool belongs;
  } cases[] = {{IsFieldDataType, field, true},
               {IsFieldDataType, text, false},
               {IsFieldDataType, listOf(field), true},
               {IsFieldDataType, anyOf({text, listOf(field)}), true},
               {IsFieldDataType, anyOf({text, layer}), false},
               {IsFieldDataType, nullptr, false},
               {IsExpressionDataType, expression, true},
               {IsExpressionDataType, field, false},
               {IsLayerOrTableViewType, layer, true},
               {IsLayerOrTableViewType, dataTypeByName(L"GPTableView"), true},
               {IsLayerOrTableViewType, text, false}};
  // The difference of the addresses is the index of the row, so a failure tells which one it was,
  // counted from 0.
  for (const auto& c : cases) EXPECT_EQ(c.test(c.type.get()), c.belongs) << &c - cases;
}

// Names a tool the way a factory does.
class NamedToolbox final : public Object<IGPFunctionFactory> {
 public:
  // Keeps the pointer without copying the text, so the text must outlive the object. The literals
  // of the tests do.
  explicit NamedToolbox(const wchar_t* name) : name_(name) {}
  HRESULT get_CLSID(CLSID* classId) override { return *classId = CLSID_NULL, S_OK; }
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT get_Alias(BSTR* alias) override { return answerText(L"", alias); }
  // This toolbox is nothing but a name: whoever asks it for tools gets a null pointer and S_FALSE.
  HRESULT GetFunction(const wchar_t*, IGPFunction** function) override {
    return *function = nullptr, S_FALSE;
  }
  HRESULT GetFunctionName(const wchar_t*, IGPName** name) override { return *name = nullptr, S_FALSE; }
  HRESULT GetFunctionNames(IArray** names) override { return *names = nullptr, S_FALSE; }

 private:
  const wchar_t* name_;
};

TEST(ToolVisibility, DependsOnToolAndToolbox) {
  // The same tool can be shown in one toolbox and hidden in another: LayerToKML is visible in
  // "Conversion Tools" but not in "Globe Tools". The cache tool is hidden even in a toolbox with
  // an arbitrary name.
  const struct {
    const wchar_t *tool, *factory;
    bool visible;
  } cases[] = {{L"Buffer", L"Analysis Tools", true},
               {L"updatemapservercache", L"Anything", false},
               {L"LayerToKML", L"Conversion Tools", true},
               {L"LayerToKML", L"Globe Tools", false},
               {L"SmoothLine", L"Data Management Tools", false},
               {L"SmoothLine", L"Cartography Tools", true},
               {L"SelectData", L"Data Management Tools", true}};  // hidden only as a tool of its toolbox
  for (const auto& c : cases) {
    const auto name = create<IGPName>(CLSID_GPFunctionName);
    const auto factory = make<NamedToolbox>(c.factory);
    // Both are set before the question is asked, since the answer depends on the pair.
    name->put_Name(c.tool), name->putref_Factory(factory.get());
    EXPECT_EQ(GeoprocessingUtil::IsVisibleTool(name.get()), c.visible) << &c - cases;
  }
  // No object at all is not visible, whereas an object that is no tool name, here a toolbox, is
  // not hidden.
  EXPECT_FALSE(GeoprocessingUtil::IsVisibleTool(nullptr));
  EXPECT_TRUE(GeoprocessingUtil::IsVisibleTool(make<NamedToolbox>(L"").get()));
}

}  // namespace
}  // namespace qiro
