/*
 * Converts what a parameter was given into what its data type and domain call for. Both meantValue
 * overloads lead to Meaning::of, which unwraps variables, walks through lists and tables, and for
 * a single value fills in variables, translates choices, looks at data and converts the type. An
 * unchanged value comes back as the same object, and callers compare pointers to learn whether
 * anything changed. takeAsMeant writes the results into the parameters, while GivenValues and
 * ModelVariables put the earlier contents back in their destructors, so they must live as long as
 * the work that needs the changed ones. valueOfText starts from a text instead.
 */
#include "framework/utilities/meantvalue.h"

#include "framework/parameters/variables.h"
#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/valuebynow.h"
#include "platform/carto/layerkinds.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/messages.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/text/texttools.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/values/clonecompare.h"

namespace qiro {
namespace {

// Types are compared by name, since two objects may describe the same type. A value that reports
// no type matches none.
bool isOfType(IGPDataType* type, IGPValue* value) {
  ComPtr<IGPDataType> own;
  value->get_DataType(own.out());
  return own && dataTypeName(own.get()) == dataTypeName(type);
}

// Whether a tool writes data to the path that the parameter holds.
bool makesData(IGPParameter* parameter) {
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  // The type itself is not asked: an empty value is created from it, and the parameter counts as
  // making data if that value is a data element.
  return isOutput(parameter) && SUCCEEDED(parameter->get_DataType(type.out())) && type &&
         SUCCEEDED(type->CreateValue(nullptr, value.out())) && query<IDataElement>(value);
}

// The extent knows the data that it is of: no output may take its place.
ComPtr<IGPValue> extentOf(IGPValue* value) {
  const auto utilities = create<IGPUtilities2>(CLSID_GPUtilities);
  const auto extent = create<IGPExtent>(CLSID_GPExtent);
  const KeptError quiet;
  ComPtr<IEnvelope> area;
  if (!utilities || !extent || FAILED(utilities->GetExtent(value, area.out())) || !area) return nullptr;
  if (FAILED(extent->PutExtent(qiroGPExtentGiven, area.get()))) return nullptr;
  ComPtr<IDataElement> element;
  BString path;
  // Where no element can be decoded the path stays empty, and the extent is still returned with
  // its area.
  query<IGPUtilities>(utilities)->DecodeDataElement(value, element.out());
  if (element) element->get_CatalogPath(path.out());
  const auto made = query<IGPValue>(extent);
  keepWords(made.get(), path.c_str());
  return made;
}

bool makesSystem(IGPDataType* type) {
  return dataTypeName(type) == L"GPSpatialReference" || dataTypeName(type) == L"GPCoordinateSystem";
}
// The coordinate system of data and layers.
ComPtr<IGPValue> systemOf(IGPDataType* type, IGPValue* value) {
  // Works through the data element, so a value without one, or whose data is no geodataset, gives
  // null. The new value is returned only if it takes the reference with exactly S_OK.
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IDataElement> element;
  ComPtr<ISpatialReference> reference;
  ComPtr<IGPValue> made;
  const KeptError quiet;
  if (!utilities || FAILED(utilities->DecodeDataElement(value, element.out()))) return nullptr;
  const auto data = query<IDEGeoDataset>(element);
  if (!data || FAILED(data->get_SpatialReference(reference.out()))) return nullptr;
  type->CreateValue(nullptr, made.out());
  const auto system = query<IGPSpatialReference>(made);
  return system && system->putref_SpatialReference(reference.get()) == S_OK ? made : nullptr;
}

// What is made of a client's words is as foreign as they are; lists and tables may have members of ours too.
ComPtr<IGPValue> around(IGPValue* given, const ComPtr<IGPValue>& made) {
  if (isForeign(given)) keepForeign(made.get());
  return made;
}
// Serves values that were converted as a whole, whereas around serves containers that were built
// to hold the given value.
ComPtr<IGPValue> readFrom(IGPValue* given, const ComPtr<IGPValue>& made) {
  if (isForeign(given)) keepForeign(made.get(), true);
  return made;
}

// The cell of a column that has choices: one of them by its name or code, or what its type reads.
ComPtr<IGPValue> chosenCell(IGPDataType* type, IGPDomain* choices, IGPValue* word) {
  // An empty cell is not looked up among the choices and goes straight to the column's type. The
  // same happens to a word that is neither code nor name.
  auto cell = isFilled(word) ? codedValue(choices, textOf(word)) : nullptr;
  if (!cell && type) type->CreateValue(textOf(word), cell.out());
  return cell;
}

// A table whose text calls choices by their names, which the types of the columns cannot read ("roads RECURSIVE" with
// a boolean). Null when it is no such table.
ComPtr<IGPValue> tableOfNames(IGPDataType* type, IGPDomain* domain, const String& text) {
  const auto columns = query<IGPValueTableType>(type);
  const auto words = create<IGPValueTable>(CLSID_GPValueTable);
  ComPtr<IGPValue> made;
  ComPtr<IGPMessage> message;
  std::int32_t width = 0, height = 0;
  if (!columns || !words || !query<IGPCompositeDomain>(domain)) return nullptr;
  const auto hasNames = [&](std::int32_t column) {
    return query<IGPCodedValueDomain>(partOf(domain, column)) != nullptr;
  };
  // The text is first split by a helper table in which columns with choices are plain strings. For
  // "roads RECURSIVE" the second cell is then read as a word, and chosenCell turns it into the
  // stored code. The real types are kept aside for that second step.
  std::vector<ComPtr<IGPDataType>> types;
  columns->get_Count(&width);
  for (std::int32_t column = 0; column < width; ++column) {
    columns->get_DataType(column, types.emplace_back().out());
    words->AddDataType(hasNames(column) ? dataTypeByName(L"GPString").get() : types.back().get());
  }
  if (query<IGPValue>(words)->SetAsText(text, message.out()) != S_OK) return nullptr;
  words->get_RecordCount(&height);
  type->CreateValue(nullptr, made.out());
  const auto table = query<IGPValueTable>(made);
  for (std::int32_t record = 0; table && record < height; ++record) {
    const auto cells = create<IArray>(CLSID_Array);
    for (std::int32_t column = 0; cells && column < width; ++column) {
      ComPtr<IGPValue> cell;
      words->GetValue(record, column, cell.out());
      if (hasNames(column))
        cell = chosenCell(types[static_cast<std::size_t>(column)].get(), partOf(domain, column).get(),
                          cell.get());
      // One cell that cannot be read discards the whole table, so a caller does not get part of
      // the records.
      if (!cell) return nullptr;
      cells->Add(cell.get());
    }
    if (!cells || FAILED(table->AddRecord(cells.get()))) return nullptr;
  }
  // A text that yields no records counts as no such table, so callers go on with their other ways
  // of reading it.
  return height > 0 ? made : nullptr;
}

// What an earlier step of a model makes is described as it will be, until the model runs: then it is there.
bool isToCome(bool isMade, IUnknown* settingsOfRun) { return isMade && !settingsOfRun; }

// Goes through a value with the types and domains of its parts.
class Meaning {
 public:
  enum class For { input, output, data };  // `data`: an output that names what will lie there

