// A layer behind an address whose rows come as a record set, wherever they lie.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/json/json.h"

namespace qiro {

struct IQueryFilter;
struct IRecordSet;
struct IWorkspace;

struct IRecordSetLayerMetaData : IUnknown {
  static constexpr GUID iid = "{7B50CA80-0202-4BF0-A3FD-9663B2C6B01C}"_guid;
  // The token and the referer, which may be null, are for the layer's server.
  virtual HRESULT Initialize(const wchar_t* url, const wchar_t* token, const wchar_t* referer) = 0;
  virtual HRESULT SetScratchWorkspace(IWorkspace* workspace) = 0;  // where downloads go; null changes nothing
  virtual HRESULT SetMaxDownloadSize(std::int32_t rows) = 0;
  virtual HRESULT GetLayerDef(IJSONObject** definition) = 0;
  virtual HRESULT GetRecordSet(IQueryFilter* filter, IRecordSet** recordSet) = 0;
  virtual HRESULT GetRowCount(std::int32_t* count) = 0;
  // The names of fields that a download has changed, with the new ones; nothing is written when there are
  // none.
  virtual HRESULT GetChangedFields(IPropertySet** changed) = 0;
  virtual HRESULT GetDefinitionQuery(BSTR* query) = 0;  // nothing is written for an empty one
  virtual HRESULT GetUpdatedUrl(BSTR* url, BSTR* token, BSTR* referer) = 0;  // the address that is asked
  virtual HRESULT get_IsOwner(VARIANT_BOOL* owner) = 0;
  virtual HRESULT get_IsRecordSetAvailable(VARIANT_BOOL* available) = 0;
  virtual HRESULT get_IsFederationMatch(
      VARIANT_BOOL* match) = 0;  // whether its server is one of the portal's
  virtual HRESULT get_IsHosted(VARIANT_BOOL* hosted) = 0;
  virtual HRESULT GetPortalErrorMessage(BSTR* message) = 0;  // JSON; nothing is written without a failure
  virtual HRESULT get_IsDataDownloaded(VARIANT_BOOL* downloaded) = 0;
};

}  // namespace qiro
