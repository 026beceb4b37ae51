// The road of a copy: from a tool's values to open tables, through the rows, and back to what the user is
// left with.
#include "qiro/copying/copyfeatures.h"

#include <functional>
#include <map>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/inventory.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/valuetext.h"
#include "platform/raster/rastercatalog.h"
#include "platform/text/errortext.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/selections.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/copying/copyrows.h"
#include "src/copying/deleterows.h"
#include "src/copying/governingfields.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/placeofvalue.h"

namespace qiro {
namespace {

// The arguments of GPCopyDeleteFeaturesEx.
struct CopyDeleteCall {
  IGPUtilities* utilities;
  IGPValue* input;
  IUnknown* output;
  const wchar_t* subtypeName;
  bool deleteRows;
  bool editing;
  std::int32_t outputKind;
  bool checkInputOutput;
  ISelectionSet* selection;
  IGPFieldInfo* fieldInfo;
  const wchar_t* keyword;
  double grid1, grid2, grid3;
  IGPMessages* messages;
  IGPEnvironmentManager* environments;
  ITrackCancel* cancel;
  IStepProgressor* progressor;
  IPropertySet* options;
};

constexpr HRESULT kReadOnly = detail::code(0x80040551);
enum : std::int32_t {
  kNoOutput = 210,
  kNoLayerOrTable = 229,
  kInputIsReadOnly = 381,
  kOtherOutput = 433,
  kSameOutput = 572,
  kOtherKind = 573
};

bool isWritable(ITable* table) {
  VARIANT_BOOL can = VARIANT_TRUE;
  if (const auto permission = query<ITableWritePermission>(table))
    permission->get_CanWrite(&can);
  else if (const auto edit = query<IDatasetEdit>(table))
    edit->CanEdit(&can);
  return can != VARIANT_FALSE;
}

bool isCatalog(const ComPtr<ITable>& table) { return query<IRasterCatalog>(table) != nullptr; }

// The three things that a call may ask for, and the steps that they share.
class CopyDelete {
 public:
  explicit CopyDelete(const CopyDeleteCall& call)
      : call_(call),
        outputValue_(query<IGPValue>(call.output)),
        errors_(query<IGPErrorService>(call.utilities)) {}
  ~CopyDelete() {
    endEditing();
    making_ = {};
  }

  HRESULT run();

 private:
  bool isSaidBy(ComPtr<IQueryFilter>& filter) const;
  HRESULT copyChosen();
  HRESULT deleteRows();
  HRESULT writeOtherRows();
  CopyTask taskFor(IStepProgressor* progressor) const;

  String inputName() const;
  HRESULT openInput();
  HRESULT findOutput();
  HRESULT checkPair();
  bool isOutputInput() const;
  HRESULT openOutput();
  HRESULT failWithReason(std::int32_t code, const String& name, HRESULT result);
  HRESULT startOutput(const String& path);
  HRESULT createOutput(const String& path, IArray* inputs, IArray* infos);
  void offerBelongings();
  NameInCopy nameInOutput() const;
  std::vector<std::wstring> fieldsLeftOut() const;
  HRESULT mapOutput(IArray* inputs, IArray* infos);
  HRESULT startEditing();
  HRESULT endEditing();
  void chooseSubtype();
  void addDescriptions();
  HRESULT changeRows(const std::function<HRESULT(IStepProgressor*)>& change);
  ComPtr<IStepProgressor> newProgressor() const;
  HRESULT finish(HRESULT result);

  HRESULT fail(std::int32_t code, HRESULT result) {
    if (errors_) errors_->AddByCode(qiroGPMessageTypeError, code, call_.messages);
    return result;
  }
  HRESULT fail(std::int32_t code, const String& insert, HRESULT result) {
    if (errors_) errors_->AddWithInsert(qiroGPMessageTypeError, code, insert, call_.messages);
    return result;
  }

