// Testing the values of a tool against its parameters, with the standard messages. Lists are tested member by
// member and tables cell by cell, so that the message names what does not fit.
#include <algorithm>

#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/faults.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/meantvalue.h"
#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/choices.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/ownwords.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

bool isError(IGPMessage* message) { return told(message, &IGPMessage::IsError); }

String labelOf(IGPParameter* parameter) {
  BString label;
  if (FAILED(parameter->get_DisplayName(label.out())) || label.IsEmpty()) parameter->get_Name(label.out());
  return label.c_str();
}

bool fitsDomain(IGPDomain* domain, IGPValue* value) {
  ComPtr<IGPMessage> message;
  return !domain ||
         (answer([&] { return domain->MemberOf(value, message.out()); }) == S_OK && !isError(message.get()));
}

// Whether a value describes its data already, as those do that were made from existing data.
bool isDescribed(IGPValue* value) { return told(elementIn(value), &IDataElement::get_FullPropsRetrieved); }

// The value of the first parameter that this one depends on.
ComPtr<IGPValue> valueOfDependency(IGPParameter* parameter, IArray* parameters, IArray* values) {
  ComPtr<IEnumBSTR> names;
  BString wanted;
  ComPtr<IGPValue> value;
  if (FAILED(parameter->get_ParameterDependencies(names.out())) || !names) return nullptr;
  if (names->Next(wanted.out()) != S_OK) return nullptr;
  std::int32_t index = 0;
  for (const auto& other : elementsOf<IGPParameter>(parameters)) {
    BString name;
    if (other && SUCCEEDED(other->get_Name(name.out())) && String(name.c_str()).CompareNoCase(wanted) == 0) {
      GPFunctionBase::UnpackGPValue(values, index, value.out());
      return value;
    }
    ++index;
  }
  return nullptr;
}

// A tool that has no use for a parameter now may say so at the one that holds the value: whatever is in it does no harm.
bool isSwitchedOff(IGPParameter& parameter, IUnknown* element) {
  const auto holder = query<IGPParameter>(element);
  return !told(&parameter, &IGPParameter::get_Enabled) ||
         (holder && !told(holder, &IGPParameter::get_Enabled));
}

constexpr wchar_t kForeignFormat[] =
    L"Files of this format are not read: convert them to a GeoPackage or a shapefile.";

// The tests of one parameter. The first fault is kept in the message.
class ParameterTest {
 public:
  ParameterTest(GPUtilities& utilities, IGPParameter& parameter, IGPEnvironmentManager* environments,
                IGPMessage& message)
      : utilities_(utilities),
        parameter_(parameter),
        environments_(environments),
        message_(message),
        isOutput_(qiro::isOutput(&parameter)) {}

  bool isOutput() const { return isOutput_; }
  // What a model will have made by then does not exist yet.
  bool checksData = true;
  // Where the fields of field parameters come from; null when nobody says.
  ComPtr<IGPValue> fieldSource;
  // Where other outputs of the call will lie: there the later one would replace the earlier one.
  std::vector<Place>* outputs = nullptr;

  void run(IGPValue* given) {
    qiroGPParameterType need = qiroGPParameterTypeRequired;
    ComPtr<IGPDataType> type;
    ComPtr<IGPDomain> domain;
    parameter_.get_ParameterType(&need);
    parameter_.get_DataType(type.out());
    parameter_.get_Domain(domain.out());
    if (need == qiroGPParameterTypeDerived) return;
    const auto meant = meantValue(&parameter_, given, environments_);
    if (isFilled(meant.get())) return test(type.get(), domain.get(), meant.get());
    // Not empty, but a set of records whose rows were not found.
    if (const String text = textOf(meant.get()); !text.IsEmpty() && checksData && !isOutput_)
      return setError(&message_, kDoesNotExist, text);
    if (need == qiroGPParameterTypeRequired) setError(&message_, kNeedsValue, labelOf(&parameter_));
  }

