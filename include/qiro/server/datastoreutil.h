// Data that a server has already, in folders and databases that are registered with it: is it there, and what
// does the server call it?
//
//   if (DataStoreUtil::IsRegisteredLayer(layer, admin)) …      // nothing needs to be copied
//   if (DataStoreUtil::SwizzleLayer(layer, admin) == S_OK) …   // the layer shows the server's data now
//
// What re-points answers S_OK when it did, S_FALSE when no store has the data, and leaves everything as it
// was when it fails. Each call asks the server anew.
#pragma once

#include "platform/carto/layer.h"
#include "platform/geodatabase/name.h"
#include "platform/server/datastores.h"
#include "platform/text/bstring.h"

namespace qiro::DataStoreUtil {

HRESULT SwizzleLayer(ILayer* layer, IDiscoveryServerObjectAdmin* admin);
HRESULT SwizzleName(IName* name, IDiscoveryServerObjectAdmin* admin);
// A path, or the text of a connection to a database.
HRESULT SwizzlePath(const wchar_t* path, IDiscoveryServerObjectAdmin* admin, BSTR* swizzled);
HRESULT SwizzlePldFile(const wchar_t* connectionFile, IDiscoveryServerObjectAdmin* admin);

// Stores that the server alone can reach count, too.
bool IsRegisteredLayer(ILayer* layer, IDiscoveryServerObjectAdmin* admin);
bool IsRegisteredName(IName* name, IDiscoveryServerObjectAdmin* admin);
bool IsRegisteredPath(const wchar_t* text, IDiscoveryServerObjectAdmin* admin);

bool HasManagedDatabase(IDiscoveryServerObjectAdmin* admin);

// Whether both lead to the same version of the same database on the same server, as the same user.
bool AreConnPropsEqual(IPropertySet* first, IPropertySet* second);
// The server's path for one that lies in the item's folder.
HRESULT GetUpdatedWSPath(const String& path, IDiscoveryDataSpaceItem* item, BSTR* updated);
// Whether there is such a text; null when there is none.
bool GetBstrProperty(IPropertySet* properties, const wchar_t* name, BSTR* value);

}  // namespace qiro::DataStoreUtil