  const CopyDeleteCall& call_;
  ComPtr<IGPValue> outputValue_;
  ComPtr<IGPErrorService> errors_;
  ComPtr<ITable> input_;
  ComPtr<IQueryFilter> filter_;
  ComPtr<IGPFieldInfo> fieldsOfInput_, fields_;
  ComPtr<ITable> output_;
  bool outputExists_ = false;
  bool created_ = false;
  // A new output and its rows come together or not at all, also when the process or the server dies.
  Transaction making_;
  BaseArray<FieldMapObject*> records_;
  AutoCleanupFieldMapObject cleanup_{records_};
  ComPtr<IWorkspaceEdit> edited_;
  std::optional<Losses> losses_;
  std::optional<Inventory> belongings_;  // of the input, for an output that is new
  std::map<String, std::wstring, LessNoCase> namesInOutput_;
  bool startedEditing_ = false;
  bool hasSubtype_ = false;
  std::int32_t subtypeCode_ = 0;
};

HRESULT CopyDelete::run() {
  RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(call_.cancel, call_.messages));
  RETURN_IF_FAILED(openInput());
  if (!call_.deleteRows)
    losses_.emplace(datasetNameOf(input_.get()), warningsTo(call_.messages), notesTo(call_.messages));
  RETURN_IF_FAILED(findOutput());
  RETURN_IF_FAILED(checkPair());
  if (!call_.deleteRows) return copyChosen();
  const bool isInPlace = !call_.output || isOutputInput();
  return isInPlace ? deleteRows() : writeOtherRows();
}

// Whether a filter says which rows are meant. Where it does nothing is selected before: others may write the rows anew
// until they are read.
bool CopyDelete::isSaidBy(ComPtr<IQueryFilter>& filter) const {
  filter = filter_;
  if (HasSelection(input_.get(), filter_.get())) return false;
  const auto extent = givenExtentFor(call_.environments, input_.get());
  const auto features = query<IFeatureClass>(input_);
  if (!extent || !features) return true;
  VARIANT_BOOL isNowhere = VARIANT_FALSE;  // then no row is meant, and a filter would find all
  check(query<IGeometry>(extent)->IsEmpty(&isNowhere));
  if (call_.selection || isNowhere) return false;
  check(UpdateQueryFilterByAOI(features.get(), filter_.get(), call_.environments, filter.out()));
  return true;
}

// To an output that is new, or to the end of one that is there.
HRESULT CopyDelete::copyChosen() {
  fields_ = governingFields({fieldsOfInput_, call_.fieldInfo, outputExists_}, input_.get());
  RETURN_IF_FAILED(openOutput());
  return finish(changeRows([&](IStepProgressor* progressor) {
    ComPtr<IQueryFilter> rows;
    bool selects = false;
    RETURN_IF_FAILED(answer([&] { selects = !isSaidBy(rows); }));
    addDescriptions();
    CopyTask task = taskFor(progressor);
    task.filter = rows.get();
    task.hasSubtype = hasSubtype_, task.subtypeCode = subtypeCode_;
    task.editing = call_.editing;
    return CopyChosenRows(selects ? call_.input : nullptr, task);
  }));
}

HRESULT CopyDelete::deleteRows() {
  return finish(changeRows([&](IStepProgressor* progressor) {
    return GPPerformDelete(call_.input, input_.get(), call_.selection, nullptr, records_, call_.messages,
                           call_.environments, call_.cancel, progressor);
  }));
}

CopyTask CopyDelete::taskFor(IStepProgressor* progressor) const {
  return {.input = input_.get(),
          .selection = call_.selection,
          .filter = nullptr,
          .output = output_.get(),
          .records = records_,
          .messages = call_.messages,
          .environments = call_.environments,
          .cancel = call_.cancel,
          .progressor = progressor,
          .isNewOutput = created_};
}

// Those that a deletion would leave go to the output, and the input stays as it is.
HRESULT CopyDelete::writeOtherRows() {
  fields_ = governingFields({fieldsOfInput_, call_.fieldInfo, false}, input_.get());
  RETURN_IF_FAILED(openOutput());
  return finish(changeRows([&](IStepProgressor* progressor) {
    addDescriptions();
    return CopyOtherRows(call_.input, taskFor(progressor));
  }));
}

// A layer that a tool has made for a condition has no name of its own.
String CopyDelete::inputName() const {
  const String name = textOf(call_.input);
  return name.IsEmpty() ? Place::of(firstTableOf(input_.get()).get()).path() : name;
}

// The value is decoded once: as features where it has them, else as a table.
HRESULT CopyDelete::openInput() {
  ComPtr<IFeatureClass> features;
  const auto decodeFeatures = [&] {
    const KeptError kept;  // a table is no failure
    return GPFunctionBase::DecodeFeatureLayerWithMapping(call_.input, call_.utilities, features.out(),
                                                         filter_.out(), fieldsOfInput_.out());
  };
  if (SUCCEEDED(decodeFeatures())) {
    input_ = query<ITable>(features);
  } else if (const HRESULT decoded = GPFunctionBase::DecodeTableViewWithMapping(
                 call_.input, call_.utilities, input_.out(), filter_.out(), fieldsOfInput_.out());
             FAILED(decoded)) {
    return failWithReason(kNoLayerOrTable, textOf(call_.input), decoded);
  }
  if ((!call_.deleteRows && !call_.editing) || isWritable(firstTableOf(input_.get()).get())) return S_OK;
  return call_.messages ? fail(kInputIsReadOnly, inputName(), kReadOnly) : kReadOnly;
}

HRESULT CopyDelete::findOutput() {
  if (!call_.output) return S_OK;
  output_ = firstTableOf(query<ITable>(call_.output).get());
  outputExists_ = output_ != nullptr;
  if (output_) return S_OK;
  if (!outputValue_) return E_FAIL;
  VARIANT_BOOL exists = VARIANT_FALSE;
  RETURN_IF_FAILED(call_.utilities->Exists(outputValue_.get(), &exists));
  outputExists_ = exists != VARIANT_FALSE;
  // A layer shows data that was there, and is no name for some that is to be made.
  if (!exists && layerObjectOf(outputValue_.get()))
    return fail(kNoLayerOrTable, textOf(outputValue_.get()), E_FAIL);
  if (!exists) return S_OK;
  RETURN_IF_FAILED(call_.utilities->DecodeTableView(outputValue_.get(), output_.out(), nullptr));
  output_ = firstTableOf(output_.get());  // a join is read, never written
  return S_OK;
}

// Also where each was opened by a login of its own.
bool CopyDelete::isOutputInput() const {
  const auto input = firstTableOf(input_.get());
  if (isSameObject(input, output_)) return true;
  const Place place = Place::of(input.get());
  return place && output_ && place == Place::of(output_.get());
}

HRESULT CopyDelete::checkPair() {
  if (!call_.checkInputOutput || !outputExists_) return S_OK;
  const bool same = isOutputInput();
  if (same && !call_.deleteRows) return fail(kSameOutput, E_FAIL);
  if (!same && call_.deleteRows) return fail(kOtherOutput, E_FAIL);
  const bool intoFeatures = query<IFeatureClass>(output_) && !query<IFeatureClass>(input_);
  return intoFeatures || isCatalog(input_) != isCatalog(output_) ? fail(kOtherKind, E_FAIL) : S_OK;
}

HRESULT CopyDelete::openOutput() {
  const auto inputs = create<IArray>(CLSID_Array), infos = create<IArray>(CLSID_Array);
  if (!inputs || !infos) return E_FAIL;
  inputs->Add(input_.get());
  if (fields_) infos->Add(fields_.get());
  const String name = textOf(outputValue_ ? outputValue_.get() : call_.input);
  // Rows that a plain table takes in place of features would lose their shapes.
  const bool ofFeatures = query<IFeatureClass>(input_) && (!outputExists_ || query<IFeatureClass>(output_));
  const bool fits = call_.outputKind == qiroCopyToTable ||
                    (call_.outputKind == qiroCopyToFeatureClass && ofFeatures) ||
                    (call_.outputKind == qiroCopyToRasterCatalog && isCatalog(input_));
  if (!fits) return fail(kNoOutput, name, E_FAIL);
  const HRESULT opened =
      outputExists_ ? mapOutput(inputs.get(), infos.get()) : createOutput(name, inputs.get(), infos.get());
  return FAILED(opened) ? failWithReason(kNoOutput, name, opened) : S_OK;
}

// The reason stands beside the advice: a name that is refused needs another one, no free disk.
HRESULT CopyDelete::failWithReason(std::int32_t code, const String& name, HRESULT result) {
  if (result == E_ABORT) return result;  // by the user
  const String text = call_.messages ? takeErrorText() : String();
  fail(code, name, result);
  if (!text.IsEmpty()) call_.messages->AddError(result, text);
  return result;
}

HRESULT CopyDelete::mapOutput(IArray* inputs, IArray* infos) {
  return GPFunctionBase::AssignMappingToOutput(call_.utilities, call_.outputKind,
                                               query<IDataset>(output_).get(), GP_FIELD_MAPPING, inputs,
                                               infos, nullptr, nullptr, records_);
}

HRESULT CopyDelete::startOutput(const String& path) {
  ComPtr<IName> name;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(call_.utilities->MakeTableName(path, name.out()));
  const auto datasetName = query<IDatasetName>(name);
  if (!datasetName) return E_FAIL;
  RETURN_IF_FAILED(outputs::openWorkspaceOf(datasetName.get(), workspace));
  return answer([&] { making_ = Transaction(workspace.get()); });
}

HRESULT CopyDelete::createOutput(const String& path, IArray* inputs, IArray* infos) {
  RETURN_IF_FAILED(answer([&] { belongings_.emplace(*input_); }));
  RETURN_IF_FAILED(startOutput(path));
  if (call_.outputKind == qiroCopyToRasterCatalog) {
    ComPtr<IRasterCatalog> catalog;
    RETURN_IF_FAILED(GPFunctionBase::CreateRasterCatalogFromString(
        call_.utilities, path, GP_FIELD_MAPPING, inputs, catalog.out(), call_.environments, records_,
        call_.keyword, call_.grid1, call_.grid2, call_.grid3));
    output_ = query<ITable>(catalog);
  } else if (call_.outputKind == qiroCopyToTable) {
    RETURN_IF_FAILED(GPFunctionBase::CreateTableFromStringWithMapping(
        call_.utilities, path, GP_FIELD_MAPPING, 0, nullptr, inputs, infos, nullptr, nullptr, nullptr,
        output_.out(), call_.environments, records_, call_.keyword));
  } else {
    ComPtr<IFeatureClass> features;
    qiroFeatureType type = qiroFTSimple;
    query<IFeatureClass>(input_)->get_FeatureType(&type);
    RETURN_IF_FAILED(GPFunctionBase::CreateFeatureClassFromStringWithMapping(
        call_.utilities, path, GP_FIELD_MAPPING, 0, nullptr, inputs, infos, nullptr, nullptr, nullptr,
        features.out(), static_cast<qiroGeometryType>(0), type, call_.environments, records_, call_.keyword,
        call_.grid1, call_.grid2, call_.grid3, true, nullptr));
    output_ = query<ITable>(features);
  }
  created_ = output_ != nullptr;
  return created_ ? answer([&] { offerBelongings(); }) : E_FAIL;
}

// Fields of the input by the records: one that several share, or that takes parts, is no copy of any.
void CopyDelete::offerBelongings() {
  const auto fields = outputs::fieldsOf(output_.get());
  for (const FieldMapObject* record : records_) {
    ComPtr<IField> field;
    if (record->outputFieldIndex < 0 || record->startTextPosition >= 0 ||
        FAILED(fields->get_Field(record->outputFieldIndex, field.out())))
      continue;
    namesInOutput_.emplace(record->sourceFieldName, outputs::nameOf(field).view());
  }
  Losses::missing(fieldsLeftOut());
  belongings_->offerTo(*output_, nameInOutput());
}

// Fields that the output has no room for. Those that the layer hides were not wanted.
std::vector<std::wstring> CopyDelete::fieldsLeftOut() const {
  std::vector<std::wstring> missing;
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  if (fields_ || FAILED(input_->get_Fields(fields.out())) || FAILED(fields->get_FieldCount(&count)))
    return {};
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    qiroFieldType type = qiroFieldTypeOID;
    check(fields->get_Field(i, field.out()));
    check(field->get_Type(&type));
    const String name = outputs::nameOf(field);
    if ((type == qiroFieldTypeBlob || type == qiroFieldTypeXML) && !namesInOutput_.contains(name))
      missing.push_back(L"the field '" + name.str() + L"'");
  }
  return missing;
}

