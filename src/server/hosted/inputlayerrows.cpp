// The rows of an input layer, asked of its service: all at once where they are few, else by their ids.
#include <algorithm>
#include <chrono>
#include <memory>
#include <utility>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/lateindexes.h"
#include "platform/geodatabase/workspace.h"
#include "platform/server/jsonfeatures.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedinputlayer.h"
#include "qiro/server/layerdefinitions.h"
#include "qiro/server/serviceaddresses.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/layerqueries.h"
#include "src/server/hosted/objectids.h"

namespace qiro::HostedGPUtil {
namespace {

// Downloads the rows of a layer in two stages: first the ids that match the filter, then the rows.
// The ids decide the way, since their count shows whether the rows are refused as too many, fit in
// one reply, or must come in batches. What arrives is held against the awaited ids, so that a
// service that leaves rows out or sends strange ones is noticed. The single way falls back to the
// batches, which fill a table in the scratch workspace; both leave their result in m_recordSet.
// The layer definition must be loaded before, as field types and batch sizes come from it.
constexpr std::int32_t kSeconds = 300;  // for a reply, and for the rows that usually come in one
constexpr std::int32_t kUsualRows = 1000;
constexpr std::int32_t kMostAtOnce = 5000;
constexpr std::int32_t kMostInBatch = 2000;
constexpr int kTooManyRows = 245;

// How many rows the service sends in one reply, as it says.
std::int32_t rowsInReply(IJSONObject& layer) {
  const KeptError kept;
  // The usual number stands when the service names none, and also when it names 0 or less: a batch
  // of 0 would never move the loop in downloadRows on.
  std::int32_t count = kUsualRows;
  layer.GetLong(L"maxRecordCount", &count, nullptr);
  return count > 0 ? count : kUsualRows;
}

// The files of folders cut texts, and know neither times of day nor ids.
bool keepsRows(IWorkspace& workspace) {
  // Starts as the unwanted type, so a workspace that cannot tell its type is not used for rows.
  auto type = qiroFileSystemWorkspace;
  return SUCCEEDED(workspace.get_Type(&type)) && type != qiroFileSystemWorkspace;
}

String words(const wchar_t* withReason, const wchar_t* without, const BString& url) {
  BString reason;
  return GetComErrorText(reason) ? String::formatted(withReason, reason, url)
                                 : String::formatted(without, url);
}

}  // namespace

// Gets the ids, settles the way and then fetches. With ids 1 to 5 and a reply with rows 1, 2 and
// 9, row 9 is not awaited and 3 to 5 are missing, so the single result is dropped and all five are
// downloaded by id.
HRESULT HostedGPInputLayer::DownloadData(IRecordSet** recordSet) {
  if (!recordSet) return E_POINTER;
  ComPtr<IJSONArray> ids;
  bool single = false;
  m_changedFields.reset();
  RETURN_IF_FAILED(GetFeatureIDs(ids.out()));
  RETURN_IF_FAILED(IsSingleFetch(ids.get(), &single));
  m_isDataDownloaded = true;
  return answer([&]() -> HRESULT {
    std::vector<std::int64_t> all = withoutRepeats(objectIdsIn(*ids));
    ids.reset();
    if (single) {
      // Works on a copy, because the whole list is needed again if the single reply falls short.
      AwaitedRows awaited(all);
      const HRESULT fetched = fetchAtOnce([&](std::int64_t id) { return awaited.take(id); }, recordSet);
      // A reply that is too long is no final failure, as the same rows can still come in batches.
      if (FAILED(fetched) && fetched != E_REPLY_TOO_LONG) return fetched;
      awaited.settle();
      if (awaited.isEmpty()) return fetched;
      // The service sends other rows than it promises: they are asked for by their ids.
      ComPtr<IRecordSet>::attach(std::exchange(*recordSet, nullptr));
      // The failed first try must leave no error text or portal message behind when the second one
      // succeeds.
      takeErrorText(), m_portalError = String();
    }
    ComPtr<ITable> table;
    check(downloadRows(std::move(all), table.out()));
    return handOut(*table, recordSet);
  });
}

HRESULT HostedGPInputLayer::handOut(ITable& table, IRecordSet** recordSet) {
  // Kept as well as handed out: GetRowCount and get_IsRecordSetAvailable look at it later.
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
  const HRESULT sent = m_connection->SendRequest(url, kManyIds, parameters.get(), reply.out());
  if (sent == E_REPLY_TOO_LONG) return refuseTooManyRows();  // these would be millions of ids
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  if (const auto found = arrayIn(reply.get(), L"objectIds")) return found.copyTo(ids);
  // A member that is there but null means that no row matches, and gives an empty array. A reply
  // without the member is an error.
  if (hasMember(reply.get(), L"objectIds") && !hasValue(reply.get(), L"objectIds"))
    return create<IJSONArray>(CLSID_JSONArray).copyTo(ids);
  const String words = String::formatted(L"Failed to get ID's from Query response for layer %s .", m_url);
  LogErrorMessage(words, false);
  return ReportComError(E_FAIL, words);
}

// Compares the count of ids with the caller's limit and then with one reply, of which at most 5000
// rows are used. A service that sends 2000 gets one request for 1800 ids and batches for 2001; one
// that claims 10000 still gets batches for 6000.
HRESULT HostedGPInputLayer::IsSingleFetch(IJSONArray* ids, bool* single) {
  if (!ids || !single || !m_layerDefinition) return E_FAIL;
  const auto most = static_cast<std::size_t>(std::max(m_maxDownloadSize, 0));
  std::size_t count = 0;
  const HRESULT read = answer([&] { count = objectIdsIn(*ids, most).size(); });
  // Ids that cannot be read are the service's failure, and are reported like a failed query.
  if (FAILED(read)) return failedRequest(read, L"/query");
  if (count > most) return refuseTooManyRows();
  *single = static_cast<std::size_t>(std::min(rowsInReply(*m_layerDefinition), kMostAtOnce)) >= count;
  return S_OK;
}

HRESULT HostedGPInputLayer::refuseTooManyRows() {
  m_portalError = portalError(18, m_url);
  String message;
  message.FormatMessageW(kTooManyRows, resourceModule(), m_url);
  return ReportComError(E_FAIL, message);
}

// Passes no test for the ids, as there is no list here to hold the rows against.
HRESULT HostedGPInputLayer::SingleFetch(IRecordSet** recordSet) { return fetchAtOnce({}, recordSet); }

// Asks with the where clause and the area, not with ids. The test wanted is handed on to the
// conversion, through which DownloadData learns which rows came.
HRESULT HostedGPInputLayer::fetchAtOnce(const std::function<bool(std::int64_t id)>& wanted,
                                        IRecordSet** recordSet) {
  if (!recordSet) return E_POINTER;
  *recordSet = nullptr;
  ComPtr<IFields> fields;
  ComPtr<IField> shape;
  ComPtr<IJSONObject> reply;
  RETURN_IF_FAILED(GetFieldsFromLayerDef(m_layerDefinition.get(), fields.out(), nullptr, shape.out()));
  // Heights and measures are asked for only where the definition yields a shape field to hold
  // them.
  const bool hasZ = shape && isTrueIn(m_layerDefinition.get(), L"hasZ");
  const bool hasM = shape && isTrueIn(m_layerDefinition.get(), L"hasM");
  const HRESULT sent =
      RunLayerQuery(m_requestUrl, m_whereClause, L"", m_filterGeometry.get(), toVariantBool(hasZ),
                    toVariantBool(hasM), m_connection.get(), reply.out());
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  RETURN_IF_FAILED(EnsureObjectIdField(reply.get()));
  // Dropped before the conversion, so a failure there does not leave the rows of an earlier call
  // looking like this one's.
  m_changedFields.reset(), m_recordSet.reset();
  const HRESULT converted =
      QueryResponseToTable(reply.get(), fields.get(), m_recordSet.out(), m_changedFields.out(), wanted);
  if (FAILED(converted)) return ReportComError(converted, takeErrorText() + L" (" + m_url + L")");
  return m_recordSet.copyTo(recordSet);
}

HRESULT HostedGPInputLayer::DownloadToScratch(IJSONArray* ids, ITable** table) {
  if (!ids || !table) return E_FAIL;
  return answer([&] { return downloadRows(withoutRepeats(objectIdsIn(*ids)), table); });
}

HRESULT HostedGPInputLayer::downloadRows(std::vector<std::int64_t> ids, ITable** table) {
  *table = nullptr;
  // A workspace that is missing or would spoil the rows is replaced by a new scratch one, which
  // then stays for later downloads.
  if (!m_scratchWorkspace || !keepsRows(*m_scratchWorkspace)) {
    const auto factory = create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory);
    ComPtr<IWorkspace> scratch;
    const HRESULT made = factory ? factory->CreateNewScratchWorkspace(scratch.out()) : E_FAIL;
    if (FAILED(made))
      return LogErrorMessage(L"Failed to create scratch workspace for download.", false), made;
    m_scratchWorkspace = scratch;
  }
  ComPtr<IFields> fields;
  ComPtr<IField> shape;
  BString name;
  RETURN_IF_FAILED(GetFieldsFromLayerDef(m_layerDefinition.get(), fields.out(), nullptr, shape.out()));
  RETURN_IF_FAILED(GetUniqueTableName(m_scratchWorkspace.get(),
                                      textIn(m_layerDefinition.get(), L"name").c_str(), name.out()));
  LateIndexes indexes(*m_scratchWorkspace);  // batches would come into one row by row
  std::unique_ptr<FeatureTable> rows;
  // The constructor of the table may throw; answer turns that into a code, to which the layer's
  // address can be added.
  const HRESULT made =
      answer([&] { rows = std::make_unique<FeatureTable>(*m_scratchWorkspace, name.c_str(), *fields); });
  if (FAILED(made)) {
    return ReportComError(made, words(L"Failed to create table for download with error %s for layer %s",
                                      L"Failed to create table for download for layer %s", m_url));
  }
  m_changedFields = rows->changedFields();
  return answer([&] {
    // The service's own limit, but never above 2000. 4500 ids then go as 2000, 2000 and 500.
    const auto batch = static_cast<std::size_t>(std::min(rowsInReply(*m_layerDefinition), kMostInBatch));
    // However few rows a reply has: else a service that sends row after row would never end.
    const std::size_t timed = std::max<std::size_t>(batch, kUsualRows);
    std::size_t untimed = 0;
    Clock::time_point end;
    for (std::size_t begin = 0; begin < ids.size(); begin += batch) {
      // Renews the deadline once per timed rows, not per batch. With batches of 100, the ten that
      // begin at 0 to 900 share 300 seconds, and the one at 1000 starts the next span. Batches of
      // 2000 have 300 seconds each.
      if (begin >= untimed) end = Clock::now() + std::chrono::seconds(kSeconds), untimed = begin + timed;
      const auto first = ids.begin() + static_cast<std::ptrdiff_t>(begin);
      check(downloadBatch({first, first + static_cast<std::ptrdiff_t>(std::min(batch, ids.size() - begin))},
                          *rows, shape != nullptr, end));
    }
    // Comes after the last batch, since rows added later would again be indexed one by one.
    indexes.make();
    return rows->table().copyTo(table);
  });
}

