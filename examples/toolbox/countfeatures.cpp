// Count Features: how many features there are for each value of a field, as a table.
#include <map>
#include <optional>

#include "outputtable.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/fieldvalue.h"
#include "platform/geodatabase/filter.h"
#include "qiro/outputs/tablefacts.h"
#include "qiro/toolbase/newoutput.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// The positions in the array of values, in the order in which get_ParameterInfo declares them.
// This kOutput hides the one that marks a parameter as output, so both are written with the name
// of their enum.
enum Parameter { kFeatures, kField, kOutput };
using Counts = std::map<std::optional<String>, std::int32_t>;  // nothing for missing values

// Used twice, to describe the output before the run and to create it. write looks the columns up
// by these names.
constexpr ColumnInfo kColumns[] = {{L"VALUE", qiroFieldTypeString}, {L"FEATURES", qiroFieldTypeInteger}};

// Counts everything in memory first and writes the table afterwards. The map keeps its keys
// sorted, and a missing value sorts before every text, so it comes first in the messages and in
// the table.
class CountFeatures final : public Object<GPFunctionBase> {
 public:
  CountFeatures() : Object(L"CountFeatures", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
                       {L"field", L"Field", L"Field", kRequired, L"in_features"},
                       {L"out_table", L"Output Table", L"DETable", ParameterUse::kOutput}},
                      out);
  }

  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    proposeOutput(this, environments, values, Parameter::kOutput, kFeatures);
    // The columns do not depend on the input, so they can be shown before anything is chosen.
    describeTable(values, Parameter::kOutput, kColumns);
    return S_OK;
  }
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    // The -1 stands where a second input would be named, as Near does; this tool has none.
    TestInputNotOutput(create<IGPUtilities>(CLSID_GPUtilities).get(), values, values, kFeatures, -1,
                       Parameter::kOutput, messages);
    return S_OK;
  }

  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> features;
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;
    BString shownName, field;
    Counts counts;
    RETURN_IF_FAILED(UnpackGPValue(values, kFeatures, features.out()));
    // The filter carries what the layer itself leaves out. It may come back empty, which count
    // allows for.
    RETURN_IF_FAILED(DecodeTableView(features.get(), utilities.get(), table.out(), filter.out()));
    GetFieldNameValue(values, kField, shownName.out());
    GetTrueFieldname(features.get(), shownName, field.out());  // a layer may have names of its own
    // Begun before the first row is read and ended by done once the table is written. A return in
    // between skips done.
    Losses losses(datasetNameOf(query<IUnknown>(table).get()));
    RETURN_IF_FAILED(count(table.get(), filter.get(), field, cancel, counts));
    // A missing value and an empty text are different keys and get different words. Three rows
    // with oak and one without a value give "(none): 1" and then "oak: 3".
    for (const auto& [value, number] : counts)
      messages->AddMessage(String::formatted(L"%s: %d",
                                             !value             ? String(L"(none)")
                                             : value->IsEmpty() ? String(L"(empty)")
                                                                : *value,
                                             number));

    ComPtr<IGPValue> output;
    RETURN_IF_FAILED(UnpackGPValue(values, Parameter::kOutput, output.out()));
    // Begun only after the counting, so a count that fails or is cancelled has not touched the
    // output.
    NewOutput made(output.get(), DataKind::table, environments, messages);
    RETURN_IF_FAILED(made.begin());
    RETURN_IF_FAILED(write(counts, query<IDataElement>(made.draft()).get(), utilities.get()));
    losses.done();
    return made.keep();
  }

 private:
  // Only the field that counts is read.
  static HRESULT count(ITable* table, IQueryFilter* given, const wchar_t* field, ITrackCancel* cancel,
                       Counts& counts) {
    // A given filter is used itself and not copied: its condition stays in force, and the choice
    // of fields below changes the caller's object.
    const auto filter = given ? ComPtr<IQueryFilter>(given) : create<IQueryFilter>(CLSID_QueryFilter);
    std::int32_t index = -1;
    ComPtr<IFields> fields;
    ComPtr<IField> counted;
    ComPtr<ICursor> rows;
    ComPtr<IRow> row;
    // The position in the table's whole list of fields. It serves for the rows as well, although
    // only this one field is fetched.
    RETURN_IF_FAILED(table->FindField(field, &index));
    RETURN_IF_FAILED(table->get_Fields(fields.out()));
    RETURN_IF_FAILED(fields->get_Field(index, counted.out()));
    const bool isLarge = holdsLargeNumbers(counted.get());
    RETURN_IF_FAILED(filter->put_SubFields(field));
    // VARIANT_TRUE lets the cursor use the same row object again, so nothing of a row may be kept
    // beyond its pass. The map gets a text of its own.
    RETURN_IF_FAILED(table->Search(filter.get(), VARIANT_TRUE, rows.out()));
    HRESULT hr = S_OK;
    while ((hr = rows->NextRow(row.out())) == S_OK) {
      Variant value;
      RETURN_IF_FAILED(CheckTrackCancel(cancel, nullptr));
      RETURN_IF_FAILED(row->get_Value(index, value.out()));
      if (isLarge) makeWhole(value);  // a double would be written with an exponent
      // A key that is new starts at 0, so its first row makes it 1.
      ++counts[value.isEmpty() ? std::nullopt : std::optional(value.text())];
    }
    // The loop ends with S_FALSE behind the last row, which is no failure and becomes S_OK.
    return FAILED(hr) ? hr : S_OK;
  }

  // Without any counts the table is still created, with its columns and no rows.
  static HRESULT write(const Counts& counts, IDataElement* output, IGPUtilities* utilities) {
    ComPtr<ITable> table;
    RETURN_IF_FAILED(createTable(output, utilities, kColumns, table.out()));
    ComPtr<ICursor> cursor;
    ComPtr<IRowBuffer> row;
    std::int32_t value = -1, number = -1;
    RETURN_IF_FAILED(table->FindField(L"VALUE", &value));
    RETURN_IF_FAILED(table->FindField(L"FEATURES", &number));
    RETURN_IF_FAILED(table->Insert(VARIANT_TRUE, cursor.out()));
    // One buffer serves all rows. Both values are therefore set in each pass, a missing one
    // expressly as null; otherwise the text of the row before would be written again.
    RETURN_IF_FAILED(table->CreateRowBuffer(row.out()));
    for (const auto& [text, count] : counts) {
      Variant id;
      RETURN_IF_FAILED(row->put_Value(value, text ? Variant(*text) : Variant::null()));
      RETURN_IF_FAILED(row->put_Value(number, Variant(count)));
      RETURN_IF_FAILED(cursor->InsertRow(row.get(), id.out()));
    }
    // The cursor collects its rows, so a failure to write may show only here. That is why this
    // result is returned.
    return cursor->Flush();
  }
};

}  // namespace

ComPtr<IGPFunction> makeCountFeatures() { return make<CountFeatures>(); }

}  // namespace sample