NameInCopy CopyDelete::nameInOutput() const {
  return [this](const std::wstring& field) {
    const auto name = namesInOutput_.find(String(field));
    return name == namesInOutput_.end() ? std::wstring() : name->second;
  };
}

// A session for outputs that can only be written in one, unless the caller has its own.
HRESULT CopyDelete::startEditing() {
  if (call_.editing) return chooseSubtype(), S_OK;
  VARIANT_BOOL needed = VARIANT_FALSE, editing = VARIANT_FALSE;
  const auto question = query<IClassInformation>(output_) ? query<IClassEditQuestion>(output_) : nullptr;
  if (!question || FAILED(question->get_RequiresSessionForWrites(&needed)) || !needed) return S_OK;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(query<IDataset>(output_)->get_Workspace(workspace.out()));
  const auto edit = query<IWorkspaceEdit>(workspace);
  if (!edit) return S_OK;
  edit->IsBeingEdited(&editing);
  if (!editing) RETURN_IF_FAILED(edit->StartEditing(VARIANT_FALSE));
  if (const HRESULT started = edit->StartEditOperation(); FAILED(started)) {
    if (!editing) edit->StopEditing(VARIANT_FALSE);
    return started;
  }
  edited_ = edit;
  startedEditing_ = !editing;
  return S_OK;
}

