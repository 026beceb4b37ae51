// Files that came with a value: inside it, by an address, or, where that is allowed, by a path of this
// machine.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/servicevalues.h"
#include "platform/text/filesystempath.h"
#include "src/server/sender.h"

namespace qiro {

// The local type for a service's files; null for what needs none.
ComPtr<IGPDataType> localTypeFor(IGPDataType* type);

// What the other side calls a file or its format: only a name, never a way to another folder.
String plainFileName(const String& name, const wchar_t* otherwise);
String plainExtension(const String& extension);  // letters and digits; throws for others

// Answers where the file is: the target, or the path that the value names. Throws.
String receiveFile(IGDSData& data, const FileSystemPath& target, const Sender& sender);

// In a folder that others write to at the same time they take the first free name. Throw.
struct FreePlace {
  String folder, baseName, extension;
};
ComPtr<IDataElement> placeRasterData(IGPRasterData& value, const FreePlace& place, const Sender& sender);
ComPtr<IDataElement> placeDataFile(IGPDataFile& value, const FreePlace& place, const Sender& sender);

}  // namespace qiro
