// New feature classes from a path: their fields, their shapes, and where they may not be made.
#include "tests/outputs/outputstest.h"

namespace qiro::test {
namespace {

// Inputs with a field of the same name, a long name, and one that the database derives from the shapes.
class NewFeatureClasses : public Outputs {
 protected:
  void SetUp() override {
    Outputs::SetUp();
    roads = addFeatures(L"roads", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline),
                                   makeField(L"NAME", qiroFieldTypeString, 40),
                                   makeField(L"Shape_Length", qiroFieldTypeDouble)});
    towns = addFeatures(
        L"towns", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                   makeField(L"NAME", qiroFieldTypeString, 20), makeField(L"POP", qiroFieldTypeInteger)});
  }

  ComPtr<IFeatureClass> roads, towns;
};

TEST_F(NewFeatureClasses, CarryTheAttributesThatTheModeAsksFor) {
  struct Case {
    GP_ATTRIBUTES mode;
    const char* fields;
    const char* records;
  };
  const Case cases[] = {
      {GP_FIRST_INPUT_NO_FID, "NAME text 40", "NAME<0.2"},
      {GP_ALL, "FID_roads long, NAME text 40, FID_towns long, NAME_1 text 20, POP long",
       "FID_roads<0.0 NAME<0.2 FID_towns<1.0 NAME_1<1.2 POP<1.3"},
      {GP_NO_FID, "NAME text 40, NAME_1 text 20, POP long", "NAME<0.2 NAME_1<1.2 POP<1.3"},
      {GP_ONLY_FID, "FID_roads long, FID_towns long", "FID_roads<0.0 FID_towns<1.0"},
      {GP_LEFT_RIGHT_FID, "FID_roads long, NAME text 40, LEFT_towns long, RIGHT_towns long",
       "FID_roads<0.0 NAME<0.2 LEFT_towns<1.-10 RIGHT_towns<1.-11"},
      {GP_LEFT_RIGHT_NO_FID,
       "NAME text 40, LEFT_NAME text 20, RIGHT_NAME text 20, LEFT_POP long, RIGHT_POP long",
       "NAME<0.2 LEFT_NAME<1.2 RIGHT_NAME<1.2 LEFT_POP<1.3 RIGHT_POP<1.3"},
  };
  for (const Case& each : cases) {
    const auto made = make(inCity((L"out" + std::to_wstring(each.mode)).c_str()), {roads, towns}, each.mode);
    ASSERT_OK(result) << each.mode;
    EXPECT_EQ(fieldsOf(made.get()), each.fields) << each.mode;
    EXPECT_EQ(recordsOf(made.get()), each.records) << each.mode;
    qiroGeometryType type{};
    made->get_ShapeType(&type);
    EXPECT_EQ(type, qiroGeometryPolyline);
  }
}

}  // namespace
}  // namespace qiro::test