HRESULT CopyDelete::endEditing() {
  const auto edit = std::exchange(edited_, nullptr);
  if (!edit) return S_OK;
  const HRESULT stopped = edit->StopEditOperation();
  const HRESULT saved = startedEditing_ ? edit->StopEditing(VARIANT_TRUE) : S_OK;
  return FAILED(stopped) ? stopped : saved;
}

void CopyDelete::chooseSubtype() {
  const auto subtypes = query<ISubtypes>(output_);
  VARIANT_BOOL has = VARIANT_FALSE;
  BString field, name;
  ComPtr<IEnumSubtype> all;
  const String wanted(call_.subtypeName);
  if (!subtypes || wanted.IsEmpty() || FAILED(subtypes->get_HasSubtype(&has)) || !has) return;
  hasSubtype_ = true;
  subtypes->get_DefaultSubtypeCode(&subtypeCode_);
  subtypes->get_SubtypeFieldName(field.out());
  if (field.IsEmpty() || FAILED(subtypes->get_Subtypes(all.out()))) return;
  for (std::int32_t code = 0; all->Next(&code, name.out()) == S_OK;) {
    if (name.CompareNoCase(wanted) == 0) {
      subtypeCode_ = code;
      return;
    }
  }
}

// Fields that are there for the words behind coded values, "d_" and the name of the field itself.
void CopyDelete::addDescriptions() {
  if (!call_.options || !output_) return;
  std::vector<std::pair<FieldMapObject*, ComPtr<IDomain>>> described;
  const auto names = create<IFieldsEdit>(CLSID_Fields);
  for (FieldMapObject* record : records_) {
    Variant domain;
    if (FAILED(call_.options->GetProperty(record->sourceFieldName, domain.out()))) continue;
    const auto field = create<IFieldEdit>(CLSID_Field);
    if (!names || !field) return;
    field->put_Type(qiroFieldTypeString);
    field->put_Name(L"d_" + record->outputFieldName);
    names->AddField(query<IField>(field).get());
    described.emplace_back(record, query<IDomain>(domain.object()));
  }
  const auto checker = create<IFieldChecker>(CLSID_FieldChecker);
  ComPtr<IWorkspace> workspace;
  ComPtr<IFields> fixed;
  if (const auto dataset = query<IDataset>(output_)) dataset->get_Workspace(workspace.out());
  if (checker) {
    checker->putref_ValidateWorkspace(workspace.get());
    checker->Validate(query<IFields>(names).get(), nullptr, fixed.out());
  }
  if (!fixed) fixed = query<IFields>(names);
  for (std::size_t i = 0; i < described.size(); ++i) {
    auto& [record, domain] = described[i];
    ComPtr<IField> field;
    BString name;
    if (FAILED(fixed->get_Field(static_cast<std::int32_t>(i), field.out()))) continue;
    field->get_Name(name.out());
    output_->FindField(name, &record->descriptionFieldIndex);
    record->descriptionDomain = domain;
    record->descriptionSubtypes = query<ISubtypes>(input_);
  }
}

