// What keeps its metadata as a text gives it as an object as well, for those who show or change it.
#pragma once

#include <string>
#include <string_view>

#include "platform/com/object.h"
#include "platform/geodatabase/dataset.h"
#include "platform/objects/xmlpropertyset.h"

namespace qiro {

class DocumentedObject : public IMetadataAccess, public IMetadata {
 public:
  using Interfaces = InterfaceList<IMetadataAccess, IMetadata>;

  HRESULT get_Metadata(IPropertySet** metadata) final;  // S_FALSE and null where there is none
  HRESULT putref_Metadata(IPropertySet* metadata) final;
  HRESULT Update(std::int32_t action, std::int32_t interval) final { return Synchronize(action, interval); }
};

// The document that lies beside a file: "relief.tif.xml". Empty for none; no text takes it away.
inline constexpr const wchar_t* kMetadataEnding = L".xml";
std::wstring metadataBeside(std::wstring_view file);
void putMetadataBeside(std::wstring_view file, const wchar_t* xml);

}  // namespace qiro
