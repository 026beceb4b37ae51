/*
 * Indexes what the steps of a model read by the names of the data, and answers whether one of the
 * last steps reads a value that passes a test. The constructor walks the steps and enters their
 * inputs under keys taken from the text; `follow` enters variables again once they have other
 * values. A question looks up the keys of its path and then tests what the entries found hold at
 * that moment, so one that still stands under an outdated name does no harm.
 */
#include "framework/tools/laterreads.h"

#include <algorithm>

#include "framework/tools/toolmodel.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/saidname.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr wchar_t kAnyName[] = L"%";  // of texts whose variables are filled in later
constexpr wchar_t kNoPath[] = L"";

// Without what may be missing in another text for the same data: endings of files, owners in databases.
std::vector<String> keysOf(const String& text) {
  const GPCatalogPath path(text);
  // Without a dot ReverseFind gives -1, so Mid starts at 0 and keeps the whole name; `gis.roads`
  // becomes `roads`.
  const String file = path.GetFile(), inDatabase = file.Mid(file.ReverseFind(L'.') + 1);
  if (!path.GetDatabase().IsEmpty()) return {inDatabase};
  if (isPath(text) || file.Find(L'.') < 0) return {path.GetBaseName()};
  return {path.GetBaseName(), inDatabase};
}

std::vector<ValuePart> partsNow(const ComPtr<IGPValue>& source) {
  ComPtr<IGPValue> value;
  check(GPFunctionBase::UnpackGPValue(source.get(), value.out()));
  return membersOf(value.get());
}

}  // namespace

LaterReads::LaterReads(Steps steps) {
  forEachStep(steps, [&](const ComPtr<IMdProcess>& step, std::size_t behind) {
    for (const auto& parameter : elementsOf<IGPParameter>(told(step, &IMdProcess::get_Parameters)))
      if (parameter && !isOutput(parameter.get())) enter(told(parameter, &IGPParameter::get_Value), behind);
  });
}

// A variable is entered as the source itself, so that a later question sees the value it has by
// then. Variables inside a plain value are entered one by one, for the same reason.
void LaterReads::enter(const ComPtr<IGPValue>& source, std::size_t behind) {
  const auto variable = query<IGPVariable>(source);
  if (variable) variables_.try_emplace(variable.get(), behind);
  for (const ValuePart& part : partsNow(source)) {
    if (!variable && query<IGPVariable>(part.value)) {
      enter(part.value, behind);
      continue;
    }
    const String text = textOf(part.value.get());
    const Read read = {variable ? source : part.value, behind};
    const bool isText =
        !variable && (isPath(text) || (!query<IGPLayer>(part.value) && !query<IGPTableView>(part.value)));
    // Equal texts share one entry, while variables, and layers whose text is no path, are told
    // apart by their pointer.
    const Source one = isText ? Source(nullptr, text) : Source(read.source.get(), L"");
    for (const String& key : keysOf(text))
      byName_[key.Find(L'%') < 0 ? key : kAnyName].try_emplace(one, read);
    if (!isPath(text)) byName_[kNoPath].try_emplace(one, read);
  }
}

void LaterReads::follow(IArray* values) {
  for (const auto& parameter : elementsOf<IGPParameter>(values)) {
    const auto held = told(parameter, &IGPParameter::get_Value);
    const auto known = variables_.find(query<IGPVariable>(held).get());
    if (known != variables_.end()) enter(held, known->second);
  }
}

bool LaterReads::any(const String& path, std::size_t steps, const Test& test) const {
  const auto isUnder = [&](const String& key) { return anyUnder(key, steps, test); };
  return std::ranges::any_of(keysOf(path), isUnder) || isUnder(kAnyName);
}

bool LaterReads::anyName(std::size_t steps, const Test& test) const { return anyUnder(kNoPath, steps, test); }

bool LaterReads::anyUnder(const String& key, std::size_t steps, const Test& test) const {
  const auto found = byName_.find(key);
  if (found == byName_.end()) return false;
  return std::ranges::any_of(found->second, [&](const auto& each) {
    const Read& read = each.second;
    // Counted from the end: with 2 steps left, reads with 0 or 1 steps behind them still come, and
    // one with 2 is over.
    return read.behind < steps && std::ranges::any_of(partsNow(read.source), [&](const ValuePart& part) {
             return test(part.value.get());
           });
  });
}

}  // namespace qiro