// Within a session where the output needs one. A new output also gets what belongs to all of its rows.
HRESULT CopyDelete::changeRows(const std::function<HRESULT(IStepProgressor*)>& change) {
  RETURN_IF_FAILED(GPFunctionBase::CheckTrackCancel(call_.cancel, call_.messages));
  RETURN_IF_FAILED(startEditing());
  const auto own = call_.progressor ? nullptr : newProgressor();
  const HRESULT changed = change(own ? own.get() : call_.progressor);
  if (own) own->Hide();
  RETURN_IF_FAILED(changed);
  return belongings_ ? answer([&] { belongings_->offerIndexesTo(*output_, nameInOutput()); }) : S_OK;
}

ComPtr<IStepProgressor> CopyDelete::newProgressor() const {
  ComPtr<IStepProgressor> progressor;
  std::int32_t chosen = 0;
  if (!call_.deleteRows && call_.selection && SUCCEEDED(call_.selection->get_Count(&chosen)))
    GetStepProgressor(call_.cancel, chosen, progressor.out());
  else
    GetTableProgressor(call_.cancel, input_.get(), filter_.get(), call_.environments, progressor.out());
  return progressor;
}

// What could not be saved is no success, and half an output is none.
HRESULT CopyDelete::finish(HRESULT result) {
  const HRESULT saved = endEditing();
  if (SUCCEEDED(result) && FAILED(saved)) result = saved;
  const bool isUndone = making_.isOpen();
  if (SUCCEEDED(result)) result = answer([&] { making_.commit(); });
  making_ = {};
  if (SUCCEEDED(result) && losses_) losses_->done();
  if (FAILED(result) && created_ && !isUndone) DeleteOutputButKeepErrors(query<IDataset>(output_).get());
  return result;
}

}  // namespace

