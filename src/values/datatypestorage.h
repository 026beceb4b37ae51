// Data types in streams and documents: never themselves, always by their name objects.
#pragma once

#include "platform/gp/datatype.h"
#include "platform/text/objectstream.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// Writes the name of the type, or of what replaces it in the stream's document release; a null
// object for none.
HRESULT SaveDataTypeName(IGPDataType* type, IStream* stream, BOOL clearDirty);
// Null when none was stored or its name opens to nothing.
HRESULT LoadDataTypeName(ComPtr<IGPDataType>& type, IStream* stream);
// Where no type was stored: that of the value, or the default one with an empty value.
void CompleteTypeAndValue(ComPtr<IGPDataType>& type, ComPtr<IGPValue>& value);

HRESULT AddXmlDataTypeName(IXMLSerializeData* data, IGPDataType* type);
HRESULT ReadXmlDataTypeName(IXMLSerializeData* data, ComPtr<IGPDataType>& type);

}  // namespace qiro