  // `isByNow`: what a value knows of its data may have aged.
  Meaning(IGPEnvironmentManager* environments, For use, bool isByNow = false)
      : variables_(query<IGPVariableManager>(environments)), use_(use), isByNow_(isByNow) {
    if (environments) workspace_ = GPFunctionBase::GetCurrentWorkspace(environments);
  }

  // Recursive entry for a value and for each part of one. The order matters: a variable is
  // unwrapped before its content is judged, and lists and tables are split so that their parts
  // come back here with their own types and domains. What remains is a field mapping or a single
  // value. Without a type the value is returned as it is.
  ComPtr<IGPValue> of(IGPValue* value, IGPDataType* type, IGPDomain* domain) const {
    // A set of records that found none keeps the text of the place.
    if (!type || (!isFilled(value) && textOf(value).IsEmpty())) return value;
    if (const auto variable = query<IGPVariable>(value)) return ofVariable(*variable, type, domain);
    if (const auto list = query<IGPMultiValueType>(type)) return ofList(value, type, *list, domain);
    if (const auto table = query<IGPValueTableType>(type)) return ofTable(value, type, *table, domain);
    if (query<IGPFieldMapping>(value)) return ofMapping(value);
    // Variables are filled in before the choices are searched, so a text like "%mode%" can expand
    // to the name of a choice and still be translated to its code.
    auto chosen = chosenFrom(type, domain, withVariables(value, type).get());
    if (isByNow_ && !isForeign(chosen.get())) chosen = describedByNow(chosen, type);
    // Data to be written is only converted and given its full path, since what lies there now says
    // nothing about it. For the other uses the data is looked up first, because the conversion
    // depends on what was found.
    return use_ == For::data ? inItsPlace(asOwnOf(type, chosen)) : asOwnOf(type, foundData(type, chosen));
  }

