// The rows of an input layer, asked of its service: all at once where they are few, else by their ids.
#include <algorithm>
#include <chrono>
#include <memory>
#include <unordered_set>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/server/jsonfeatures.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedinputlayer.h"
#include "qiro/server/layerdefinitions.h"
#include "qiro/server/serviceaddresses.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/layerqueries.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr std::int32_t kSeconds = 300;  // for a reply, and for the rows that usually come in one
constexpr std::int32_t kUsualRows = 1000;
constexpr std::int32_t kMostAtOnce = 5000;
constexpr std::int32_t kMostInBatch = 2000;
constexpr int kTooManyRows = 245;

// How many rows the service sends in one reply, as it says.
std::int32_t rowsInReply(IJSONObject& layer) {
  const KeptError kept;
  std::int32_t count = kUsualRows;
  layer.GetLong(L"maxRecordCount", &count, nullptr);
  return count > 0 ? count : kUsualRows;
}

std::vector<std::int64_t> idsIn(IJSONArray& ids) {
  std::int32_t count = 0;
  check(ids.get_Count(&count));
  std::vector<std::int64_t> result;
  result.reserve(static_cast<std::size_t>(count));
  for (std::int32_t i = 0; i < count; ++i) {
    Variant id;
    check(ids.GetVariant(i, id.out(), nullptr));
    check(id.ChangeType(VT_I8));
    result.push_back(id.llVal);
  }
  std::vector<std::int64_t> sorted(result);
  std::ranges::sort(sorted);
  if (std::ranges::adjacent_find(sorted) == sorted.end()) return result;
  std::unordered_set<std::int64_t> seen;
  std::erase_if(result, [&](std::int64_t id) { return !seen.insert(id).second; });
  return result;
}

// Rows that were asked for and have not come yet.
class Awaited {
 public:
  explicit Awaited(std::vector<std::int64_t> ids) : ids_(std::move(ids)) { std::ranges::sort(ids_); }

  bool isEmpty() const { return ids_.empty(); }
  std::size_t size() const { return ids_.size(); }
  std::wstring text() const {
    std::wstring text;
    for (const std::int64_t id : ids_) text += (text.empty() ? L"" : L",") + std::to_wstring(id);
    return text;
  }
  // Whether the row belongs to the answer; not a second time.
  bool take(std::int64_t id) {
    const auto found = std::ranges::lower_bound(ids_, id);
    return found != ids_.end() && *found == id && came_.insert(id).second;
  }
  // Forgets those that have come; false when there were none.
  bool settle() {
    if (came_.empty()) return false;
    std::erase_if(ids_, [&](std::int64_t id) { return came_.contains(id); });
    came_.clear();
    return true;
  }

 private:
  std::vector<std::int64_t> ids_;
  std::unordered_set<std::int64_t> came_;
};

String words(const wchar_t* withReason, const wchar_t* without, const BString& url) {
  BString reason;
  return GetComErrorText(reason) ? String::formatted(withReason, reason, url)
                                 : String::formatted(without, url);
}

}  // namespace

HRESULT HostedGPInputLayer::DownloadData(IRecordSet** recordSet) {
  if (!recordSet) return E_POINTER;
  ComPtr<IJSONArray> ids;
  ComPtr<ITable> table;
  bool single = false;
  std::int32_t wanted = 0, came = 0;
  m_changedFields.reset();
  RETURN_IF_FAILED(GetFeatureIDs(ids.out()));
  RETURN_IF_FAILED(IsSingleFetch(ids.get(), &single));
  m_isDataDownloaded = true;
  if (single) {
    RETURN_IF_FAILED(SingleFetch(recordSet));
    RETURN_IF_FAILED(ids->get_Count(&wanted));
    if (*recordSet) RETURN_IF_FAILED((*recordSet)->get_Table(table.out()));
    if (table) RETURN_IF_FAILED(table->RowCount(nullptr, &came));
    if (came > m_maxDownloadSize) {
      ComPtr<IRecordSet>::attach(*recordSet), m_recordSet.reset();
      *recordSet = nullptr;
      return refuseTooManyRows();
    }
    if (came >= wanted) return S_OK;
    // The service sends fewer rows than it promises: they are asked for by their ids.
    ComPtr<IRecordSet>::attach(*recordSet);
    *recordSet = nullptr;
  }
  return answer([&] {
    std::vector<std::int64_t> all = idsIn(*ids);
    ids.reset();  // it would take more room than all else
    check(downloadRows(std::move(all), table.out()));
    return handOut(*table, recordSet);
  });
}

