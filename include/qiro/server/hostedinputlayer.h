// A feature layer that a service is given by its address, as the input of a tool.
//
//   const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
//   ComPtr<IRecordSet> rows;
//   layer->Initialize(L"https://example.org/server/rest/services/Roads/FeatureServer/0", token, L"");
//   if (FAILED(layer->GetRecordSet(filter, rows.out()))) … layer->GetPortalErrorMessage(…) …
//
// A hosted layer of the caller's organisation is read where it lies: the record set shows its table, and
// nothing is copied. All others are asked for their rows, in batches where they are many, and these come into
// a table of the scratch workspace. Either way the rows and fields are those that the layer shows.
//
// Without a server's request around it (platform/server/environment.h) the layer is always downloaded. One
// object is for one thread at a time.
#pragma once

#include <chrono>
#include <functional>
#include <vector>

#include "platform/geodatabase/recordset.h"
#include "platform/geodatabase/workspace.h"
#include "platform/server/messageconnection.h"
#include "platform/server/recordsetlayer.h"
#include "platform/server/serverlogger.h"
#include "platform/text/bstring.h"
#include "qiro/support/unknown.h"

namespace qiro {

class FeatureTable;
struct IServerEnvironment;

namespace HostedGPUtil {

class HostedGPInputLayer : public Implements<Unknown, IRecordSetLayerMetaData> {
 public:
  HostedGPInputLayer() = default;
  const wchar_t* GetClassNameW() override { return L"HostedGPInputLayer"; }

  HRESULT Initialize(const wchar_t* url, const wchar_t* token, const wchar_t* referer) override;
  HRESULT SetScratchWorkspace(IWorkspace* workspace) override;
  HRESULT SetMaxDownloadSize(std::int32_t rows) override;
  HRESULT GetLayerDef(IJSONObject** definition) override;
  HRESULT GetRecordSet(IQueryFilter* filter, IRecordSet** recordSet) override;
  HRESULT GetRowCount(std::int32_t* count) override;
  HRESULT GetChangedFields(IPropertySet** changed) override;
  HRESULT GetDefinitionQuery(BSTR* query) override;
  HRESULT GetUpdatedUrl(BSTR* url, BSTR* token, BSTR* referer) override;
  HRESULT get_IsOwner(VARIANT_BOOL* owner) override;
  HRESULT get_IsRecordSetAvailable(VARIANT_BOOL* available) override;
  HRESULT get_IsFederationMatch(VARIANT_BOOL* match) override;
  HRESULT get_IsHosted(VARIANT_BOOL* hosted) override;
  HRESULT GetPortalErrorMessage(BSTR* message) override;
  HRESULT get_IsDataDownloaded(VARIANT_BOOL* downloaded) override;

  // The steps of these, one by one.
  HRESULT Setup();  // finds the address that requests go to
  HRESULT GetLayerDefinition();
  HRESULT SetFilter(IQueryFilter* filter);
  void LogErrorMessage(const BString& text, bool isWarning);
  void LogCOMError(bool isWarning);  // what is pending, if something is

  // Whether the layer's server belongs to the portal, and whether the layer to the organisation.
  HRESULT LayerFederationCheck(bool getToken);
  HRESULT GetRestInfo(IJSONObject** info);
  HRESULT CheckLayerItem();

  // A layer of the organisation: what its administration says, and its table.
  HRESULT GetHostedLayerAdmin(bool asCaller);
  HRESULT GetHostedLayerDataSource(BSTR* dataSource);
  HRESULT GetOrgLayerTable(IWorkspace* workspace, ITable** table);

  // Any other layer.
  HRESULT DownloadData(IRecordSet** recordSet);
  HRESULT GetFeatureIDs(IJSONArray** ids);
  HRESULT IsSingleFetch(IJSONArray* ids, bool* single);
  HRESULT SingleFetch(IRecordSet** recordSet);
  HRESULT DownloadToScratch(IJSONArray* ids, ITable** table);

 private:
  using Clock = std::chrono::steady_clock;
  enum State : std::int32_t { notAsked = 0, yes = 1, no = 2 };

  HRESULT ready();  // Setup, unless it is done
  HRESULT readDirectly(IServerEnvironment* environment, IRecordSet** recordSet);
  HRESULT checkFilter();
  HRESULT adminForCaller(const BString& url, ComPtr<IJSONObject>& reply);
  HRESULT adminForServer(const BString& url, ComPtr<IJSONObject>& reply);
  HRESULT findAdminLayer(IJSONObject& admin, const String& id);
  HRESULT fetchAtOnce(const std::function<bool(std::int64_t id)>& wanted, IRecordSet** recordSet);
  HRESULT downloadRows(std::vector<std::int64_t> ids, ITable** table);
  HRESULT downloadBatch(std::vector<std::int64_t> ids, FeatureTable& rows, bool hasShapes,
                        Clock::time_point end);
  HRESULT checkGone(const std::wstring& ids, std::size_t count);
  HRESULT refuseTooManyRows();
  HRESULT failedRequest(HRESULT code, const wchar_t* operation);
  HRESULT handOut(ITable& table, IRecordSet** recordSet);

  std::int32_t m_maxDownloadSize = 100000;
  bool m_isOrgItem = false;
  bool m_isHosted = false;
  bool m_isDataDownloaded = false;
  std::int32_t m_adminState = notAsked;       // whether the caller may administer the layer's service
  std::int32_t m_federationState = notAsked;  // whether the portal knows the layer's server
  BString m_url;                              // as it was given: messages name it
  BString m_requestUrl;                       // that requests go to
  BString m_whereClause;
  BString m_definitionQuery;
  String m_portalError;
  ComPtr<IJSONObject> m_filterGeometry;
  ComPtr<IJSONObject> m_layerDefinition;
  ComPtr<IJSONObject> m_adminLayer;
  ComPtr<IPropertySet> m_changedFields;
  ComPtr<IMessageConnection> m_connection;
  ComPtr<IRecordSet> m_recordSet;
  ComPtr<IWorkspace> m_scratchWorkspace;
  ServerLogger m_logger;
};

}  // namespace HostedGPUtil
}  // namespace qiro