 private:
  ComPtr<IGPValue> ofVariable(IGPVariable& variable, IGPDataType* type, IGPDomain* domain) const {
    ComPtr<IGPValue> held;
    bool isMade = false;
    if (FAILED(GPFunctionBase::UnpackGPValue(&variable, held.out(), &isMade))) return nullptr;
    // A copy carries the changed flag, so it applies to what this variable holds and not to its
    // neighbours in the same list or table.
    Meaning meaning(*this);
    // What a model step has made is not described anew while there are no variables of a run;
    // until then its description tells what will come.
    meaning.isByNow_ = isByNow_ && !isToCome(isMade, variables_.get());
    return meaning.of(held.get(), type, domain);
  }

  ComPtr<IGPValue> ofList(IGPValue* value, IGPDataType* type, IGPMultiValueType& members,
                          IGPDomain* domain) const {
    ComPtr<IGPDataType> member;
    ComPtr<IGPValue> changed;
    std::int32_t count = 0;
    members.get_MemberDataType(member.out());
    const auto given = query<IGPMultiValue>(value);
    if (!given) {
      // A text is tried as a whole list first. The recursive call then finds a real list and goes
      // through its members. If the text is no list, or is acceptable as one member, the value
      // becomes the only member of a new list, and if even that fails it stays as given.
      if (const auto read = fromText(value, type, member.get(), domain)) return of(read.get(), type, domain);
      type->CreateValue(nullptr, changed.out());
      const auto list = query<IGPMultiValue>(changed);
      return list && SUCCEEDED(list->AddValue(of(value, member.get(), domain).get())) ? around(value, changed)
                                                                                      : value;
    }
    given->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPValue> one;
      if (FAILED(given->get_Value(i, one.out())) || !one) continue;
      // A member that cannot be resolved, such as a variable that fails to unpack, stays in the
      // list as it was.
      const auto meant = of(one.get(), member.get(), domain);
      if (!meant || meant == one) continue;
      // The list is cloned at the first member that changes and the clone is reused for later
      // ones. With three members of which only the second changes, the clone is made at index 1
      // and just that position is replaced. If none changes, the given list itself is returned.
      if (!changed) changed = cloneOf(value);
      const auto list = query<IGPMultiValue>(changed);
      if (!list) return value;
      list->putref_MemberDataType(member.get());
      list->Replace(i, meant.get());
    }
    return changed ? changed : value;
  }

  ComPtr<IGPValue> ofTable(IGPValue* value, IGPDataType* type, IGPValueTableType& columns,
                           IGPDomain* domain) const {
    ComPtr<IGPValue> made;
    ComPtr<IGPDataType> first;
    std::int32_t width = 0, givenWidth = 0, height = 0;
    columns.get_Count(&width);
    columns.get_DataType(0, first.out());
    const auto given = query<IGPValueTable>(value);
    if (!given) {
      // As with lists, a text is tried as a whole table first. Otherwise the value is put into the
      // first column of a single record, and judged by that column's type and domain. If the table
      // refuses this record, the value is returned unchanged.
      if (const auto read = fromText(value, type, nullptr, domain)) return of(read.get(), type, domain);
      const auto cells = create<IArray>(CLSID_Array);
      type->CreateValue(nullptr, made.out());
      const auto table = query<IGPValueTable>(made);
      if (!cells || !table || width == 0) return value;
      cells->Add(of(value, first.get(), partOf(domain, 0).get()).get());
      return SUCCEEDED(table->AddRecord(cells.get())) ? around(value, made) : value;
    }
    given->get_DataTypeCount(&givenWidth), given->get_RecordCount(&height);
    // Cells are matched to types by position, so a table with another number of columns is left
    // for validation to judge.
    if (givenWidth != width) return value;
    // Unlike a list, the table is built anew from the start, unchanged cells included. The copy is
    // returned only if at least one cell became another object; otherwise it is dropped.
    bool changed = false;
    type->CreateValue(nullptr, made.out());
    const auto table = query<IGPValueTable>(made);
    for (std::int32_t record = 0; record < height; ++record) {
      const auto cells = create<IArray>(CLSID_Array);
      if (!cells || !table) return value;
      for (std::int32_t column = 0; column < width; ++column) {
        ComPtr<IGPDataType> cellType;
        ComPtr<IGPValue> cell;
        columns.get_DataType(column, cellType.out());
        given->GetValue(record, column, cell.out());
        const auto meant = of(cell.get(), cellType.get(), partOf(domain, column).get());
        changed = changed || meant != cell;
        cells->Add(meant.get());
      }
      if (FAILED(table->AddRecord(cells.get()))) return value;
    }
    return changed ? around(value, made) : value;
  }

