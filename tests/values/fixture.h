// Short ways to make values, and classes derived from the exported bases as any library derives them.
#pragma once

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/gp/parameter.h"
#include "platform/gp/tables.h"
#include "platform/text/bstring.h"

namespace qiro::test {

inline ComPtr<IGPDataType> type(const wchar_t* name) { return dataTypeByName(name); }

inline ComPtr<IGPValue> valueOf(const wchar_t* typeName, const wchar_t* text) {
  ComPtr<IGPValue> value;
  if (const auto made = type(typeName)) made->CreateValue(text, value.out());
  return value;
}

inline String textOf(const ComPtr<IGPValue>& value) {
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}

inline ComPtr<IArray> arrayOf(std::initializer_list<ComPtr<IGPValue>> values) {
  const auto array = create<IArray>(CLSID_Array);
  for (const auto& value : values) array->Add(value.get());
  return array;
}

// The code of an error message, 0 for a message without a fault, -1 for none.
inline std::int32_t errorOf(const ComPtr<IGPMessage>& message) {
  qiroGPMessageType kind = qiroGPMessageTypeInformative;
  std::int32_t code = 0;
  if (!message || FAILED(message->get_Type(&kind)) || FAILED(message->get_ErrorCode(&code))) return -1;
  return kind == qiroGPMessageTypeError ? code : 0;
}

inline bool areEqual(const ComPtr<IUnknown>& a, const ComPtr<IUnknown>& b) {
  VARIANT_BOOL equal = VARIANT_FALSE;
  return SUCCEEDED(query<IClone>(a)->IsEqual(query<IClone>(b).get(), &equal)) && equal;
}

// A value table with columns of the types and the records of a text.
inline ComPtr<IGPValueTable> valueTable(std::initializer_list<const wchar_t*> types,
                                        const wchar_t* text = nullptr) {
  const auto table = create<IGPValueTable>(CLSID_GPValueTable);
  for (const wchar_t* name : types) table->AddDataType(type(name).get());
  ComPtr<IGPMessage> message;
  if (text) query<IGPValue>(table)->SetAsText(text, message.out());
  return table;
}

}  // namespace qiro::test
