// What clients send, as inputs of a tool.
#include <algorithm>
#include <span>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/writtendate.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/typetexts.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valueparts.h"
#include "platform/text/errortext.h"
#include "platform/text/texttools.h"
#include "platform/text/told.h"
#include "qiro/server/toolvalues.h"
#include "src/server/offereddata.h"
#include "src/server/publishedfolder.h"
#include "src/server/receivedfiles.h"
#include "src/server/recordvalue.h"
#include "src/server/servicecontext.h"

namespace qiro {

namespace GPServerUtil {
namespace {

// The name of the data element in the parameter's present value; it serves files that come without
// a name.
String nameOfHeldElement(IGPParameter* parameter) {
  return told(told(parameter, &IGPParameter::get_Value), &IDataElement::get_Name);
}

// The first name that there is: that of the value, of what the parameter holds, of the parameter.
String nameFor(const String& sent, IGPParameter* parameter) {
  for (const String& name : {sent, nameOfHeldElement(parameter), nameOf(parameter)})
    if (!name.IsEmpty()) return plainFileName(name, L"temp");
  return L"temp";
}

// A place of its own for each file, also for two that were sent under one name.
FreePlace placeFor(const String& name, const String& extension) {
  // Asked first, so that the client reads a clear reason instead of a failure from making the
  // file.
  if (scratchWorkspace().IsEmpty())
    throw Failure{E_FAIL, L"The service has no scratch workspace for the files of its clients."};
  const FileSystemPath file(name);
  // An extension given by the caller wins over that of the name: "roads.zip" with none given keeps
  // both "roads" and its own extension.
  return {scratchFolder(), file.GetBaseName(), extension.IsEmpty() ? file.GetExtension(false) : extension};
}

// Types whose values are all in their words, which name no data. Of the first kind a value may have more than
// its text says, such as the coordinate system of an area.
constexpr const wchar_t* kPlainTypes[] = {L"GPString",
                                          L"GPLong",
                                          L"GPDouble",
                                          L"GPBoolean",
                                          L"GPDate",
                                          L"GPLinearUnit",
                                          L"GPArealUnit",
                                          L"GPExtent",
                                          L"GPEnvelope",
                                          L"GPPoint",
                                          L"GPSpatialReference",
                                          L"GPCoordinateSystem",
                                          L"GPFields",
                                          L"GPRandomNumberGenerator"};
constexpr const wchar_t* kTextTypes[] = {L"GPSQLExpression",
                                         L"Field",
                                         L"GPFieldNameList",
                                         L"GPFieldMapping",
                                         L"GPFieldInfo",
                                         L"GPCellSizeXY",
                                         L"GPDataTable",
                                         L"GPGSXGDBEnvTileSize",
                                         L"GPGSXGDBEnvCompression",
                                         L"GPGSXGDBEnvPyramid",
                                         L"GPGSXGDBEnvStatistics"};

// Of these a value may be that of data.
constexpr const wchar_t* kTypesOfData[] = {L"GPExtent", L"GPSpatialReference", L"GPCoordinateSystem"};

// These two have rules of their own in ofWords, so they stand in none of the lists above: a cell
// size may also be that of a raster, and a variant takes several kinds of value.
constexpr wchar_t kCellSize[] = L"analysis_cell_size", kVariant[] = L"GPVariant";

bool isAmong(const String& name, std::span<const wchar_t* const> names) {
  return std::ranges::any_of(names, [&](const wchar_t* one) { return name == one; });
}
// Lets callers treat each type alike: a composite type gives its choices in their order, and a
// simple one gives itself. The order counts, for the first choice that accepts a text wins.
std::vector<ComPtr<IGPDataType>> choicesOf(IGPDataType* type) {
  const auto choice = query<IGPCompositeDataType>(type);
  if (!choice) return {ComPtr<IGPDataType>(type)};
  std::vector<ComPtr<IGPDataType>> types;
  for (const ComPtr<IGPDataType>& each : elementsOf(choice)) types.push_back(each);
  return types;
}

// What a client has sent for one parameter becomes a value that the server has made: of rows and files that came
// along, of the server's own value where the client names something offered, or of words, which name nothing.
// Throws for all else.
class Input {
 public:
  Input(IGPParameter* parameter, IArray* parameters)
      : parameter_(parameter), offered_(parameter, parameters) {}