  // What fills a variable may have blanks: each table by itself.
  ComPtr<IGPValue> ofMapping(IGPValue* value) const {
    const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
    // Needs a variable manager and at least one "%" in the text of the whole mapping. The
    // replacements go into a clone, so the given mapping keeps its variables.
    if (!variables_ || !expander || isForeign(value) || textOf(value).Find(L'%') < 0) return value;
    auto changed = cloneOf(ComPtr<IGPValue>(value));
    changeParts(changed.get(), [&](const ValuePart& table) -> ComPtr<IGPValue> {
      BString path;
      const String before = textOf(table.value.get());
      // A table without "%" is not touched, and one whose variables cannot be expanded is not
      // given a half-filled path.
      if (before.Find(L'%') < 0 || FAILED(expander->Expand(before, variables_.get(), path.out())))
        return nullptr;
      return SUCCEEDED(table.value->SetAsText(path, nullptr)) ? table.value : nullptr;
    });
    return changed;
  }

  // Lists and tables may be given as a text; null where the value is none, or is one of a list's members.
  static ComPtr<IGPValue> fromText(IGPValue* value, IGPDataType* type, IGPDataType* member,
                                   IGPDomain* domain) {
    ComPtr<IGPValue> read;
    const KeptError quiet;
    // Only plain strings are read this way. For a list, a string that its member type accepts is
    // turned away here, so that ofList wraps it as one member instead of splitting it.
    if (!query<IGPString>(value) || (member && acceptsValue(member, value))) return nullptr;
    const String text = textOf(value);
    // The type's own reading comes first; only if it fails or leaves nothing is the text tried as
    // a table with named choices.
    if (type->CreateValue(text, read.out()) != S_OK || !isFilled(read.get()))
      read = tableOfNames(type, domain, text);
    return read ? readFrom(value, read) : nullptr;
  }

  // "%workspace%/roads". In conditions "%" stands for any text.
  ComPtr<IGPValue> withVariables(IGPValue* value, IGPDataType* type) const {
    ComPtr<IGPDataType> own;
    if (!variables_ || isForeign(value) || textOf(value).Find(L'%') < 0 || query<IGPExpressionType>(type))
      return value;
    // The value's own type counts too, not just the parameter's: a condition such as "name LIKE
    // '%road%'" may be given to a parameter of another type, and its percent signs must survive.
    if (FAILED(value->get_DataType(own.out())) || query<IGPExpressionType>(own)) return value;
    const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
    ComPtr<IGPValue> resolved;
    if (expander) expander->ResolveValue(value, variables_.get(), resolved.out());
    if (!resolved) return value;
    return resolved;
  }