HRESULT HostedGPInputLayer::handOut(ITable& table, IRecordSet** recordSet) {
  m_recordSet = recordsOf(table);
  return m_recordSet.copyTo(recordSet);
}

HRESULT HostedGPInputLayer::GetFeatureIDs(IJSONArray** ids) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!parameters || !m_connection || !ids) return E_FAIL;
  *ids = nullptr;
  RETURN_IF_FAILED(AddQueryFilterParams(m_whereClause, m_filterGeometry.get(), parameters.get()));
  RETURN_IF_FAILED(parameters->AddBoolean(L"returnIdsOnly", VARIANT_TRUE));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  RETURN_IF_FAILED(m_connection->put_Timeout(kSeconds));
  ComPtr<IJSONObject> reply;
  const String url = String(m_requestUrl) + L"/query";
  const HRESULT sent = m_connection->SendRequest(url, 0, parameters.get(), reply.out());
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  VARIANT_BOOL isNull = VARIANT_FALSE;
  if (const auto found = arrayIn(reply.get(), L"objectIds")) return found.copyTo(ids);
  if (hasMember(reply.get(), L"objectIds") && SUCCEEDED(reply->IsNull(L"objectIds", &isNull)) && isNull)
    return create<IJSONArray>(CLSID_JSONArray).copyTo(ids);
  LogErrorMessage(String::formatted(L"Failed to get ID's from Query response for layer %s .", m_url), false);
  return E_FAIL;
}

HRESULT HostedGPInputLayer::IsSingleFetch(IJSONArray* ids, bool* single) {
  if (!ids || !single || !m_layerDefinition) return E_FAIL;
  std::int32_t count = 0;
  RETURN_IF_FAILED(ids->get_Count(&count));
  if (count > m_maxDownloadSize) return refuseTooManyRows();
  *single = std::min(rowsInReply(*m_layerDefinition), kMostAtOnce) >= count;
  return S_OK;
}

HRESULT HostedGPInputLayer::refuseTooManyRows() {
  m_portalError = portalError(18, m_url);
  String message;
  message.FormatMessageW(kTooManyRows, resourceModule(), m_url);
  return ReportComError(E_FAIL, message);
}

HRESULT HostedGPInputLayer::SingleFetch(IRecordSet** recordSet) {
  if (!recordSet) return E_POINTER;
  *recordSet = nullptr;
  ComPtr<IFields> fields;
  ComPtr<IField> shape;
  ComPtr<IJSONObject> reply;
  RETURN_IF_FAILED(GetFieldsFromLayerDef(m_layerDefinition.get(), fields.out(), nullptr, shape.out()));
  const bool hasZ = shape && isTrueIn(m_layerDefinition.get(), L"hasZ");
  const bool hasM = shape && isTrueIn(m_layerDefinition.get(), L"hasM");
  const HRESULT sent =
      RunLayerQuery(m_requestUrl, m_whereClause, L"", m_filterGeometry.get(), toVariantBool(hasZ),
                    toVariantBool(hasM), m_connection.get(), reply.out());
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  RETURN_IF_FAILED(EnsureObjectIdField(reply.get()));
  m_changedFields.reset(), m_recordSet.reset();
  RETURN_IF_FAILED(QueryResponseToTable(reply.get(), fields.get(), m_recordSet.out(), m_changedFields.out()));
  return m_recordSet.copyTo(recordSet);
}

HRESULT HostedGPInputLayer::DownloadToScratch(IJSONArray* ids, ITable** table) {
  if (!ids || !table) return E_FAIL;
  return answer([&] { return downloadRows(idsIn(*ids), table); });
}