 private:
  void test(IGPDataType* type, IGPDomain* domain, IGPValue* value) {
    if (isError(&message_) || !isFilled(value)) return;
    if (const auto list = query<IGPMultiValueType>(type)) return testList(*list, domain, value);
    if (const auto table = query<IGPValueTableType>(type)) return testTable(*table, type, domain, value);
    if (!acceptsValue(type, value)) return refuseType(type, value);
    if (isData(type, value)) return testData(type, domain, value);
    // Mappings and definitions say what new fields are like.
    const bool namesFields =
        query<IGPFieldType>(type) && !query<IGPFieldMapping>(value) && !query<IGPFieldsValue>(value);
    const bool choseField = query<IGPCompositeDataType>(type) && query<IGPField>(value);
    if ((namesFields || choseField) && fieldSource) return testFields(domain, value);
    if (!isOutput_ && !fitsDomain(domain, value) && !isChoiceFilledIn(domain, value))
      refuseMember(domain, value, textOf(value));
  }

  // "%packageWorkspace%/north.txt" among the choices: the value has its whole path by now.
  bool isChoiceFilledIn(IGPDomain* domain, IGPValue* value) const {
    const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
    const auto variables = query<IGPVariableManager>(environments_);
    return variables && std::ranges::any_of(choicesIn(domain), [&](const ComPtr<IGPValue>& choice) {
             const String text = textOf(choice.get());
             BString filledIn;
             return text.Find(L'%') >= 0 &&
                    SUCCEEDED(expander->Expand(text, variables.get(), filledIn.out())) &&
                    textOf(value).CompareNoCase(filledIn) == 0;
           });
  }

  // Where data or a number may be given, a number is not looked for on the disk. Texts name data, unless the
  // parameter takes texts as well.
  bool isData(IGPDataType* type, IGPValue* value) {
    ComPtr<IGPDataType> own;
    value->get_DataType(own.out());
    if (!namesData(type) || namesData(own.get())) return namesData(type);
    if (!query<IGPString>(value)) return false;
    const auto choice = query<IGPCompositeDataType>(type);
    for (const ComPtr<IGPDataType>& member : elementsOf(choice)) {
      if (!namesData(member.get()) && acceptsValue(member.get(), value)) return false;
    }
    return true;
  }

  void testList(IGPMultiValueType& type, IGPDomain* domain, IGPValue* value) {
    ComPtr<IGPDataType> member;
    type.get_MemberDataType(member.out());
    for (const ValuePart& part : membersOf(value)) test(member.get(), domain, part.value.get());
  }

  // Fields of a record belong to the data that stands before them in it.
  void testTable(IGPValueTableType& type, IGPDataType* own, IGPDomain* domain, IGPValue* value) {
    const auto table = query<IGPValueTable>(value);
    std::int32_t columns = 0, width = 0, height = 0;
    check(type.get_Count(&columns));
    if (!table) return refuseType(own);
    check(table->get_DataTypeCount(&width)), check(table->get_RecordCount(&height));
    if (width != columns) return refuseType(own);
    const ComPtr<IGPValue> outerSource = fieldSource;
    for (std::int32_t record = 0; record < height; ++record) {
      fieldSource = outerSource;
      for (std::int32_t column = 0; column < width; ++column) {
        ComPtr<IGPDataType> cellType;
        ComPtr<IGPValue> cell;
        check(type.get_DataType(column, cellType.out()));
        table->GetValue(record, column, cell.out());  // none where the record is shorter
        test(cellType.get(), partOf(domain, column).get(), cell.get());
        if (namesData(cellType.get()) && isFilled(cell.get())) fieldSource = cell;
      }
    }
    fieldSource = outerSource;
  }