  // What kind of data a text names, or a path that nobody has looked at, is seen where it lies. The layer that an
  // output names is still to come.
  ComPtr<IGPValue> foundData(IGPDataType* type, const ComPtr<IGPValue>& given) const {
    if (!variables_ || isForeign(given.get()) || !namesData(type)) return given;
    // Two kinds of value are looked up: a plain text that the type does not accept, and a data
    // element that holds nothing but its path. Anything else is kept, though an input layer may
    // still be replaced by the layer in its file. If the lookup finds nothing, the value stays.
    const bool isPlain = static_cast<bool>(query<IGPString>(given));
    const auto value = use_ == For::input && !isPlain ? inputByNow(given, type) : given;
    if (isPlain ? acceptsValue(type, value.get()) : !isBarePath(value.get()))
      return use_ == For::input && query<IGPLayer>(value) ? layerInFile(type, value) : value;
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> found;
    const KeptError quiet;
    if (utilities) utilities->MakeValueForType(pieceOfText(textOf(value.get())), type, found.out());
    return found ? layerInFile(type, found) : value;
  }
  // Raster tools ask their inputs for extent and cells, of which the file of a layer says nothing, nor does a layer's
  // value that only names it. Others go through the layers of a group.
  ComPtr<IGPValue> layerInFile(IGPDataType* type, const ComPtr<IGPValue>& file) const {
    const String path = textOf(file.get());
    // One of three signs is enough: a data element, selected rows, or a member count above zero.
    // The layer file is then not opened.
    const bool isKnown = query<IGPLayer>(file) && (elementIn(file.get()) || selectedRowsOf(file.get()) ||
                                                   told(file, &IGPCompositeLayer::get_Count));
    const bool takesAll = query<IGPGSXGeoDataType>(type) || query<IGPRasterDataType>(type);
    const bool takesGroups = static_cast<bool>(query<IGPCompositeLayerType>(type));
    const KeptError quiet;
    ComPtr<ILayer> layer;
    // The checks run from cheap to costly, so a file is opened only for a type that needs it and a
    // path ending in ".lyr". Types for composite layers then take group layers only; the others
    // take raster layers, and feature layers where the type takes all geodata.
    if (isKnown || (!takesAll && !takesGroups && dataTypeName(type) != L"GPRasterLayer") ||
        !path.EndsWithNoCase(L".lyr") || FAILED(openedLayerFile(fullCatalogPath(path, workspace_), layer)) ||
        !(takesGroups ? query<IGroupLayer>(layer) != nullptr
                      : query<IRasterLayer>(layer) || (takesAll && query<IFeatureLayer>(layer))))
      return file;
    const auto value = valueOfLayer(query<IUnknown>(layer).get());
    // A layer whose data cannot be told would answer no more than its file does, so the file is
    // kept. Groups are exempt.
    if (!takesGroups && !elementIn(value.get())) return file;
    // The value goes on naming the file, not the layer inside it, so its text stays the path that
    // was given.
    query<IGPLayer>(value)->put_NameString(path);
    return withConditionOf(value, file.get());
  }
  // What a model will make is described before it lies there.
  static bool isBarePath(IGPValue* value) {
    const auto element = query<IDataElement>(value);
    VARIANT_BOOL described = VARIANT_FALSE;
    if (!element || FAILED(element->get_FullPropsRetrieved(&described)) || described) return false;
    // A clone is set anew from the value's own text and compared with the value. If the two are
    // equal, the value knows nothing beyond that text; a difference means that somebody has
    // described it, and that description must not be lost.
    const auto bare = cloneOf(ComPtr<IGPValue>(value));
    return bare && SUCCEEDED(bare->SetAsText(textOf(value), nullptr)) &&
           !AreClonesDifferent(bare.get(), value);
  }

  ComPtr<IGPValue> chosenFrom(IGPDataType* type, IGPDomain* domain, IGPValue* value) const {
    const String text = textOf(value);
    const auto chosen = codedValue(domain, text);
    // The value is replaced only if the stored code reads differently. With code "1" named "Yes",
    // the text "Yes" becomes "1", while "1" keeps the given object. Case counts here though not in
    // the search, so "all" becomes "ALL" if that is the code. The code may hold variables of its
    // own, hence the second pass.
    return chosen && textOf(chosen.get()) != text ? withVariables(chosen.get(), type) : value;
  }

  // A double for a parameter of doubles that was given a long. Data and values of any type are used as they
  // come.
  static ComPtr<IGPValue> asOwnOf(IGPDataType* type, const ComPtr<IGPValue>& value) {
    // These values are passed on without conversion: those already of the type, those for types
    // that name data or combine several types, variants, and record sets that the type accepts.
    if (isOfType(type, value.get()) || query<IGPCompositeDataType>(type) || namesData(type) ||
        dataTypeName(type) == L"GPVariant" || (query<IGPRecordSet>(value) && acceptsValue(type, value.get())))
      return value;
    const bool isExtent = dataTypeName(type) == L"GPExtent";
    ComPtr<IGPValue> own;
    const KeptError quiet;
    // The conversion goes by text: a long 3 is written as "3" and read again as a double. Values
    // that the type would not accept are not tried this way unless they are strings.
    if (acceptsValue(type, value.get()) || query<IGPString>(value))
      type->CreateValue(textOf(value.get()), own.out());
    if (!own && isExtent) own = extentOf(value.get());
    // The special ways for extents and coordinate systems are used only if the text gave nothing.
    // If they fail too, the given value is returned.
    if (!own && makesSystem(type)) own = systemOf(type, value.get());
    // The text of an area does not name its coordinate system.
    if (const auto area = query<IGPEnvelope>(value); own && area && isExtent) {
      ComPtr<IEnvelope> envelope;
      area->get_Envelope(envelope.out());
      query<IGPExtent>(own)->PutExtent(qiroGPExtentGiven, envelope.get());
    }
    return own ? readFrom(value.get(), own) : value;
  }