// A reply may have fewer rows than were asked for: then the others are asked for again. One that is too long
// comes in halves.
HRESULT HostedGPInputLayer::downloadBatch(std::vector<std::int64_t> ids, FeatureTable& rows, bool hasShapes,
                                          Clock::time_point end) {
  const auto says = [&](const wchar_t* what) {
    return toVariantBool(hasShapes && isTrueIn(m_layerDefinition.get(), what));
  };
  // Each round asks for what is still awaited: if 1500 of 2000 rows come, the next asks for the
  // other 500. A round that brings none leaves the loop, so it cannot go on for ever.
  for (AwaitedRows awaited(std::move(ids)); !awaited.isEmpty();) {
    // Whole seconds, cut off: with less than one left this is 0 and the batch has failed.
    // Otherwise the rest becomes the timeout, so that one slow request cannot outlast the
    // deadline.
    const auto left = std::chrono::duration_cast<std::chrono::seconds>(end - Clock::now()).count();
    if (left <= 0) {
      reportError(E_FAIL,
                  L"The service has not sent " + std::to_wstring(awaited.ids().size()) + L" rows in time.");
      return failedRequest(E_FAIL, L"/query");
    }
    RETURN_IF_FAILED(m_connection->put_Timeout(static_cast<std::int32_t>(left)));
    ComPtr<IJSONObject> reply;
    const HRESULT sent = RunLayerQuery(m_requestUrl, L"", awaited.text().c_str(), nullptr, says(L"hasZ"),
                                       says(L"hasM"), m_connection.get(), reply.out());
    // Five ids are split into two and three, and each half may be split again under the same
    // deadline. A single row that is too long cannot be split and fails below.
    if (sent == E_REPLY_TOO_LONG && awaited.ids().size() > 1) {
      takeErrorText();
      const auto begin = awaited.ids().begin(), end_ = awaited.ids().end(),
                 middle = begin + (end_ - begin) / 2;
      RETURN_IF_FAILED(downloadBatch({begin, middle}, rows, hasShapes, end));
      return downloadBatch({middle, end_}, rows, hasShapes, end);
    }
    if (FAILED(sent)) return failedRequest(sent, L"/query");
    const auto features = arrayIn(reply.get(), L"features");
    const HRESULT copied = !features ? E_FAIL : answer([&] {
      // Rows that were not asked for, or that come twice, must not get into the table, so take
      // decides on each id.
      rows.append(
          *features, [&](std::int64_t id) { return awaited.take(id); }, replyReference(*reply).get());
    });
    if (FAILED(copied)) {
      return ReportComError(copied,
                            words(L"Failed to copy query response to scratch with error %s for layer %s",
                                  L"Failed to copy query response to scratch for layer %s", m_url));
    }
    if (!awaited.settle()) return checkGone(awaited.text(), awaited.ids().size());
  }
  // The rounds above have cut the timeout down to what was left; later requests on this connection
  // get the usual one back.
  return m_connection->put_Timeout(kSeconds);
}