HRESULT HostedGPInputLayer::downloadRows(std::vector<std::int64_t> ids, ITable** table) {
  *table = nullptr;
  if (!m_scratchWorkspace) {
    const auto factory = create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory);
    const HRESULT made = factory ? factory->CreateNewScratchWorkspace(m_scratchWorkspace.out()) : E_FAIL;
    if (FAILED(made))
      return LogErrorMessage(L"Failed to create scratch workspace for download.", false), made;
  }
  ComPtr<IFields> fields;
  ComPtr<IField> shape;
  BString name;
  RETURN_IF_FAILED(GetFieldsFromLayerDef(m_layerDefinition.get(), fields.out(), nullptr, shape.out()));
  RETURN_IF_FAILED(GetUniqueTableName(m_scratchWorkspace.get(),
                                      textIn(m_layerDefinition.get(), L"name").c_str(), name.out()));
  std::unique_ptr<FeatureTable> rows;
  const HRESULT made =
      answer([&] { rows = std::make_unique<FeatureTable>(*m_scratchWorkspace, name.c_str(), *fields); });
  if (FAILED(made)) {
    return ReportComError(made, words(L"Failed to create table for download with error %s for layer %s",
                                      L"Failed to create table for download for layer %s", m_url));
  }
  m_changedFields = rows->changedFields();
  return answer([&] {
    const auto batch = static_cast<std::size_t>(std::min(rowsInReply(*m_layerDefinition), kMostInBatch));
    // However few rows a reply has: else a service that sends row after row would never end.
    const std::size_t timed = std::max<std::size_t>(batch, kUsualRows);
    std::size_t untimed = 0;
    Clock::time_point end;
    for (std::size_t begin = 0; begin < ids.size(); begin += batch) {
      if (begin >= untimed) end = Clock::now() + std::chrono::seconds(kSeconds), untimed = begin + timed;
      const auto first = ids.begin() + static_cast<std::ptrdiff_t>(begin);
      check(downloadBatch({first, first + static_cast<std::ptrdiff_t>(std::min(batch, ids.size() - begin))},
                          *rows, shape != nullptr, end));
    }
    return rows->table().copyTo(table);
  });
}

// A reply may have fewer rows than were asked for: then the others are asked for again.
HRESULT HostedGPInputLayer::downloadBatch(std::vector<std::int64_t> ids, FeatureTable& rows, bool hasShapes,
                                          Clock::time_point end) {
  const auto says = [&](const wchar_t* what) {
    return toVariantBool(hasShapes && isTrueIn(m_layerDefinition.get(), what));
  };
  for (Awaited awaited(std::move(ids)); !awaited.isEmpty();) {
    const auto left = std::chrono::duration_cast<std::chrono::seconds>(end - Clock::now()).count();
    if (left <= 0) {
      reportError(E_FAIL, L"The service has not sent " + std::to_wstring(awaited.size()) + L" rows in time.");
      return failedRequest(E_FAIL, L"/query");
    }
    RETURN_IF_FAILED(m_connection->put_Timeout(static_cast<std::int32_t>(left)));
    ComPtr<IJSONObject> reply;
    const HRESULT sent = RunLayerQuery(m_requestUrl, L"", awaited.text().c_str(), nullptr, says(L"hasZ"),
                                       says(L"hasM"), m_connection.get(), reply.out());
    if (FAILED(sent)) return failedRequest(sent, L"/query");
    const auto features = arrayIn(reply.get(), L"features");
    const HRESULT copied = !features ? E_FAIL : answer([&] {
      rows.append(*features, [&](std::int64_t id) { return awaited.take(id); });
    });
    if (FAILED(copied)) {
      return ReportComError(copied,
                            words(L"Failed to copy query response to scratch with error %s for layer %s",
                                  L"Failed to copy query response to scratch for layer %s", m_url));
    }
    if (!awaited.settle()) return checkGone(awaited.text(), awaited.size());
  }
  return m_connection->put_Timeout(kSeconds);
}

// Rows that do not come may have been deleted meanwhile. Else the service keeps them back.
HRESULT HostedGPInputLayer::checkGone(const std::wstring& ids, std::size_t count) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  ComPtr<IJSONObject> reply;
  RETURN_IF_FAILED(AddQueryFilterParams(L"", nullptr, parameters.get()));
  RETURN_IF_FAILED(parameters->AddText(L"objectIds", ids.c_str()));
  RETURN_IF_FAILED(parameters->AddBoolean(L"returnCountOnly", VARIANT_TRUE));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  const String url = String(m_requestUrl) + L"/query";
  const HRESULT sent = m_connection->SendRequest(url, 0, parameters.get(), reply.out());
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  std::int32_t left = 1;
  reply->GetLong(L"count", &left, nullptr);
  if (left == 0) return S_OK;
  reportError(E_FAIL, L"The service does not send " + std::to_wstring(count) + L" of its rows.");
  return failedRequest(E_FAIL, L"/query");
}

}  // namespace qiro::HostedGPUtil