  ComPtr<IGPValue> inItsPlace(const ComPtr<IGPValue>& output) const {
    const auto element = query<IDataElement>(output);
    BString path;
    if (!element || workspace_.IsEmpty() || FAILED(element->get_CatalogPath(path.out()))) return output;
    // An output that already has its full path is returned as the same object, which tells callers
    // that nothing has changed. Otherwise the path is set on a clone, as the given output may
    // still be held by its parameter.
    const String full = outputCatalogPath(path.c_str(), workspaceFor(output.get(), workspace_));
    if (full == path.c_str()) return output;
    const auto placed = cloneOf(output);
    if (placed) query<IDataElement>(placed)->put_CatalogPath(full);
    return placed ? placed : output;
  }

  // Null without environments; several steps take this as the sign to leave a value alone.
  ComPtr<IGPVariableManager> variables_;
  For use_;
  bool isByNow_;
  String workspace_;  // where that belongs
};

ComPtr<IGPValue> meantValue(IGPParameter* parameter, IGPValue* given, IGPEnvironmentManager* environments,
                            bool isByNow) {
  ComPtr<IGPDataType> type;
  ComPtr<IGPDomain> domain;
  if (!parameter || !given) return given;
  parameter->get_DataType(type.out());
  parameter->get_Domain(domain.out());
  // Data is tested first because such parameters are outputs as well; the plain output case is
  // left for those that make something else, such as layers.
  const auto use = makesData(parameter)  ? Meaning::For::data
                   : isOutput(parameter) ? Meaning::For::output
                                         : Meaning::For::input;
  // Renewing a description makes sense for inputs only, as an output's data may not exist yet or
  // is about to be replaced.
  return Meaning(environments, use, isByNow && use == Meaning::For::input)
      .of(given, type.get(), domain.get());
}

}  // namespace

ComPtr<IGPValue> meantValue(IGPParameter* parameter, IGPValue* given, IGPEnvironmentManager* environments) {
  return meantValue(parameter, given, environments, false);
}

ComPtr<IGPValue> plainText(const String& text) {
  const auto value = create<IGPString>(CLSID_GPString);
  if (value) value->put_Value(text);
  return query<IGPValue>(value);
}

ComPtr<IGPValue> valueOfType(IGPDataType* type, IGPValue* given) {
  // Without environments no variables are filled in and no data is looked up at this point. The
  // type and the parts of lists and tables are still converted.
  const auto meant = Meaning(nullptr, Meaning::For::input).of(given, type, nullptr);
  ComPtr<IGPValue> made;
  if (!isFilled(meant.get())) return nullptr;
  // An accepted value that came through unchanged is cloned, because the caller was promised an
  // object of its own.
  if (acceptsValue(type, meant.get())) return meant == given ? cloneOf(meant) : meant;
  const KeptError quiet;
  const String text = textOf(meant.get());
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // Which of several kinds of data it is, is seen where it lies.
  if (query<IGPCompositeDataType>(type) && utilities && !isForeign(meant.get())) {
    utilities->MakeValueForType(pieceOfText(text), type, made.out());
  } else {
    type->CreateValue(text, made.out());
  }
  // A result that is empty or that the type does not accept counts as none, so the caller needs no
  // further test.
  return isFilled(made.get()) && acceptsValue(type, made.get()) ? readFrom(meant.get(), made) : nullptr;
}

HRESULT takeAsMeant(IArray* parameters, IGPEnvironmentManager* environments) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    bool isMade = false;
    if (!parameter) continue;
    // A failure ends the loop at once, and the parameters before this one keep their new values. A
    // GivenValues object made beforehand restores them.
    RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(parameter.get(), value.out(), &isMade));
    const auto meant =
        meantValue(parameter.get(), value.get(), environments, !isToCome(isMade, environments));
    // Parameters whose value is already what it means are not written to, so they keep the object
    // they hold, a variable included if it was unpacked to the same value.
    if (!meant || meant == value) continue;
    RETURN_IF_FAILED(GPFunctionBase::PackGPValue(meant.get(), parameter.get()));
  }
  return S_OK;
}