  // Without a parameter the value is read as GPString, with no domain to limit it.
  ComPtr<IGPValue> of(const ComPtr<IGPValue>& sent) const {
    ComPtr<IGPDataType> type;
    ComPtr<IGPDomain> domain;
    if (parameter_) check(parameter_->get_DataType(type.out()));
    if (parameter_) check(parameter_->get_Domain(domain.out()));
    return of(sent, type ? type : dataTypeByName(L"GPString"), domain.get());
  }

 private:
  // Decides in a fixed order what a value is, and calls itself again for the members of lists and
  // the cells of tables, so that each of them passes the same checks. What comes along goes first,
  // then what is offered, then lists and tables, and plain words last. A value that fits nowhere
  // ends in refuse, never in a null result.
  ComPtr<IGPValue> of(const ComPtr<IGPValue>& sent, const ComPtr<IGPDataType>& type,
                      IGPDomain* domain) const {
    if (const auto brought = broughtAlong(sent.get())) return brought;
    const String text = textOf(sent.get());
    // The text is compared as a whole before it is split, so an offered choice is found even where
    // the type is a list.
    if (const auto own = offered_.chosen(text, type.get(), domain)) return offered_.forTool(own, sent.get());
    if (const auto list = query<IGPMultiValueType>(type)) return ofList(sent, *list, domain);
    if (const auto table = query<IGPValueTableType>(type)) return ofTable(sent, type.get(), *table, domain);
    // Several values for a type that is no list itself: the type then becomes that of each member.
    if (query<IGPMultiValue>(sent)) return listOf(membersOf(sent.get()), type, domain);
    // An empty text must not reach the search for data or the reading of words; it stands for an
    // empty value of the type.
    if (text.IsEmpty()) return empty(type.get());
    // Only for types that can be data is the text looked up as a name. For a plain string the same
    // text stays a string.
    const auto found = takesData(type.get()) ? offered_.found(text, type.get()) : nullptr;
    if (found) return offered_.forTool(found, sent.get());
    // With the choices GPLong and GPString, "12" is tried as a whole number first, and becomes a
    // string only if that fails.
    for (const auto& choice : choicesOf(type.get()))
      if (const auto words = ofWords(sent, choice.get())) return words;
    // Comes after all words have failed: an area written in numbers is that area, and only other
    // texts are looked up as the name of a layer.
    for (const auto& choice : choicesOf(type.get()))
      if (const auto numbers = asThatLayer(text, choice.get())) return numbers;
    refuse(text, type.get());
  }

  // Who may name data hears no more than that: nobody learns what lies there.
  [[noreturn]] static void refuse(const String& text, IGPDataType* type) {
    // Collects what each choice would take, for a message like "It takes A or B, and not 'x'."
    std::wstring taken;
    for (const auto& choice : choicesOf(type)) {
      const String name = dataTypeName(choice.get());
      const bool isInWords = isAmong(name, kPlainTypes) || isAmong(name, kTextTypes);
      // One choice that might be data settles it: the message is then the same whether the named
      // data exists or not.
      if (!isInWords || isAmong(name, kTypesOfData))
        throw Failure{E_ACCESSDENIED, L"The service takes no data by the words '" + text.str() + L"'."};
      taken += (taken.empty() ? L"" : L" or ") + textsOf(choice.get()).str();
    }
    throw Failure{E_INVALIDARG, L"It takes " + taken + L", and not '" + text.str() + L"'."};
  }

  // Rows and files; null for values without any.
  ComPtr<IGPValue> broughtAlong(IGPValue* sent) const {
    ComPtr<IDataElement> element;
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    // Both kinds of file go through the public functions below, which put them into the scratch
    // folder and describe them as data elements.
    if (const auto raster = query<IGPRasterData>(sent))
      check(RasterDataToDataElement(raster.get(), parameter_, element.out()));
    if (const auto file = query<IGPDataFile>(sent))
      check(DataFileToDataElement(file.get(), parameter_, element.out()));
    if (element) return asFile(query<IGPValue>(element));
    if (const auto rows = query<IGPRecordSet>(sent)) check(rows->get_RecordSet(records.out()));
    // A value without a record set may still hold rows in the form of a layer, and withLayerRows
    // has the last word on that.
    if (!records) return withLayerRows(sent);
    check(records->get_Table(table.out()));
    // The last argument tells whether the rows were sent as a feature layer.
    return recordValue(*table, records, static_cast<bool>(query<IGPFeatureRecordSetLayer>(sent)));
  }

