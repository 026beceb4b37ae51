// Class ids as objects and as answers.
#pragma once

#include "platform/com/comptr.h"
#include "platform/com/variant.h"

namespace qiro {

// The class of an object, asked without persistence.
struct IClassID : IUnknown {
  static constexpr GUID iid = "{9F9650F1-5F49-4041-BA0F-D10BAFF1D7BC}"_guid;
  virtual HRESULT GetClassID(CLSID* classId) = 0;
  virtual HRESULT GetProgID(BSTR* progId) = 0;
};

// Holds one identifier, so that it can be passed and stored as an object.
struct IUID : IUnknown {
  static constexpr GUID iid = "{1714D59B-FB22-11D1-94A2-080009EEBECB}"_guid;
  virtual HRESULT put_Value(const VARIANT& value) = 0;  // the identifier's text, or a programmatic name
  virtual HRESULT get_Value(VARIANT* value) = 0;
  virtual HRESULT Compare(IUID* other, VARIANT_BOOL* equal) = 0;
};

struct IUidGuid : IUnknown {
  static constexpr GUID iid = "{3B916CDD-E139-11D2-9F38-00C04F6BC61A}"_guid;
  virtual HRESULT SetGuid(REFGUID guid, std::int32_t subtype) = 0;
  virtual HRESULT GetGuid(GUID* guid) = 0;
};

// IUID, IUidGuid, IClone, IPersistStream, IXMLSerialize
inline constexpr CLSID CLSID_UID = "{78FF7FA1-FB2F-11D1-94A2-080009EEBECB}"_guid;

// A new identifier object, and the identifier in one (all zero for none).
ComPtr<IUID> makeUid(REFGUID guid);
GUID guidOf(IUID* uid);

}  // namespace qiro