HRESULT CheckOutputIsNotInput(IArray* values, std::int32_t input, std::int32_t output,
                              IGPMessages* messages) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto errors = query<IGPErrorService>(utilities);
  ComPtr<IGPValue> from, to;
  if (!errors) return E_FAIL;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(values, input, from.out()));
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(values, output, to.out()));
  // What is not there, or not yet, is the matter of other tests.
  const Place target = placeOfValue(*utilities, to.get());
  if (!target.existing() || placeOfInput(*utilities, from.get()) != target) return S_OK;
  return errors->ReplaceByCode(qiroGPMessageTypeError, kSameOutput, output, messages);
}

void DeleteOutputButKeepErrors(IDataset* dataset) {
  if (!dataset) return;
  const KeptError first;
  dataset->Delete();
}

HRESULT GPCopyDeleteFeaturesEx(IGPUtilities* utilities, IGPValue* input, IUnknown* output,
                               const wchar_t* subtypeName, bool deleteRows, bool editing,
                               std::int32_t outputKind, bool checkInputOutput, ISelectionSet* selection,
                               IGPFieldInfo* fieldInfo, const wchar_t* keyword, double grid1, double grid2,
                               double grid3, IGPMessages* messages, IGPEnvironmentManager* environments,
                               ITrackCancel* cancel, IStepProgressor* progressor, IPropertySet* options) {
  if (!input || (!output && !deleteRows)) return E_FAIL;
  if (!utilities) return E_POINTER;
  const CopyDeleteCall call{
      utilities,        input,        output,    subtypeName, deleteRows, editing, outputKind,
      checkInputOutput, selection,    fieldInfo, keyword,     grid1,      grid2,   grid3,
      messages,         environments, cancel,    progressor,  options};
  return CopyDelete(call).run();
}

HRESULT GPCopyDeleteFeatures(IGPUtilities* utilities, IGPValue* input, IGPValue* output, bool deleteRows,
                             bool editing, std::int32_t outputKind, const wchar_t* keyword, double grid1,
                             double grid2, double grid3, IGPMessages* messages,
                             IGPEnvironmentManager* environments, ITrackCancel* cancel) {
  return GPCopyDeleteFeaturesEx(utilities, input, output, nullptr, deleteRows, editing, outputKind, true,
                                nullptr, nullptr, keyword, grid1, grid2, grid3, messages, environments,
                                cancel, nullptr, nullptr);
}

}  // namespace qiro
