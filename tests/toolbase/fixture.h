// What the tests of the tool base share: short ways to make parameters, and a tool that shows the base's
// protected members.
#pragma once

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro::test {

// A tool with as little of its own as the base allows: it hands out a new, empty parameter array
// at each call and its run succeeds at once. The using declarations make the base's protected
// members public here, so that tests can call them directly on a PlainTool.
struct PlainTool final : public Object<GPFunctionBase> {
  PlainTool() : Object(L"Plain", CLSID_NULL) {}
  HRESULT get_ParameterInfo(IArray** parameters) override {
    return create<IArray>(CLSID_Array).copyTo(parameters);
  }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }

  using GPFunctionBase::CheckEditSession;
  using GPFunctionBase::CheckRequired;
  using GPFunctionBase::CleanupEditSession;
  using GPFunctionBase::CloneArray;
  using GPFunctionBase::GetAltered;
  using GPFunctionBase::GetValidated;
  using GPFunctionBase::SetupEditSession;
  using GPFunctionBase::TestParameterValue;
  using GPFunctionBase::TestValue;
};

// The result stays null if no data type has this name. What CreateValue answers is not looked at,
// so a test that depends on the value has to check the pointer.
inline ComPtr<IGPValue> valueOf(const wchar_t* dataType, const wchar_t* text) {
  ComPtr<IGPValue> value;
  if (const auto type = dataTypeByName(dataType)) type->CreateValue(text, value.out());
  return value;
}

// The name serves as display name, too. The setters' results are dropped, and a null value is
// handed on as null, which gives a parameter without a value.
inline ComPtr<IGPParameter> parameterOf(const wchar_t* name, const wchar_t* dataType,
                                        const ComPtr<IGPValue>& value,
                                        qiroGPParameterType need = qiroGPParameterTypeRequired,
                                        qiroGPParameterDirection direction = qiroGPParameterDirectionInput) {
  const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
  parameter->put_Name(name);
  parameter->put_DisplayName(name);
  parameter->putref_DataType(dataTypeByName(dataType).get());
  parameter->put_ParameterType(need);
  parameter->put_Direction(direction);
  parameter->putref_Value(value.get());
  return query<IGPParameter>(parameter);
}

// T follows from the list if its pointers have one type; an empty list needs it written out, as in
// arrayOf<IGPValue>({}).
template <class T>
ComPtr<IArray> arrayOf(std::initializer_list<ComPtr<T>> objects) {
  const auto array = create<IArray>(CLSID_Array);
  for (const auto& object : objects) array->Add(object.get());
  return array;
}

inline String textOf(IGPValue* value) {
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}
inline String textOf(const ComPtr<IGPValue>& value) { return textOf(value.get()); }

// "100/590 in needs a value.": a message's type, code and text.
inline String summaryOf(IGPMessages* messages, std::int32_t index) {
  ComPtr<IGPMessage> message;
  qiroGPMessageType type = qiroGPMessageTypeInformative;
  std::int32_t code = 0;
  BString text;
  // These three tests run from left to right, so a null list is never called. Tests can compare
  // the text without looking first whether there is a message.
  if (!messages || FAILED(messages->get_Message(index, message.out())) || !message) return L"none";
  message->get_Type(&type), message->get_ErrorCode(&code), message->get_Description(text.out());
  return String::formatted(L"%d/%d %s", static_cast<int>(type), code, text.c_str());
}

// Failures are reported with EXPECT, as ASSERT would need a function that returns nothing.
inline ComPtr<IGPEnvironmentManager> environments(
    std::initializer_list<std::pair<const wchar_t*, const wchar_t*>> settings = {}) {
  const auto manager = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  for (const auto& [name, text] : settings) {
    ComPtr<IGPEnvironment> setting;
    manager->FindEnvironment(name, setting.out());
    EXPECT_TRUE(setting) << "no such setting";
    EXPECT_EQ(manager->SetEnvironmentValue(setting.get(), Variant(text)), S_OK);
  }
  return manager;
}

}  // namespace qiro::test