// Rows that do not come may have been deleted meanwhile. Else the service keeps them back.
HRESULT HostedGPInputLayer::checkGone(const std::wstring& ids, std::size_t count) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  ComPtr<IJSONObject> reply;
  // Neither where clause nor area goes along: the question is whether the rows exist at all, not
  // whether they still match.
  RETURN_IF_FAILED(AddQueryFilterParams(L"", nullptr, parameters.get()));
  RETURN_IF_FAILED(parameters->AddText(L"objectIds", ids.c_str()));
  RETURN_IF_FAILED(parameters->AddBoolean(L"returnCountOnly", VARIANT_TRUE));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  const String url = String(m_requestUrl) + L"/query";
  const HRESULT sent = m_connection->SendRequest(url, 0, parameters.get(), reply.out());
  if (FAILED(sent)) return failedRequest(sent, L"/query");
  // Begins at 1, so a reply without a count is taken for rows kept back and not for deleted ones.
  std::int32_t left = 1;
  reply->GetLong(L"count", &left, nullptr);
  // All of them are gone, so the batch counts as complete with fewer rows than ids.
  if (left == 0) return S_OK;
  reportError(E_FAIL, L"The service does not send " + std::to_wstring(count) + L" of its rows.");
  return failedRequest(E_FAIL, L"/query");
}

}  // namespace qiro::HostedGPUtil
