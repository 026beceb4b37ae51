// Copies a piece of data with everything that belongs to it: domains, subtypes, attachments, indexes,
// metadata, and relationships between classes that both come along.
//
//   CopyData(name, L"/data/city.gdb/roads", nullptr, L"/data/out.gdb/streets", outName, nullptr, L"",
//   nullptr,
//            false, true, nullptr, nullptr, nullptr, false, nullptr, nullptr, nullptr, nullptr);
//
// The data may be a dataset, a feature dataset, a workspace, a locator, a file or a folder. What fails, or is
// cancelled by the running tool's user, leaves nothing in the target.
#pragma once

#include "platform/com/array.h"
#include "platform/geodatabase/name.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/datatype.h"

namespace qiro::GeoprocessingUtil {

// `sourcePath`, `targetPath`: catalog paths; the last part of the target's is the wanted name. `target`: the
// name of a workspace or feature dataset. Pointers may be null where nothing is wanted.
//
// - `keepList`: names; of a feature dataset only these are copied, and what they are related to. The name of
//   the source's workspace in it stands for all of that workspace.
// - `extent`: only features that meet it; tables come whole.
// - `copiedSources`, `copiedTargets`: receive what went where, when a remote database is copied into a local
// one.
// - `keepDatasetNames`: what lies in a container is not renamed after the output.
// - `renameFrom` and the three after it: datasets by name, their new names, their types (ConvertStringIntoDT)
//   and configuration keywords, at the same places. Shorter lists count as filled up with empty texts.
//
// S_FALSE, with a warning, when only a schema was wanted of data that can only be copied whole.
HRESULT CopyData(IName* source, const wchar_t* sourcePath, IGPDataType* dataType, const wchar_t* targetPath,
                 IName* target, IArray* keepList, const wchar_t* configKeyword, IEnvelope* extent,
                 bool schemaOnly, bool extractRasterContainers, ISpatialReference* outputSpatialReference,
                 IArray* copiedSources, IArray* copiedTargets, bool keepDatasetNames,
                 IStringArray* renameFrom, IStringArray* renameTo, IStringArray* renameTypes,
                 IStringArray* renameKeywords);

// Warns that a path was not copied because it has no schema of its own.
void GenerateSchemaWarningMessage(const wchar_t* path);

}  // namespace qiro::GeoprocessingUtil
