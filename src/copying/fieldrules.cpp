/*
 * Decides whether an input field may be mapped to an output field under a merge rule, and words
 * the errors for mappings and values that do not fit. Types and rules are kept as bit sets:
 * acceptedFor gives both sets for an input type, and CheckFieldConversionRules looks up the rule
 * and the output type in them.
 */
#include "qiro/copying/fieldrules.h"

#include <initializer_list>

#include "platform/com/createinstance.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {
namespace {

enum : std::int32_t {
  kCannotMap = 278,
  kTypesDoNotFit = 1154,
  kRuleDoesNotFit = 1155,
  kValueDoesNotFit = 1156
};

// Members 1 and 4 give 2 + 16 = 18. Each member has to lie between 0 and 31 to have a bit.
template <class T>
constexpr std::uint32_t setOf(std::initializer_list<T> members) {
  std::uint32_t bits = 0;
  for (const T member : members) bits |= 1u << member;
  return bits;
}

constexpr std::uint32_t kNumbers = setOf({qiroFieldTypeSmallInteger, qiroFieldTypeInteger,
                                          qiroFieldTypeSingle, qiroFieldTypeDouble, qiroFieldTypeOID});
constexpr std::uint32_t kText = setOf({qiroFieldTypeString}), kDate = setOf({qiroFieldTypeDate});

struct Accepted {
  std::uint32_t types;  // of output fields
  std::uint32_t rules;
};

Accepted acceptedFor(qiroFieldType input) {
  // Bits 1 to 12 are set, so a rule numbered 0 fits no number field.
  constexpr std::uint32_t everyRule = 0x1FFE;
  switch (input) {
    case qiroFieldTypeSmallInteger:
    case qiroFieldTypeInteger:
    case qiroFieldTypeSingle:
    case qiroFieldTypeDouble:
      return {kNumbers | kText, everyRule & ~setOf({qiroGPFieldMapMergeRuleJoin})};
    case qiroFieldTypeString:
      return {kNumbers | kText | kDate, setOf({qiroGPFieldMapMergeRuleMin, qiroGPFieldMapMergeRuleMax,
                                               qiroGPFieldMapMergeRuleJoin, qiroGPFieldMapMergeRuleFirst,
                                               qiroGPFieldMapMergeRuleLast, qiroGPFieldMapMergeRuleCount})};
    case qiroFieldTypeDate:
      return {kText | kDate,
              setOf({qiroGPFieldMapMergeRuleMin, qiroGPFieldMapMergeRuleMax, qiroGPFieldMapMergeRuleMean,
                     qiroGPFieldMapMergeRuleMedian, qiroGPFieldMapMergeRuleFirst, qiroGPFieldMapMergeRuleLast,
                     qiroGPFieldMapMergeRuleMode})};
    case qiroFieldTypeOID:
    case qiroFieldTypeUnknown:
      // With both sets empty, no rule fits, so such a field is refused on account of its rule
      // before its type is looked at.
      return {0, 0};
    default:
      // Other types go only into their own type, and of several values only the first or last can
      // be taken, as nothing is computed from them.
      return {setOf({input}), setOf({qiroGPFieldMapMergeRuleFirst, qiroGPFieldMapMergeRuleLast})};
  }
}

bool contains(std::uint32_t set, std::int32_t member) {
  // The range is tested first because a shift by a negative number or by 32 and more is undefined.
  return member >= 0 && member < 32 && (set >> member & 1);
}

template <class... Inserts>
String catalogueText(IGPErrorService* service, std::int32_t code, const Inserts&... inserts) {
  BString text;
  if (service) service->GetCodeText(code, text.out());
  return formatAny(text.view(), std::initializer_list<FormatArg>{FormatArg(inserts)...});
}

}  // namespace

HRESULT CheckFieldConversionRules(IField* inputField, qiroGPFieldMapMergeRule rule, IField* outputField,
                                  IGPMessages* messages) {
  if (!inputField || !outputField) return E_POINTER;
  const Accepted accepted = acceptedFor(outputs::typeOf(inputField));
  // The rule comes before the type and picks the message: a text under the mean is refused for its
  // rule, whatever the output field is.
  const bool ruleFits = contains(accepted.rules, rule);
  if (ruleFits && contains(accepted.types, outputs::typeOf(outputField))) return S_OK;

  const auto service = create<IGPErrorService>(CLSID_GPUtilities);
  const String name = outputs::nameOf(inputField);
  const String text = ruleFits
                          ? catalogueText(service.get(), kTypesDoNotFit, name, outputs::nameOf(outputField))
                          : catalogueText(service.get(), kRuleDoesNotFit, name);
  if (service) service->AddWithText(qiroGPMessageTypeError, kCannotMap, text, messages);
  return E_FAIL;
}

// Always returns E_FAIL, so that a caller can report and leave in one statement.
HRESULT VariantChangeTypeError(const Variant& value, std::int32_t objectId, const String& fieldName,
                               IGPMessages* messages) {
  GPFunctionBase::AddMessageArgs(qiroGPMessageTypeError, kValueDoesNotFit, messages, objectId, value.text(),
                                 fieldName);
  return E_FAIL;
}

// An empty value gives an empty text, which can still be cut like any other.
String ConvertVariantToString(const Variant& value) { return value.isEmpty() ? String() : value.text(); }

}  // namespace qiro