  // Tools may read such a file, and find no data behind it.
  static ComPtr<IGPValue> asFile(const ComPtr<IGPValue>& element) {
    if (leadsElsewhere(textOf(element.get()))) keepForeign(element.get());
    return element;
  }

  // Never returns null: a type that reports success without a value is treated as a failure, so
  // callers may use the result at once.
  static ComPtr<IGPValue> empty(IGPDataType* type) {
    ComPtr<IGPValue> value;
    check(type->CreateValue(L"", value.out()));
    return value ? value : throw E_FAIL;
  }

  // Lists and tables may come as one text, whose pieces are read as nothing but texts here.
  template <class Type>
  static ComPtr<IGPValue> piecesOf(const ComPtr<IGPValue>& sent, const ComPtr<Type>& texts) {
    // The given type has strings for members or columns, so the split looks up none of the pieces
    // as data. They get their real types afterwards in of().
    ComPtr<IGPValue> pieces;
    check(query<IGPDataType>(texts)->CreateValue(textOf(sent.get()), pieces.out()));
    return pieces;
  }

  ComPtr<IGPValue> ofList(const ComPtr<IGPValue>& sent, IGPMultiValueType& list, IGPDomain* domain) const {
    const auto texts = query<IGPMultiValueType>(dataTypeByName(L"GPMultiValue(GPString)"));
    // A value table sent for a list is taken by its text, like a string; other values already have
    // members.
    const bool isText = query<IGPString>(sent) || query<IGPValueTable>(sent);
    ComPtr<IGPDataType> member;
    check(list.get_MemberDataType(member.out()));
    const auto given = isText ? piecesOf(sent, texts) : sent;
    // The domain of the list holds for each member in turn. A list that names no member type is
    // one of strings.
    return listOf(membersOf(given.get()), member ? member : dataTypeByName(L"GPString"), domain);
  }
  ComPtr<IGPValue> listOf(const std::vector<ValuePart>& members, const ComPtr<IGPDataType>& type,
                          IGPDomain* domain) const {
    const auto made = create<IGPMultiValue>(CLSID_GPMultiValue);
    if (!made) throw E_FAIL;
    check(made->putref_MemberDataType(type.get()));
    for (const ValuePart& member : members) {
      // Throws for the first member that does not fit, and with it the whole list is refused.
      const auto value = of(member.value, type, domain);
      check(made->AddValue(value.get()));
      // One foreign member is enough to make the whole list foreign, since the tool gets the list
      // and not the member.
      if (isForeign(value.get())) keepForeign(query<IGPValue>(made).get());
    }
    return query<IGPValue>(made);
  }

  // Builds a new table of the tool's own type, cell by cell, and takes nothing over unchecked from
  // the one that was sent. Each cell is read with the type and domain of its column.
  ComPtr<IGPValue> ofTable(const ComPtr<IGPValue>& sent, IGPDataType* type, IGPValueTableType& columns,
                           IGPDomain* domain) const {
    const auto texts = create<IGPValueTableType>(CLSID_GPValueTableType);
    std::vector<ComPtr<IGPDataType>> types;
    std::int32_t width = 0, givenWidth = 0, height = 0;
    check(columns.get_Count(&width));
    // Gathers the tool's column types and builds, beside them, a type with as many string columns
    // for splitting a text.
    for (std::int32_t i = 0; i < width; ++i) {
      check(columns.get_DataType(i, types.emplace_back().out()));
      check(texts->AddDataType(dataTypeByName(L"GPString").get(), L"", 0, nullptr));
    }
    auto given = query<IGPValueTable>(sent);
    // A value that already is a table keeps its cells; only other values are split by their text.
    if (!given) given = query<IGPValueTable>(piecesOf(sent, texts));
    const auto made = empty(type);
    const auto table = query<IGPValueTable>(made);
    if (!given || !table) throw E_INVALIDARG;
    check(given->get_DataTypeCount(&givenWidth));
    check(given->get_RecordCount(&height));
    // The cells are fetched by the tool's column numbers, so both tables must be equally wide:
    // three columns sent for two would otherwise lose one without a word.
    if (givenWidth != width) throw Failure{E_INVALIDARG, L"The table has other columns than the tool takes."};
    for (std::int32_t record = 0; record < height; ++record) {
      const auto cells = create<IArray>(CLSID_Array);
      for (std::int32_t column = 0; column < width; ++column) {
        ComPtr<IGPValue> cell;
        const auto& own = types[static_cast<std::size_t>(column)];
        check(given->GetValue(record, column, cell.out()));
        // A missing cell becomes an empty value of its column, so that each record stays complete
        // and in order.
        const auto value = cell ? of(cell, own, partOf(domain, column).get()) : empty(own.get());
        check(cells->Add(value.get()));
        // As with lists, a single foreign cell marks the whole table.
        if (isForeign(value.get())) keepForeign(made.get());
      }
      check(table->AddRecord(cells.get()));
    }
    return made;
  }