  void testData(IGPDataType* type, IGPDomain* domain, IGPValue* value) {
    const String text = textOf(value);
    if (isOutput_) {
      VARIANT_BOOL exists = VARIANT_FALSE, overwrite = VARIANT_TRUE;
      if (const auto settings = query<IGPEnvironmentManagerSettings>(environments_))
        settings->get_OverwriteOutput(&overwrite);
      if (checksData && !overwrite) utilities_.Exists(value, &exists);
      if (exists) return setError(&message_, kExistsAlready, text);
      if (checksData && query<IDataElement>(value)) testPlace(type, *value);
      return;
    }
    ComPtr<IGPValue> data(value);
    if (checksData) {
      data = existingData(value);
      if (!data) return refuseMissing(text);
      if (!isOfKind(type, data.get(), value)) {
        if (query<IDEFile>(data) && wantsRows(type))
          return setError(&message_, kCannotBeOpened, text, String(kForeignFormat));
        refuseType(type);
        if (query<IDEWorkspace>(data) && wantsRows(type))
          nameTables(&message_, Place::at(text, currentWorkspace()), wantsShapes(type));
        return;
      }
    }
    if (!fitsDomain(domain, data.get())) refuseMember(domain, data.get(), text);
  }

  void refuseMissing(const String& text) {
    String flaw = std::exchange(hindrance_, String());
    if (flaw.IsEmpty()) flaw = flawOfData(text, currentWorkspace());
    if (!flaw.IsEmpty()) return setError(&message_, kCannotBeOpened, text, flaw);
    setError(&message_, kDoesNotExist, text);
  }

  // No tool should find out after its work that there is no place for its output. What lies there is no
  // matter of the type, which tells what the tool makes: the value may describe what is there now.
  void testPlace(IGPDataType* type, IGPValue& output) {
    ComPtr<IGPValue> made;
    if (type) type->CreateValue(nullptr, made.out());
    const DataKind wanted = kindOfElement(query<IDETable>(made) ? made.get() : &output);
    const bool features = wanted == DataKind::features, table = wanted == DataKind::table;
    const String text = textOf(&output), label = labelOf(&parameter_);
    const Place place = Place::at(text, currentWorkspace(), wanted);
    if (wanted == DataKind::raster && isReadBySettings(place)) return setError(&message_, kSameAsInput);
    if (outputs && std::ranges::find(*outputs, place) != outputs->end())
      return setError(&message_, kUnusableName, label, String(L"Another output has the same place."));
    if (outputs) outputs->push_back(place);
    const auto fault = place.refusal(wanted, true);
    if (fault && fault->reason == Fault::noContainer) return refuseMissing(fault->subject);
    if (const String ending = foreignEnding(place, wanted); !ending.IsEmpty())
      return setError(&message_, features ? kNoShapefile : kNoTableFile, label, ending);
    if (fault && fault->reason == Fault::nameTaken)
      return setError(&message_, kNameTaken, fault->subject, fault->words);
    if (fault && fault->reason == Fault::otherKind) return setError(&message_, kMayNotBeReplaced, text);
    if (const String flaw = features || table ? flawOfName(utilities_, text, features) : String();
        !flaw.IsEmpty())
      return setError(&message_, kUnusableName, label, flaw);
    if (fault && fault->reason == Fault::badName) setError(&message_, kUnusableName, label, fault->words);
  }

  // The tool reads these settings by itself. An extent has the words of the data that it is of.
  bool isReadBySettings(const Place& place) {
    for (const wchar_t* const name : {GPEnvConstants::c_mask, GPEnvConstants::c_snapRaster,
                                      GPEnvConstants::c_cellSize, GPEnvConstants::c_extent}) {
      ComPtr<IGPValue> value;
      if (environments_) utilities_.GetEnvironmentValue(environments_, name, value.out());
      const String text = wordsOf(value.get());
      if (!text.IsEmpty() && Place::at(text, currentWorkspace()) == place && place.existing()) return true;
    }
    return false;
  }

  // Names may have dots ("roads.v2"), but who writes one of these wants no shapefile called
  // "roads.geojson.shp".
  static bool isOtherFormat(const String& path) {
    const DataFormatKind kind = formatOf(path.view()).kind;
    return kind == DataFormatKind::foreign || kind == DataFormatKind::database;
  }

  // The files of a folder's tables have extensions of their own, or none yet. The table of a shapefile is a
  // part of it.
  static String foreignEnding(const Place& place, DataKind wanted) {
    const bool features = wanted == DataKind::features;
    if (!place.isInFolder() || (!features && wanted != DataKind::table)) return {};
    const GPCatalogPath path(place.path());
    const bool isFileFor = path.GetExtension(false).CompareNoCase(features ? L"shp" : L"dbf") == 0 ||
                           Place::at(path, L"", DataKind::file).factory() == CLSID_NULL;
    if (!isFileFor || isOtherFormat(path)) return path.GetExtension(true);
    return !features && place.kind() == DataKind::features ? String(L".shp") : String();
  }

