// Copy Features, Copy Rows, Append and Delete Features: tools whose work is done by the copy engine.
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/tableview.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/text/told.h"
#include "qiro/copying/copyfeatures.h"
#include "qiro/outputs/derivedoutputs.h"
#include "qiro/toolbase/newoutput.h"
#include "qiro/toolbase/parameters.h"
#include "toolbox.h"

namespace sample {
namespace {

// What every call of the engine needs beside its values.
struct Run {
  // Has its own initializer, so the callers name only the three members behind it. Those are plain
  // pointers that Run does not hold on to: a Run must not outlive the Execute that was given them.
  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ITrackCancel* cancel;
  IGPEnvironmentManager* environments;
  IGPMessages* messages;

  // The output is either the draft of a new dataset (copyToNew) or a target that exists already
  // (Append). Append leaves the kind to the default.
  HRESULT copy(IGPValue* input, IGPValue* output, qiroCopyOutputKind kind = qiroCopyToFeatureClass) const {
    return work(input, output, false, kind);
  }
  HRESULT remove(IGPValue* input) const { return work(input, nullptr, true, qiroCopyToFeatureClass); }

 private:
  // The one place with the long argument list of the engine. Copying and deleting differ here only
  // in the output, the flag and the kind.
  HRESULT work(IGPValue* input, IGPValue* output, bool deletes, qiroCopyOutputKind kind) const {
    return GPCopyDeleteFeaturesEx(utilities.get(), input, output, nullptr, deletes, false, kind, true,
                                  nullptr, nullptr, L"", -1, -1, -1, messages, environments, cancel, nullptr,
                                  nullptr);
  }
};

// A layer or table view of the same data with one condition more.
HRESULT addCondition(ComPtr<IGPValue>& input, const String& clause) {
  // Layers and table views have the same pair of methods for their condition but no type in common
  // here, so this takes either.
  const auto narrow = [&](const auto& rows) {
    // put_WhereClause replaces what is there. The layer's own condition is therefore read first
    // and joined with the new one; without that, Delete Features would reach rows that the layer
    // had left out.
    BString own;
    RETURN_IF_FAILED(rows->get_WhereClause(own.out()));
    return answer([&] {
      check(rows->put_WhereClause(String(bothConditions(std::wstring(own.view()), clause.str()))));
      // Set last, so that a condition that is refused leaves the caller with the value it had.
      input = query<IGPValue>(rows);
    });
  };
  // The condition goes to a copy and not to the object that input points to at the call.
  const auto copy = cloneOf(input);
  if (const auto layer = query<IGPFeatureLayer>(copy)) return narrow(layer);
  if (const auto view = query<IGPTableView>(copy)) return narrow(view);
  // A bare feature class has no condition of its own to extend, so it is put into a new layer
  // first. This test has to stand before the last case, which makes a table view of whatever is
  // left.
  if (const auto features = query<IDEFeatureClass>(copy)) {
    const auto layer = create<IGPFeatureLayer>(CLSID_GPFeatureLayer);
    RETURN_IF_FAILED(layer->putref_DEFeatureClass(features.get()));
    return narrow(layer);
  }
  const auto view = create<IGPTableView>(CLSID_GPTableView);
  RETURN_IF_FAILED(view->putref_DETable(query<IDETable>(copy).get()));
  return narrow(view);
}

// The first value with the condition that stands at a place, if there is one. It is no selection: others may change rows
// between that and the work.
HRESULT rowsToWorkOn(IArray* values, std::int32_t expression, ComPtr<IGPValue>& input) {
  // The expression is a position in the values: 1 in Delete Features, 2 in the two copying tools,
  // which come here by way of rowsToCopy. If no expression is given, the first value goes on as it
  // was unpacked.
  BString clause;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(values, 0, input.out()));
  return GPFunctionBase::GetBSTRValue(values, expression, clause.out()) ? addCondition(input, String(clause))
                                                                        : S_OK;
}

// Rows that came along with a call have no place that a layer could name, and nobody else changes them: those that
// fulfil the condition are taken out.
HRESULT rowsToCopy(IArray* values, std::int32_t expression, ComPtr<IGPValue>& input) {
  BString clause;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(values, 0, input.out()));
  const auto sent = told(query<IGPRecordSet>(input), &IGPRecordSet::get_RecordSet);
  // Without rows of its own the value is handled like any layer. With rows but no expression,
  // rowsToWorkOn just unpacks the value again and adds nothing, so that all the rows sent are
  // copied.
  if (!sent || !GPFunctionBase::GetBSTRValue(values, expression, clause.out()))
    return rowsToWorkOn(values, expression, input);
  return answer([&] {
    const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
    ComPtr<ITable> rows;
    // The expression works as a filter on the rows sent, and copyRecords puts those that pass it
    // into a record set of their own. The set that was sent is only read.
    check(filter->put_WhereClause(clause));
    check(sent->get_Table(rows.out()));
    const auto chosen = copyRecords(*rows, filter.get());
    // Asked of the rows that were sent. The answer selects the class of the new value: with shapes
    // it has to be the feature kind, without them the plain one.
    const bool hasShapes = told(sent, &IRecordSet::get_IsFeatureCollection) != VARIANT_FALSE;
    const auto value = create<IGPRecordSet>(hasShapes ? CLSID_GPFeatureRecordSetLayer : CLSID_GPRecordSet);
    check(value->putref_RecordSet(chosen.get()));
    input = query<IGPValue>(value);
  });
}