  // Record sets and files that travel are read by what their text names; a variant may hold anything.
  static bool takesData(IGPDataType* type) {
    // One choice that can be data is enough. For other types of() skips the first lookup by name,
    // and only asThatLayer may still search, for areas and cell sizes.
    return std::ranges::any_of(choicesOf(type), [](const auto& one) {
      return namesData(one.get()) || query<IGPRecordSetType>(one) || query<IGPGSXGeoDataType>(one) ||
             query<IGPRasterDataType>(one) || localTypeFor(one.get()) || dataTypeName(one.get()) == kVariant;
    });
  }

  // Areas and cell sizes may be given as those of data: then they are the numbers of offered data.
  ComPtr<IGPValue> asThatLayer(const String& text, IGPDataType* type) const {
    const String wanted = dataTypeName(type);
    const bool isArea = wanted == L"GPExtent";
    // For other types there is no search at all, and the null leads to the return below.
    const auto data = isArea || wanted == kCellSize ? offered_.found(text, nullptr) : nullptr;
    ComPtr<IEnvelope> area;
    ComPtr<IGPValue> value;
    BString ignored;
    double size = 0;
    if (!data) return nullptr;
    if (isArea) {
      const auto extent = create<IGPExtent>(CLSID_GPExtent);
      check(create<IGPUtilities2>(CLSID_GPUtilities)->GetExtent(data.get(), area.out()));
      // An area that is missing or cannot be set gives null, so that the next choice may be tried.
      return area && SUCCEEDED(extent->PutExtent(qiroGPExtentGiven, area.get())) ? query<IGPValue>(extent)
                                                                                 : nullptr;
    }
    // A layer's name says nothing of its cells.
    ComPtr<IDataElement> raster;
    check(create<IGPUtilities>(CLSID_GPUtilities)->DecodeDataElement(data.get(), raster.out()));
    // The text of the raster's data element serves as a cell size, from which get_CellSize then
    // works out the number.
    check(type->CreateValue(textOf(query<IGPValue>(raster).get()), value.out()));
    if (!value || query<IGPCellSize>(value)->get_CellSize(&size, ignored.out()) != S_OK) return nullptr;
    // The number replaces the raster in the value, so the tool gets a size and no longer a
    // reference to data.
    return check(query<IGPCellSize>(value)->put_CellSize(Variant(size))), value;
  }