  // The value itself when it knows its data, else a description of what lies at its path.
  ComPtr<IGPValue> existingData(IGPValue* value) {
    VARIANT_BOOL exists = VARIANT_FALSE;
    if (query<IGPRecordSet>(value)) return value;  // it has its rows with it
    const String text = textOf(value);
    const bool isKnown = isDescribed(value) || layerObjectOf(value) || isGroup(value);
    if (isKnown && FAILED(utilities_.Exists(value, &exists))) hindrance_ = takeErrorText();
    if (isKnown) return exists ? ComPtr<IGPValue>(value) : nullptr;
    if (isFileToRead(value)) return value;
    ComPtr<IGPValue> known;
    utilities_.FindTableView(text, nullptr, known.out());
    if (known) return known;
    return query<IGPValue>(elementOfName(meantName(text, currentWorkspace()).get()));
  }

  // Who asks for a file reads it himself, whatever is in it.
  static bool isFileToRead(IGPValue* value) {
    if (!query<IDEFile>(value)) return false;
    const String path = Place::at(textOf(value), currentWorkspace()).path();
    return FileExists(path.view()) && !isFolder(path.view());
  }

  // A name alone makes a value of any type: a group has layers, or is one of the map's.
  bool isGroup(IGPValue* value) {
    const auto group = query<IGPCompositeLayer>(value);
    std::int32_t layers = 0;
    ComPtr<IGPValue> known;
    if (group) group->get_Count(&layers);
    if (!group || layers > 0 || layerObjectOf(value)) return group != nullptr;
    utilities_.FindLayer(textOf(value), nullptr, known.out());
    return query<IGPCompositeLayer>(known) != nullptr;
  }
  static bool isFileOfGroup(const String& path) {
    ComPtr<ILayer> layer;
    const KeptError quiet;
    return path.EndsWithNoCase(L".lyr") && SUCCEEDED(openLayerFile(path, layer.out())) &&
           query<IGroupLayer>(layer);
  }

  // A path makes a value of every type that names data: what lies there decides. Files that the catalog has
  // no description for are left to the tool.
  static bool isOfKind(IGPDataType* type, IGPValue* data, IGPValue* value) {
    ComPtr<IGPDataType> found;
    ComPtr<IGPMessage> message;
    if (acceptsValue(type, data)) return true;
    if (query<IGPCompositeLayerType>(type)) return isFileOfGroup(textOf(data));
    data->get_DataType(found.out());
    if (found && type->ValidateDataType(found.get(), message.out()) == S_OK && !isError(message.get()))
      return true;
    return query<IDEFile>(value) ? !isFolder(textOf(data).view()) : query<IDEFile>(data) && !wantsRows(type);
  }
  static bool wantsRows(IGPDataType* type) {
    return query<IDETableType>(type) || query<IGPTableViewType>(type) || query<IGPFeatureLayerType>(type) ||
           dataTypeName(type) == L"GPLayer";
  }
  static bool wantsShapes(IGPDataType* type) {
    return query<IGPFeatureLayerType>(type) || dataTypeName(type) == L"DEFeatureClass";
  }

