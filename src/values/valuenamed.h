#pragma once

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/utilities.h"
#include "platform/gp/value.h"

namespace qiro {

// The value that a text names: a layer or table view that `find` knows, else data that `accepts` takes. Null
// for any other text.
//
// The data is described without a data type: one that cannot be had would be made by its CreateValue.
template <class Find, class Accepts>
ComPtr<IGPValue> valueNamed(const wchar_t* text, Find find, Accepts accepts) {
  const auto utilities = text && *text ? create<IGPUtilities>(CLSID_GPUtilities) : nullptr;
  if (!utilities) return nullptr;
  if (auto known = find(*utilities)) return known;
  ComPtr<IDataElement> element;
  utilities->MakeDataElement(text, nullptr, element.out());
  const auto data = query<IGPValue>(element);
  if (!data || !accepts(data.get())) return nullptr;
  keepWords(data.get(), text);
  return data;
}

}  // namespace qiro