  // Null where the type is none of those, or the words are no value of it.
  static ComPtr<IGPValue> ofWords(const ComPtr<IGPValue>& sent, IGPDataType* type) {
    // Three readings are tried in turn: a copy of a value that already has the wanted type, the
    // plain content of a variant, and the text. Each later one runs only if those before gave
    // nothing.
    const String own = dataTypeName(told(sent, &IGPValue::get_DataType).get()),
                 text = textOfPiece(textOf(sent.get())), wanted = dataTypeName(type);
    // A string is never copied as it is, even for GPString: it has to go through its text.
    const bool isPlain = isAmong(own, kPlainTypes) && !query<IGPString>(sent);
    const bool mayBeText = isAmong(wanted, kPlainTypes) || isAmong(wanted, kTextTypes) ||
                           wanted == kVariant || (wanted == kCellSize && isNumberOrWord(text));
    ComPtr<IGPValue> value;
    const KeptError quiet;
    // The copy keeps what the text would lose. A GPDouble sent for a GPLong has another type and
    // is read by its text instead.
    if (isPlain && (own == wanted || wanted == kVariant)) value = cloneOf(sent);
    if (wanted == kVariant && !value) value = plainVariant(sent.get());
    // Any result but S_OK counts as a refusal, even one that is no failure, and the assignment
    // drops whatever value came with it. Dates get a second chance as milliseconds.
    if (!value && mayBeText && type->CreateValue(text, value.out()) != S_OK)
      value = wanted == L"GPDate" ? momentOf(text) : nullptr;
    if (!value) return nullptr;
    // Expressions are tested here, where each one made from a client's words comes past, also
    // those within lists and tables.
    if (query<IGPExpressionType>(type)) requireHarmless(text.str());
    keepForeign(value.get(), true);
    return value;
  }
  // Clients say dates as the rows of a service do: in milliseconds since 1970. Null for other words.
  static ComPtr<IGPValue> momentOf(const String& text) {
    // Variant dates count from 30 December 1899, which is 25569 days before 1970, and run from the
    // year 100 through 9999. The limits are milliseconds from 1970, so they apply before the
    // shift.
    constexpr std::int64_t kTo1970 = 25569LL * 86'400'000, kYear100 = -59'011'459'200'000,
                           kYear10000 = 253'402'300'800'000;
    Variant moment(text);
    if (FAILED(moment.ChangeType(VT_I8))) return nullptr;
    // "2024" with "0101" behind it reads as 20240101, a date, so it is no count of milliseconds;
    // taken as one, it would mean two seconds after the start of 1970. "1704067200000" is no date
    // with either ending and becomes 1 January 2024.
    for (const wchar_t* const firstDay : {L"0101", L"01"})  // 2024 is a year, and 202407 a month
      if (dateIn((text + firstDay).view())) return nullptr;
    const std::int64_t milliseconds = static_cast<const VARIANT&>(moment).llVal;
    // The upper limit itself is already the year 10000 and is left out.
    if (milliseconds < kYear100 || milliseconds >= kYear10000) return nullptr;
    const auto date = create<IGPDate>(CLSID_GPDate);
    check(date->put_Value(dateAt(milliseconds + kTo1970)));
    return query<IGPValue>(date);
  }
  // Null for one that holds an object, and for other values.
  static ComPtr<IGPValue> plainVariant(IGPValue* sent) {
    const auto variant = query<IGPVariant>(sent);
    const auto copy = create<IGPVariant>(CLSID_GPVariant);
    Variant held;
    // An object could carry data past the checks, so only simple contents are put into the new
    // variant.
    if (!variant || FAILED(variant->get_Value(held.out())) || held.isObject()) return nullptr;
    return check(copy->put_Value(held)), query<IGPValue>(copy);
  }
  // All other cell sizes are those of a raster.
  static bool isNumberOrWord(const String& text) {
    ComPtr<IGPValue> number;
    const KeptError quiet;
    // The two words count in any letter case; for the rest GPDouble itself decides what is a
    // number.
    return text.CompareNoCase(L"MAXOF") == 0 || text.CompareNoCase(L"MINOF") == 0 ||
           dataTypeByName(L"GPDouble")->CreateValue(text, number.out()) == S_OK;
  }

  IGPParameter* const parameter_;
  const OfferedData offered_;
};

}  // namespace

// Reads each value sent for an input and puts it into the process under the parameter's name. It
// ends at the first that fails, with the inputs before it already set.
HRESULT SetInputValues(IMdProcess* process, IGPValues* values) {
  if (!process || !values) return E_POINTER;
  ComPtr<IArray> parameters;
  RETURN_IF_FAILED(process->get_Parameters(parameters.out()));
  std::int32_t next = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    // Values are counted among the inputs alone: with parameters input, output, input, the values
    // 0 and 1 belong to the first and the third.
    if (!isInput(parameter.get())) continue;
    ComPtr<IGPValue> sent, value;
    BString name;
    takeErrorText();  // what others have left says nothing about this value
    RETURN_IF_FAILED(values->get_Element(next++, sent.out()));
    RETURN_IF_FAILED(parameter->get_Name(name.out()));
    HRESULT taken = GetInputValue(sent.get(), parameter.get(), parameters.get(), value.out());
    // For a missing value GetInputValue succeeds with null, and the parameter then keeps what it
    // has.
    if (SUCCEEDED(taken) && value) taken = process->PutValue(name, value.get());
    if (FAILED(taken)) {
      // The reason must be taken before the new error is reported; without one, the message quotes
      // the text that was sent.
      const String reason = takeErrorText();
      return reportError(
          taken,
          L"The input '" + std::wstring(name.view()) + L"': " +
              (reason.IsEmpty() ? L"'" + textOf(sent.get()).str() + L"' is no value for it." : reason.str()));
    }
  }
  return S_OK;
}

// Strings go to StringToValue, because only there the geoprocessor may substitute the value. No
// value is no error here, and leaves the result null.
HRESULT GetInputValue(IGPValue* value, IGPParameter* parameter, IArray* parameters, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!value) return S_OK;
  if (query<IGPString>(value)) return StringToValue(value, parameter, parameters, result);
  return answer([&] { return Input(parameter, parameters).of(ComPtr<IGPValue>(value)).copyTo(result); });
}