// The rows of the first value that fulfil the third one, into a new output, the second.
HRESULT copyToNew(IArray* values, DataKind kind, qiroCopyOutputKind copied, const Run& run) {
  // Counts on the order of parameters that Copy Features and Copy Rows share: 0 the input, 1 the
  // output, 2 the expression. Whoever moves one there has to change the numbers here.
  ComPtr<IGPValue> input, output;
  // The input is settled before the output is begun, so an expression that fails ends the call
  // with no draft made.
  RETURN_IF_FAILED(rowsToCopy(values, 2, input));
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(values, 1, output.out()));
  NewOutput made(output.get(), kind, run.environments, run.messages);
  RETURN_IF_FAILED(made.begin());
  // The engine writes into the draft and not into the output value itself. keep is reached only
  // when the copy has succeeded; each failure before it returns without it.
  RETURN_IF_FAILED(run.copy(input.get(), made.draft(), copied));
  return made.keep();
}

// Its work is done by copyToNew, as in Copy Rows. What it has beyond that tool is the look of its
// output ahead of the run and the hint for tables.
class CopyFeatures final : public Object<GPFunctionBase> {
 public:
  CopyFeatures() : Object(L"CopyFeatures", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
                       {L"out_features", L"Output Feature Class", L"DEFeatureClass", kOutput},
                       {L"where", L"Expression", L"GPSQLExpression", kOptional, L"in_features"}},
                      out);
  }
  // What the output will look like, for whoever builds on it before the tool has run.
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    // The last two numbers are the positions of the output and of the input that it is proposed
    // from.
    proposeOutput(this, environments, values, 1, 0);
    // Where nothing can be shown yet, the tests of the values say why.
    PopulateOutputDataElement(utilities.get(), environments, 0, -1, 1, values, GP_FIRST_INPUT_SCHEMA, {});
    return S_OK;
  }
  // The tool does not begin when its output would take the place of its input.
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    // Comes first, while the message at place 0 is still the one about the input that the method
    // looks for. The check behind it may add messages of its own.
    nameToolForTables(values, messages);
    return CheckOutputIsNotInput(values, 0, 1, messages);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    // The utilities are not named here, so the initializer in Run creates them for this call.
    return copyToNew(values, DataKind::features, qiroCopyToFeatureClass,
                     {.cancel = cancel, .environments = environments, .messages = messages});
  }

 private:
  // Who gives a table without shapes is told that he may not: here also what does it.
  static void nameToolForTables(IArray* values, IGPMessages* messages) {
    const KeptError quiet;
    VARIANT_BOOL isError = VARIANT_FALSE;
    ComPtr<IGPMessage> refusal;
    ComPtr<IGPValue> input;
    ComPtr<ITable> table;
    BString words;
    // The tests build on each other from left to right: there must be a message before it is asked
    // whether it is an error, and an input before it is decoded. The refusal stays as it is if it
    // is no error, if the input cannot be opened as a table, or if that table is a feature class
    // and was refused for another reason.
    if (FAILED(messages->get_Message(0, refusal.out())) || !refusal || FAILED(refusal->IsError(&isError)) ||
        !isError || FAILED(UnpackGPValue(values, 0, input.out())) || !input ||
        FAILED(DecodeTableView(input.get(), create<IGPUtilities>(CLSID_GPUtilities).get(), table.out(),
                               nullptr)) ||
        !table || query<IFeatureClass>(table))
      return;
    // The words of the refusal are kept and the hint is put behind them.
    refusal->get_Description(words.out());
    query<IGPMessageEdit>(refusal)->put_Description(
        (String(words.c_str()) + L" Copy Rows copies tables.").c_str());
  }
};

