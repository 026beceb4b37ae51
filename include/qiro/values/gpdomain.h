// GPDomain: the base of parameter domains. A domain derives from it, tests values in MemberOf and
// keeps its own content.
#pragma once

#include "platform/com/clone.h"
#include "platform/com/object.h"
#include "platform/com/stream.h"
#include "platform/gp/domain.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

class GPDomain : public IGPDomain, public IXMLSerialize, public IClone, public IPersistStream {
 public:
  using Interfaces = InterfaceList<IGPDomain, IXMLSerialize, IClone, IPersistStream>;

  GPDomain() = default;
  explicit GPDomain(REFCLSID classId) : classId_(classId) {}

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT Clone(IClone** clone) override;  // a new object of the class id, then its Assign
  HRESULT GetClassID(CLSID* classId) override;
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return S_OK; }

 protected:
  // The value behind a model variable, or a chain of them.
  static HRESULT UnpackValue(IGPValue* value, IGPValue** unpacked);
  void SetModified(bool modified = true) { dirty_ = modified; }

 private:
  CLSID classId_;
  bool dirty_ = false;
};

}  // namespace qiro
