#include "tests/support/valuecases.h"

#include <gtest/gtest.h>

#include <ostream>
#include <stdexcept>
#include <vector>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/xml/serializer.h"

namespace qiro::test {
namespace {

String textOf(IGPValue* value) {
  BString text;
  EXPECT_EQ(value->GetAsText(text.out()), S_OK);
  return text.c_str();
}

bool isEmpty(IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_FALSE;
  EXPECT_EQ(value->IsEmpty(&empty), S_OK);
  return empty != VARIANT_FALSE;
}

bool isEqual(IGPValue* a, IGPValue* b) {
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(query<IClone>(a)->IsEqual(query<IClone>(b).get(), &equal), S_OK);
  return equal != VARIANT_FALSE;
}

ComPtr<IGPValue> valueFrom(const ValueCase& value, const wchar_t* text) {
  auto made = create<IGPValue>(value.classId);
  if (!made) throw std::runtime_error("the class is not registered");
  EXPECT_EQ(made->SetAsText(text, nullptr), S_OK) << toUtf8(text);
  return made;
}

ComPtr<IGPValue> filled(const ValueCase& value) {
  auto made = valueFrom(value, value.text);
  if (value.fill) value.fill(*made.get());
  return made;
}

std::vector<char> streamOf(IGPValue* value) {
  ComPtr<IStream> stream;
  EXPECT_EQ(CreateMemoryStream(stream.out()), S_OK);
  EXPECT_EQ(SaveObject(value, stream.get(), true), S_OK);
  ULARGE_INTEGER size = 0;
  stream->Seek(0, STREAM_SEEK_CUR, &size);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  std::vector<char> bytes(size);
  EXPECT_EQ(KelStreamRead(stream.get(), bytes.data(), static_cast<ULONG>(size)), S_OK);
  return bytes;
}

HRESULT valueIn(const std::vector<char>& bytes, std::size_t size, ComPtr<IGPValue>& value) {
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  stream->Write(bytes.data(), static_cast<ULONG>(size), nullptr);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  return LoadObject(value, stream.get());
}

}  // namespace

std::ostream& operator<<(std::ostream& out, const ValueCase& value) { return out << toUtf8(value.dataType); }

void expectTextGoesRound(const ValueCase& value) {
  const auto made = create<IGPValue>(value.classId);
  ASSERT_TRUE(made) << "the class is not registered";
  EXPECT_TRUE(isEmpty(made.get()));
  EXPECT_EQ(textOf(made.get()), L"");

  ASSERT_EQ(made->SetAsText(value.text, nullptr), S_OK);
  EXPECT_FALSE(isEmpty(made.get()));
  EXPECT_EQ(toUtf8(textOf(made.get()).view()), toUtf8(value.text));
  EXPECT_TRUE(isEqual(made.get(), valueFrom(value, value.text).get()));
  EXPECT_FALSE(isEqual(made.get(), valueFrom(value, value.other).get()));
  EXPECT_FALSE(isEqual(made.get(), create<IGPValue>(value.classId).get()));

  ComPtr<IGPDataType> type;
  ASSERT_EQ(made->get_DataType(type.out()), S_OK);
  ASSERT_TRUE(type) << "no factory knows its data type";
  EXPECT_EQ(toUtf8(dataTypeName(type.get()).view()), toUtf8(value.dataType));
  ComPtr<IGPValue> ofType;
  ASSERT_EQ(type->CreateValue(value.text, ofType.out()), S_OK);
  EXPECT_TRUE(isEqual(made.get(), ofType.get()));

  EXPECT_EQ(made->Empty(), S_OK);
  EXPECT_TRUE(isEmpty(made.get()));
  EXPECT_EQ(textOf(made.get()), L"");
}

void expectWrongTextChangesNothing(const ValueCase& value) {
  if (!value.wrong) return;
  const auto made = filled(value);
  ComPtr<IGPMessage> message;
  made->SetAsText(value.wrong, message.out());
  ASSERT_TRUE(message) << "nobody is told why";
  VARIANT_BOOL error = VARIANT_FALSE;
  message->IsError(&error);
  EXPECT_TRUE(error);
  EXPECT_TRUE(isEqual(made.get(), filled(value).get()));
}

void expectCopiesAreTheirOwn(const ValueCase& value) {
  const auto made = filled(value);
  const auto copy = cloneOf(made);
  ASSERT_TRUE(copy);
  EXPECT_FALSE(isSameObject(made, copy));
  EXPECT_TRUE(isEqual(made.get(), copy.get()));
  EXPECT_EQ(textOf(copy.get()), textOf(made.get()));
  copy->SetAsText(value.other, nullptr);
  EXPECT_FALSE(isEqual(made.get(), copy.get()));
  EXPECT_TRUE(isEqual(made.get(), filled(value).get())) << "a change of the copy reached the value";
}

void expectDocumentGoesRound(const ValueCase& value) {
  for (const auto& made : {filled(value), create<IGPValue>(value.classId)}) {
    String xml;
    ComPtr<IUnknown> read;
    ASSERT_EQ(objectToXml(made.get(), L"Value", xml), S_OK);
    ASSERT_EQ(objectFromXml(xml, read.out()), S_OK) << toUtf8(xml.view());
    const auto back = query<IGPValue>(read);
    ASSERT_TRUE(back);
    EXPECT_TRUE(isEqual(made.get(), back.get())) << toUtf8(xml.view());
    EXPECT_EQ(isEmpty(made.get()), isEmpty(back.get()));
  }
}

void expectStreamGoesRound(const ValueCase& value) {
  for (const auto& made : {filled(value), create<IGPValue>(value.classId)}) {
    const std::vector<char> bytes = streamOf(made.get());
    EXPECT_EQ(query<IPersistStream>(made)->IsDirty(), S_FALSE);
    ComPtr<IGPValue> back;
    ASSERT_EQ(valueIn(bytes, bytes.size(), back), S_OK);
    EXPECT_TRUE(isEqual(made.get(), back.get()));
    EXPECT_EQ(streamOf(back.get()), bytes);
  }
}

// A stream that ends early is a failure at every length; one with a wrong byte may be another value, but
// never a crash.
void expectDamagedStreamsAreRefused(const ValueCase& value) {
  std::vector<char> bytes = streamOf(filled(value).get());
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    ComPtr<IGPValue> back;
    EXPECT_TRUE(FAILED(valueIn(bytes, size, back))) << "cut after " << size << " of " << bytes.size();
    EXPECT_FALSE(back);
  }
  for (char& byte : bytes) {
    const char right = byte;
    ComPtr<IGPValue> back;
    byte = static_cast<char>(~right);
    if (SUCCEEDED(valueIn(bytes, bytes.size(), back)) && back) textOf(back.get());
    byte = right;
  }
}

}  // namespace qiro::test