// The parameters stand in the same order as in Copy Features, since copyToNew reads them by
// position.
class CopyRows final : public Object<GPFunctionBase> {
 public:
  CopyRows() : Object(L"CopyRows", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_rows", L"Input Rows", L"GPTableView"},
                       {L"out_table", L"Output Table", L"DETable", kOutput},
                       {L"where", L"Expression", L"GPSQLExpression", kOptional, L"in_rows"}},
                      out);
  }
  HRESULT UpdateParameters(IArray* values, IGPEnvironmentManager* environments) override {
    // Proposes the output alone; unlike Copy Features it does not fill in what the output will
    // look like.
    proposeOutput(this, environments, values, 1, 0);
    return S_OK;
  }
  HRESULT UpdateMessages(IArray* values, IGPEnvironmentManager*, IGPMessages* messages) override {
    return CheckOutputIsNotInput(values, 0, 1, messages);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    // The two kinds belong together: the first says what sort of draft is made, the second what
    // the engine writes into it.
    return copyToNew(values, DataKind::table, qiroCopyToTable,
                     {.cancel = cancel, .environments = environments, .messages = messages});
  }
};

// Writes straight into features that exist. There is no draft here and no keep, so what the engine
// has done to the target stands when the call returns.
class Append final : public Object<GPFunctionBase> {
 public:
  Append() : Object(L"Append", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    // The target is declared like the input and not as an output, because it has to be there
    // before the tool runs.
    return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
                       {L"target", L"Target Features", L"GPFeatureLayer"}},
                      out);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const Run run{.cancel = cancel, .environments = environments, .messages = messages};
    ComPtr<IGPValue> input, target;
    RETURN_IF_FAILED(UnpackGPValue(values, 0, input.out()));
    RETURN_IF_FAILED(UnpackGPValue(values, 1, target.out()));
    return run.copy(input.get(), target.get());
  }
};

// There is no output, so the expression stands at place 1 and not at 2 as in the copying tools.
class DeleteFeatures final : public Object<GPFunctionBase> {
 public:
  DeleteFeatures() : Object(L"DeleteFeatures", CLSID_SampleToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_features", L"Input Features", L"GPFeatureLayer"},
                       {L"where", L"Expression", L"GPSQLExpression", kOptional, L"in_features"}},
                      out);
  }
  HRESULT Execute(IArray* values, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const Run run{.cancel = cancel, .environments = environments, .messages = messages};
    ComPtr<IGPValue> input;
    // Not rowsToCopy: that one would put a filtered copy in place of rows sent along with the
    // call, and the deletion would then work on the copy.
    RETURN_IF_FAILED(rowsToWorkOn(values, 1, input));
    return run.remove(input.get());
  }
};

}  // namespace

// The classes above are hidden in the unnamed namespace; these four functions are the way to get
// at them from other files.
ComPtr<IGPFunction> makeCopyFeatures() { return make<CopyFeatures>(); }
ComPtr<IGPFunction> makeCopyRows() { return make<CopyRows>(); }
ComPtr<IGPFunction> makeAppend() { return make<Append>(); }
ComPtr<IGPFunction> makeDeleteFeatures() { return make<DeleteFeatures>(); }

}  // namespace sample
