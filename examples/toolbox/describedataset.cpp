// Describe Dataset: what a table or feature class holds, as messages; its number of rows as the result.
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// The positions in the array of values, in the order of get_ParameterInfo.
enum Parameter { kDataset, kRows };

// Opens the input twice: as a data element, which knows fields and place, and as a table with a
// filter, which can count.
class DescribeDataset final : public Object<GPFunctionBase> {
 public:
  DescribeDataset() : Object(L"DescribeDataset", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    // A derived parameter is not asked for; Execute fills it in at the end.
    return parameters({{L"in_dataset", L"Input Dataset", L"GPTableView"},
                       {L"row_count", L"Row Count", L"GPLong", kDerived}},
                      out);
  }

  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> dataset;
    ComPtr<IDETable> element;
    RETURN_IF_FAILED(UnpackGPValue(values, kDataset, dataset.out()));
    RETURN_IF_FAILED(utilities->DecodeDETable(dataset.get(), element.out()));
    // The decoding may succeed and still yield no element, so this is tested apart from its
    // result.
    if (!element) return GPChainOtherError(E_FAIL, L"The input is no table.");
    describeFields(element.get(), messages);
    // A table without shapes has no such interface. The query then gives null, and describePlace
    // says nothing.
    describePlace(query<IDEGeoDataset>(element).get(), messages);

    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;
    std::int32_t rows = 0;
    // The filter brings the condition of a layer into the count: if it shows 40 of 100 rows, the
    // result is 40. The fields are told regardless of it.
    RETURN_IF_FAILED(DecodeTableView(dataset.get(), utilities.get(), table.out(), filter.out()));
    RETURN_IF_FAILED(table->RowCount(filter.get(), &rows));
    messages->AddMessage(String::formatted(L"Rows: %d", rows));
    SetLongValue(values, kRows, rows);
    return S_OK;
  }

 private:
  // Returns nothing, so fields that cannot be read do not keep the tool from counting the rows.
  static void describeFields(IDETable* element, IGPMessages* messages) {
    // Indexed by the number of the field type, so the order must follow that enum. There are 13
    // words for 0 to 12: type 4 gives "text", type 13 gives "unknown". A further word needs a
    // higher limit in the test below.
    constexpr const wchar_t* kTypes[] = {L"small integer", L"integer",   L"single", L"double", L"text",
                                         L"date",          L"id",        L"shape",  L"blob",   L"raster",
                                         L"GUID",          L"global id", L"XML"};
    ComPtr<IFields> fields;
    if (FAILED(element->get_Fields(fields.out())) || !fields) return;
    for (const ComPtr<IField>& field : elementsOf(fields)) {
      BString name;
      // Set beforehand, so that the type has a definite value even if get_Type fails.
      qiroFieldType type = qiroFieldTypeUnknown;
      field->get_Name(name.out());
      field->get_Type(&type);
      const wchar_t* const kind = type >= 0 && type < 13 ? kTypes[type] : L"unknown";
      messages->AddMessage(String::formatted(L"Field %s: %s", name.c_str(), kind));
    }
  }

  static void describePlace(IDEGeoDataset* element, IGPMessages* messages) {
    ComPtr<IEnvelope> extent;
    ComPtr<ISpatialReference> reference;
    BString system;
    double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
    if (!element) return;
    // The results of these two calls are not looked at. A pointer that stays empty shows that
    // there is nothing to tell, and each of the two messages can be missing without the other.
    element->get_SpatialReference(reference.out());
    element->get_Extent(extent.out());
    if (reference && SUCCEEDED(reference->get_Name(system.out())))
      messages->AddMessage(String(L"Coordinate system: ") + system.c_str());
    if (extent && SUCCEEDED(extent->QueryCoords(&xMin, &yMin, &xMax, &yMax)))
      messages->AddMessage(String::formatted(L"Extent: %g %g to %g %g", xMin, yMin, xMax, yMax));
  }
};

}  // namespace

ComPtr<IGPFunction> makeDescribeDataset() { return make<DescribeDataset>(); }

}  // namespace sample