GivenValues::GivenValues(IArray* parameters, Of which) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    if (!parameter || which == Of::none || (which == Of::inputs && isOutput(parameter.get()))) continue;
    // The value is taken as it stands in the parameter, without unpacking, so a variable is later
    // put back as the variable and not as its content. Null is remembered too.
    held_.push_back({parameter, told(parameter, &IGPParameter::get_Value)});
  }
}

GivenValues::~GivenValues() {
  for (const auto& [parameter, value] : held_) query<IGPParameterEdit>(parameter)->putref_Value(value.get());
}

ModelVariables::ModelVariables(IArray* parameters) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (parameter) parameter->get_Value(value.out());
    const auto variable = query<IGPVariable>(value);
    // Only parameters that hold a variable take part; the others keep their value and are not
    // remembered.
    const auto copy = variable ? query<IGPValue>(copyOfVariable(variable.get())) : nullptr;
    // A parameter is remembered only after it has taken the copy, so the destructor does not touch
    // one that was never changed.
    if (!copy || FAILED(query<IGPParameterEdit>(parameter)->putref_Value(copy.get()))) continue;
    held_.push_back({parameter, value});
  }
}

ModelVariables::~ModelVariables() {
  for (const auto& [parameter, variable] : held_) {
    ComPtr<IGPValue> made;
    // The result has to be read before the variable is put back, since until then the parameter
    // holds the copy that the tool wrote to. For outputs it is packed into the model's own
    // variable; variables of inputs return without a new content.
    GPFunctionBase::UnpackGPValue(parameter.get(), made.out());
    if (isOutput(parameter.get()) && made)
      GPFunctionBase::PackGPValue(made.get(), query<IUnknown>(variable).get());
    query<IGPParameterEdit>(parameter)->putref_Value(variable.get());
  }
}

HRESULT valueOfText(IGPParameter* parameter, const String& text, IGPValue** value) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  BString workspace;
  ComPtr<IGPDataType> type;
  RETURN_IF_FAILED(utilities->get_CurrentWorkspace(workspace.out()));
  RETURN_IF_FAILED(parameter->get_DataType(type.out()));
  // Where a path with variables leads is known once they are filled in. Neither a layer of that name nor the
  // data that lies there now says anything of what will be made.
  if (makesData(parameter) && text.Find(L'%') < 0) {
    // An empty value of the type shows which kind of data will be made, and the workspace is
    // chosen by that kind. The text is then completed to a full path and read by the type alone,
    // without a look at existing data.
    ComPtr<IGPValue> kind;
    RETURN_IF_FAILED(type->CreateValue(nullptr, kind.out()));
    return type->CreateValue(
        outputCatalogPath(textOfPiece(text), workspaceFor(kind.get(), workspace.c_str())), value);
  }
  const HRESULT hr = utilities->MakeValueForType(text, type.get(), value);
  // Success without a value is not enough, so both are tested. After that come a table with named
  // choices and, for extents only, the extent of the data that the text names. If all fail, the
  // caller gets the result code of this first attempt.
  if (hr == S_OK && *value) return hr;
  ComPtr<IGPDomain> domain;
  parameter->get_Domain(domain.out());
  if (const auto named = tableOfNames(type.get(), domain.get(), text)) return named.copyTo(value);
  if (dataTypeName(type.get()) != L"GPExtent") return hr;
  const auto extent = extentOf(plainText(textOfPiece(text)).get());
  return extent ? extent.copyTo(value) : hr;
}

// The code itself goes before a name: one choice may be called as another is stored.
ComPtr<IGPValue> codedValue(IGPDomain* domain, const String& text) {
  const auto codes = query<IGPCodedValueDomain>(domain);
  std::int32_t count = 0;
  ComPtr<IGPValue> named;
  if (codes) codes->get_CodeCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    BString name;
    if (FAILED(codes->get_Value(i, value.out())) || !value) continue;
    // A matching code ends the search, while the first matching name only waits. With code "1"
    // named "2" and code "2" named "1", the text "2" first notes code "1" by its name, then finds
    // code "2" and returns that. Both ways return a clone, so the domain's own value cannot be
    // changed by the caller.
    if (textOf(value.get()).CompareNoCase(text) == 0) return cloneOf(value);
    codes->get_Name(i, name.out());
    if (!named && name.CompareNoCase(text) == 0) named = value;
  }
  return cloneOf(named);
}

}  // namespace qiro