// Makes the value by the same rules as for other inputs, then offers it to the geoprocessor.
// Unlike GetInputValue, it fails for a null value.
HRESULT StringToValue(IGPValue* value, IGPParameter* parameter, IArray* parameters, IGPValue** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!value) return E_FAIL;
  return answer([&] {
    const auto made = Input(parameter, parameters).of(ComPtr<IGPValue>(value));
    const auto geoprocessor = currentGeoprocessor();
    ComPtr<IGPValue> other;
    // Another value is taken only on S_OK and if there is one; otherwise the one already made is
    // returned. Empty texts are not offered for substitution.
    const bool isOther =
        geoprocessor && !textOf(value).IsEmpty() &&
        geoprocessor->SubstituteValue(made.get(), parameters, parameter, other.out()) == S_OK && other;
    return (isOther ? other : made).copyTo(result);
  });
}

// Puts the sent raster into a free place in the scratch folder. The file is named after the
// parameter or the data it holds, and its extension follows from the format that the value states.
HRESULT RasterDataToDataElement(IGPRasterData* value, IGPParameter* parameter, IDataElement** element) {
  if (!value || !element) return E_POINTER;
  *element = nullptr;
  return answer([&] {
    BString format;
    check(value->get_Format(format.out()));
    const FreePlace place = placeFor(nameFor(L"", parameter), plainExtension(format.c_str()));
    return placeRasterData(*value, place, Sender::client()).copyTo(element);
  });
}

HRESULT DataFileToDataElement(IGPDataFile* value, IGPParameter* parameter, IDataElement** element) {
  if (!value || !element) return E_POINTER;
  *element = nullptr;
  return answer([&] {
    BString name, url;
    ComPtr<IGDSData> data;
    check(value->get_Name(name.out()));
    check(value->get_Data(data.out()));
    if (data) check(data->get_URL(url.out()));
    // A name that was sent goes before the one in the URL. If both are empty, nameFor falls back
    // to the parameter. The extension is that of the name, as none is passed on.
    const String sent = name.IsEmpty() ? fileNameIn(url.c_str()) : String(name.c_str());
    return placeDataFile(*value, placeFor(nameFor(sent, parameter), L""), Sender::client()).copyTo(element);
  });
}

// Saves the sent rows as a table in the scratch geodatabase and describes that table as a data
// element.
HRESULT RecordSetToDataElement(IGPRecordSet* value, IGPParameter* parameter, IDataElement** element) {
  if (!value || !element) return E_POINTER;
  *element = nullptr;
  return answer([&]() -> HRESULT {
    const FileSystemPath name(nameFor(L"", parameter));
    GPCatalogPath place(scratchWorkspace());
    const auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IRecordSet> records;
    ComPtr<IWorkspace> workspace;
    ComPtr<IDataset> saved;
    ComPtr<IName> fullName;
    if (place.IsEmpty() || !factory || !utilities) return E_FAIL;
    // Where the scratch workspace is a geodatabase itself, scratch.gdb is looked for in the
    // scratch folder and not inside that geodatabase.
    if (isGeodatabaseFolder(place.view())) place = GPCatalogPath(scratchFolder());
    place.AppendFile(L"scratch.gdb");
    // Only opens the geodatabase and does not create it, so it has to be there before the call.
    if (FAILED(factory->OpenFromFile(place, 0, workspace.out())) || !workspace) return E_FAIL;
    check(value->get_RecordSet(records.out()));
    const auto writer = query<IRecordSetExport>(records);
    if (!writer) return E_FAIL;
    // Takes the base name alone, for a table in a geodatabase has no file extension.
    check(writer->SaveAsTable(workspace.get(), name.GetBaseName(), saved.out()));
    check(saved->get_FullName(fullName.out()));
    return utilities->MakeDataElementFromName(fullName.get(), element);
  });
}

}  // namespace GPServerUtil
}  // namespace qiro
