/*
 * Turns sets of properties into bytes and back by saving them to a stream in memory and loading
 * them from one. bytesOf and propertiesFrom are each other's inverse and throw on failure, while
 * propertiesIfKnown answers with null. fieldsNamedIn looks into a set that has been loaded.
 */
#include "platform/geodatabase/workspace/keptproperties.h"

#include "platform/com/answer.h"
#include "platform/com/stream.h"
#include "platform/text/objectstream.h"
#include "platform/text/property.h"

namespace qiro {

std::string bytesOf(IPropertySet* properties) {
  ComPtr<IStream> stream;
  check(CreateMemoryStream(stream.out()));
  check(SaveObject(properties, stream.get(), 0));
  void* data = nullptr;
  ULONG size = 0;
  check(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
  // The size is passed along because the bytes may contain zeros, at which a plain C string would
  // end.
  return {static_cast<const char*>(data), size};
}

ComPtr<IPropertySet> propertiesFrom(std::string bytes) {
  ComPtr<IStream> stream;
  ComPtr<IPropertySet> properties;
  check(CreateMemoryStream(stream.out()));
  check(query<IMemoryBlob>(stream)->ImportFromMemory(bytes.data(), static_cast<ULONG>(bytes.size()), 0));
  check(LoadObject(properties, stream.get()));
  return properties;
}

ComPtr<IPropertySet> propertiesIfKnown(const std::string& bytes) {
  const KeptError quiet;
  ComPtr<IPropertySet> properties;
  return SUCCEEDED(answer([&] { properties = propertiesFrom(bytes); })) ? properties : nullptr;
}

std::vector<std::pair<std::wstring, std::wstring>> fieldsNamedIn(IPropertySet* properties) {
  std::vector<std::pair<std::wstring, std::wstring>> fields;
  if (!properties) return fields;
  for (const auto& [name, value] : propertiesOf(*properties)) {
    // The ending is compared with its letter case: "HeightField" counts, "Heightfield" does not.
    // Values that are not text are passed over.
    if (name.view().ends_with(L"Field") && value.isText())
      fields.emplace_back(name.view(), value.text().view());
  }
  return fields;
}

}  // namespace qiro