  // A field that is known by a name learns the rest from its table, the whole name too: tools look for that.
  void testFields(IGPDomain* domain, IGPValue* value) {
    const auto names = query<IGPFieldNameList>(value);
    if (!names) {
      const auto own = query<IGPField>(value);
      const ComPtr<IField> field = tested(domain, textOf(value));
      if (own && field) own->putref_Field(field.get());
      return;
    }
    std::int32_t count = 0;
    check(names->get_Count(&count));
    for (std::int32_t i = 0; i < count && !isError(&message_); ++i) {
      BString name;
      check(names->get_Name(i, name.out()));
      const String whole = told(tested(domain, name.c_str()), &IField::get_Name);
      if (!whole.IsEmpty() && whole.CompareNoCase(name.c_str()) != 0) check(names->put_Name(i, whole));
    }
  }
  // Null for none, which the message tells, and where there is no table.
  ComPtr<IField> tested(IGPDomain* domain, const String& name) {
    ComPtr<IField> field;
    bool anyTable = false;
    for (const ValuePart& part : membersOf(fieldSource.get())) {
      ComPtr<IDETable> table;
      ComPtr<IFields> fields;
      if (field || FAILED(utilities_.DecodeDETable(part.value.get(), table.out())) || !table) continue;
      if (FAILED(table->get_Fields(fields.out())) || !fields) continue;
      anyTable = true;
      field = fieldMeant(*table, name);
    }
    if (!anyTable) return nullptr;  // its own parameter is at fault
    const auto whole = create<IGPField>(CLSID_GPField);
    if (!field)
      setError(&message_, kNoSuchField, name);
    else if (whole && SUCCEEDED(whole->putref_Field(field.get())) &&
             !fitsDomain(domain, query<IGPValue>(whole).get()))
      setError(&message_, kNotInDomain, name);
    return field;
  }

  void refuseMember(IGPDomain* domain, IGPValue* value, const String& text) {
    setError(&message_, kNotInDomain, text);
    sayInstead(ownWordsAgainst(domain, value));
    nameChoices(&message_, domain);
  }
  void refuseType(IGPDataType* type, IGPValue* given = nullptr) {
    BString name;
    if (type) type->get_DisplayName(name.out());
    setError(&message_, kWrongType, labelOf(&parameter_), name);
    if (query<IGPString>(given)) sayInstead(ownWordsAgainst(type, textOf(given)));
  }
  // A domain or type of somebody's own knows better why.
  void sayInstead(const ComPtr<IGPMessage>& own) {
    BString words;
    if (own && SUCCEEDED(own->get_Description(words.out())))
      query<IGPMessageEdit>(&message_)->put_Description(words);
  }

  GPUtilities& utilities_;
  IGPParameter& parameter_;
  IGPEnvironmentManager* environments_;
  IGPMessage& message_;
  String hindrance_;  // why nobody can tell whether data is there
  const bool isOutput_;
};

}  // namespace

HRESULT GPUtilities::ValidateParameter(IGPParameter* parameter, IUnknown* element,
                                       VARIANT_BOOL checkExistence, IGPEnvironmentManager* environments,
                                       IGPMessage* message) {
  if (!parameter || !message) return E_POINTER;
  ComPtr<IGPValue> value;
  bool derived = false;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(element, value.out(), &derived));
  ParameterTest test(*this, *parameter, environments, *message);
  test.checksData = (checkExistence || test.isOutput()) && !derived;
  return answer([&] {
    if (!isSwitchedOff(*parameter, element)) test.run(value.get());
  });
}

HRESULT GPUtilities::InternalValidate(IArray* parameters, IArray* values, VARIANT_BOOL updateValues,
                                      VARIANT_BOOL checkExistence, IGPEnvironmentManager* environments,
                                      IGPMessages** messages) {
  if (!parameters || !messages) return E_POINTER;
  *messages = nullptr;
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  if (!list) return E_FAIL;
  if (updateValues && environments) RETURN_IF_FAILED(environments->ApplyTo(values));

  std::int32_t index = 0;
  std::vector<Place> outputs;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const auto message = create<IGPMessage>(CLSID_GPMessage);
    const auto element = elementAt<IUnknown>(values, index++);
    if (!parameter || !message) return E_FAIL;
    ComPtr<IGPValue> value;
    bool derived = false;
    if (element) RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(element.get(), value.out(), &derived));
    ParameterTest test(*this, *parameter, environments, *message);
    test.checksData = checkExistence && !derived;
    test.outputs = &outputs;
    test.fieldSource = valueOfDependency(parameter.get(), parameters, values);
    RETURN_IF_FAILED(answer([&] {
      if (!isSwitchedOff(*parameter, element.get())) test.run(value.get());
    }));
    RETURN_IF_FAILED(list->Add(message.get()));
  }
  return list.copyTo(messages);
}

}  // namespace qiro
