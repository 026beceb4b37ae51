// Sets of object ids, and the selections of rows made of them.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct ICursor;
struct IQueryFilter;
struct ITable;

struct IEnumIDs : IUnknown {
  static constexpr GUID iid = "{1D090F20-396A-4338-82C2-A7010A38921B}"_guid;
  virtual HRESULT Next(std::int32_t* id) = 0;  // S_FALSE and -1 at the end
  virtual HRESULT Reset() = 0;
};

// Ids in ascending order, each once.
struct IFIDSet : IUnknown {
  static constexpr GUID iid = "{CE4BF147-CDE6-4A58-A9AB-4DB8BB3F7A83}"_guid;
  virtual HRESULT Add(std::int32_t id) = 0;
  virtual HRESULT Remove(std::int32_t id) = 0;
  virtual HRESULT Find(std::int32_t id, VARIANT_BOOL* found) = 0;
  virtual HRESULT Count(std::int32_t* count) = 0;
  virtual HRESULT IsEmpty(VARIANT_BOOL* empty) = 0;
  virtual HRESULT SetEmpty() = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT Next(std::int32_t* id) = 0;  // S_FALSE and -1 at the end
};
struct IFIDSetOperations : IUnknown {
  static constexpr GUID iid = "{ED3C0C61-0C11-49E1-9D71-F3D2CAFF085F}"_guid;
  virtual HRESULT Intersect(IFIDSet* other, IFIDSet** result) = 0;
  virtual HRESULT Union(IFIDSet* other, IFIDSet** result) = 0;
  virtual HRESULT Difference(IFIDSet* other, IFIDSet** result) = 0;
};
// IFIDSet, IFIDSetOperations, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_FIDSet = "{D79BDAF0-CAA8-11D2-B2BE-0000F878229E}"_guid;

// The same for large sets that are filled and combined.
struct IIdSet : IUnknown {
  static constexpr GUID iid = "{33572F5A-46C7-11D4-A124-00C04F6BDF0E}"_guid;
  virtual HRESULT Initialise(std::int32_t lower, std::int32_t expected) = 0;  // ids beyond still fit
  virtual HRESULT Add(std::int32_t id) = 0;
  virtual HRESULT Count(std::int32_t* count) = 0;
  virtual HRESULT Intersect(IIdSet* other, IIdSet** result) = 0;
  virtual HRESULT get_IDs(IEnumIDs** ids) = 0;
};
inline constexpr CLSID CLSID_IdSet = "{F59CCD31-46C6-11D4-A124-00C04F6BDF0E}"_guid;

enum qiroSelectionType : std::int32_t {
  qiroSelectionTypeIDSet = 1,
  qiroSelectionTypeSnapshot = 2,
  qiroSelectionTypeHybrid = 3,
};
enum qiroSelectionOption : std::int32_t {
  qiroSelectionOptionNormal = 1,
  qiroSelectionOptionOnlyOne = 2,
  qiroSelectionOptionEmpty = 3,
};
enum qiroSetOperation : std::int32_t {
  qiroSetUnion = 1,
  qiroSetIntersection = 2,
  qiroSetDifference = 3,  // this without the other
  qiroSetSymDifference = 4,
};
// How a new result changes the selection that is there.
enum qiroSelectionResultEnum : std::int32_t {
  qiroSelectionResultNew = 0,
  qiroSelectionResultAdd = 1,
  qiroSelectionResultSubtract = 2,
  qiroSelectionResultAnd = 3,
  qiroSelectionResultXOR = 4,
};

struct ISelectionSet : IUnknown {
  static constexpr GUID iid = "{712459EA-7209-4757-8995-F0A4D669040D}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Target(ITable** table) = 0;
  virtual HRESULT get_IDs(IEnumIDs** ids) = 0;
  virtual HRESULT Add(std::int32_t id) = 0;
  virtual HRESULT AddList(std::int32_t count, const std::int32_t* ids) = 0;
  virtual HRESULT RemoveList(std::int32_t count, const std::int32_t* ids) = 0;
  // The selected rows that pass the filter (null: all). The cursor offers IFeatureCursor for features.
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) = 0;
  virtual HRESULT Select(IQueryFilter* filter, qiroSelectionType type, qiroSelectionOption option,
                         IUnknown* container, ISelectionSet** result) = 0;
  virtual HRESULT Combine(ISelectionSet* other, qiroSetOperation operation, ISelectionSet** result) = 0;
  virtual HRESULT Refresh() = 0;  // drops ids whose rows are gone
};

struct ISelectionSetUpdate : IUnknown {
  static constexpr GUID iid = "{86E26445-1C3F-474A-86D2-68DE818B715E}"_guid;
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) = 0;
};

// Marks a selection whose workspace counts as not being edited.
struct ISelectionOutsideEdit : IUnknown {
  static constexpr GUID iid = "{76C5D7A2-54F8-4622-9B9C-1D7EA1440366}"_guid;
};

}  // namespace qiro
