/*
 * Turns a fault code into an error message and lengthens its text with what would have been
 * accepted. setFault puts a whole new description, while nameChoices and nameTables read the one
 * that stands there and add to it, so they have to run after it. flawOfName goes the other way: it
 * reads the text of a refusal out of a message list of its own.
 */
#include "framework/utilities/faults.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/text/stringtable.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/utilities/datasetnames.h"

namespace qiro {

void setFault(IGPMessage* message, FaultCode code, std::initializer_list<FormatArg> inserts) {
  const auto edit = query<IGPMessageEdit>(message);
  // A code without a text in the catalogue still sets the type and the code; its description is
  // then made from an empty pattern.
  const auto* const text = installedMessages().find(code);
  if (!edit) return;
  edit->put_Type(qiroGPMessageTypeError);
  edit->put_ErrorCode(code);
  edit->put_Description(formatAny(text ? *text : std::wstring(), inserts).c_str());
}

namespace {

String codesOf(IGPCodedValueDomain* choices) {
  constexpr std::int32_t most = 20;
  std::int32_t count = 0;
  // More than 20 codes count as none at all, not as a shortened list.
  if (!choices || FAILED(choices->get_CodeCount(&count)) || count > most) return {};
  String words;
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    choices->get_Name(i, name.out());
    // Three codes read "A, B or C" and two "A or B"; a single one stands alone, as the first is
    // tested before the last.
    words += (i == 0 ? L"" : i == count - 1 ? L" or " : L", ") + String(name.c_str());
  }
  return words;
}

String limitsOf(IGPRangeDomain* range) {
  ComPtr<IGPValue> least, most;
  if (!range || FAILED(range->get_MinValue(least.out())) || FAILED(range->get_MaxValue(most.out())))
    return {};
  const String low = told(least, &IGPValue::GetAsText), high = told(most, &IGPValue::GetAsText);
  // A bound with an empty text counts as open: 1 without an upper one gives "1 or more", 1 and 5
  // give "1 to 5".
  if (low.IsEmpty()) return high.IsEmpty() ? String() : high + L" or less";
  return high.IsEmpty() ? low + L" or more" : low + L" to " + high;
}

void append(IGPMessage* message, const String& words) {
  const String fault = told(message, &IGPMessage::get_Description);
  query<IGPMessageEdit>(message)->put_Description((fault + L" " + words).c_str());
}

}  // namespace

void nameChoices(IGPMessage* message, IGPDomain* domain) {
  String words = codesOf(query<IGPCodedValueDomain>(domain).get());
  if (words.IsEmpty()) words = limitsOf(query<IGPRangeDomain>(domain).get());
  if (words.IsEmpty()) return;
  append(message, L"Use " + words + L".");
}

void nameTables(IGPMessage* message, const Place& geodatabase, bool isOfFeatures) {
  constexpr std::int32_t kMost = 10;
  const KeptError quiet;  // one that cannot be listed was refused all the same
  const auto workspace = SUCCEEDED(ClientWords::refuse(geodatabase)) ? geodatabase.workspace() : nullptr;
  if (!workspace) return;
  ComPtr<IArray> all;
  GeoprocessingUtil::GetAllDatasetNames(workspace.get(), all.out());
  String words, first;
  std::int32_t count = 0;
  for (const auto& each : elementsOf<IDatasetName>(all)) {
    const auto type = told(each, &IDatasetName::get_Type);
    // Feature classes pass in both cases, plain tables only where features are not asked for.
    if (type != qiroDTFeatureClass && (isOfFeatures || type != qiroDTTable)) continue;
    const String name = told(each, &IDatasetName::get_Name);
    if (count == 0) first = name;
    // The count runs on behind the tenth name, so 13 tables end in "and 3 more".
    if (count < kMost) words += (count == 0 ? L"" : L", ") + name;
    ++count;
  }
  if (count == 0) return append(message, L"It is a geodatabase without such tables.");
  if (count > kMost) words += String::formatted(L" and %d more", count - kMost);
  append(message, L"The name of a table follows behind that of its geodatabase, as in '" +
                      geodatabase.path() + L"/" + first + L"'. There are " + words + L".");
}

String flawOfName(IGPUtilities& utilities, const String& path, bool isOfFeatures) {
  const KeptError quiet;
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  ComPtr<IGPMessage> message;
  BString text;
  if (SUCCEEDED(GPFunctionBase::TestTableName(&utilities, path, isOfFeatures, found.get()))) return {};
  if (SUCCEEDED(found->get_Message(0, message.out())) && message) message->get_Description(text.out());
  return text.c_str();
}

}  // namespace qiro
