// Metadata of tools and toolboxes: in streams, in files, and shown to the user. It is an XmlPropertySet
// (platform/objects/xmlpropertyset.h).
//
//   ComPtr<IPropertySet> metadata;
//   LoadMetadataFile(L"Buffer.xml", metadata.out());      // from the help folders
//   metadata->SetProperty(L"dataIdInfo/idPurp", Variant(L"Makes zones"));
//   SaveMetadataFile(L"/tools/Buffer.xml", metadata.get());
#pragma once

#include "platform/objects/xmlpropertyset.h"

namespace qiro::GeoprocessingUtil {

// In a stream: the number of bytes (4 bytes), then the stored property set.
HRESULT LoadMetadata(IStream* stream, IPropertySet** metadata);
HRESULT SaveMetadata(IStream* stream, int clearDirtyFlag, IPropertySet* metadata);

HRESULT LoadMetadataTemplate(IPropertySet** metadata);  // new and empty

// A name without a folder is looked for in the help folders (installation.h). S_FALSE and new metadata when
// there is no such file; a failure and new metadata when it cannot be read. No name: null, and nothing
// written.
HRESULT LoadMetadataFile(const wchar_t* name, IPropertySet** metadata);
HRESULT SaveMetadataFile(const wchar_t* name, IPropertySet* metadata);

HRESULT SetProcessingInstructions(IPropertySet* metadata);
// A property that holds the folder of the help, for links into it.
HRESULT SetVorlexHelpPath(IPropertySet* metadata, const wchar_t* property);
HRESULT RemoveVorlexHelpPath(IPropertySet* metadata, const wchar_t* property);

// Show metadata as a page in the user's browser. S_FALSE when there is none.
HRESULT ViewMetadata(IMetadata* item);
HRESULT ViewXMLPropertySet(IXmlPropertySet* metadata);

}  // namespace qiro::GeoprocessingUtil
