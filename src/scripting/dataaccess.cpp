// Questions of a script about data: whether it is there, what it is, whether it can be locked.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/workspace.h"
#include "src/scripting/pipedrequests.h"

namespace qiro {

// The data type is named without its "DE"; none, or an unknown one, takes whatever the text names.
ComPtr<IGPValue> GpScriptBase::valueOfArgument(VARIANT* data, VARIANT* dataType) {
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  if (dataType && SUCCEEDED(VariantChangeType(dataType, dataType, 0, VT_BSTR)) && dataType->bstrVal &&
      *dataType->bstrVal)
    GetDataType(dataType->bstrVal, type.out());
  Variant2GPValue(data, type.get(), value.out());
  return value;
}

HRESULT GpScriptBase::Exists(VARIANT* data, VARIANT* dataType, VARIANT_BOOL* exists) {
  if (!exists) return E_POINTER;
  *exists = VARIANT_FALSE;
  const auto value = valueOfArgument(data, dataType);
  if (value && hasHost()) {
    std::uint32_t status = 0;
    m_operations->clear();
    RETURN_IF_FAILED(m_operations->add(value.get()));
    askForStatus(PipeOperation::exists, status);
    return *exists = status == 1 ? VARIANT_TRUE : VARIANT_FALSE, S_OK;
  }
  if (value && m_utilities && FAILED(m_utilities->Exists(value.get(), exists))) *exists = VARIANT_FALSE;
  return S_OK;
}

HRESULT GpScriptBase::RefreshCatalog(VARIANT* data) {
  ComPtr<IDataElement> element;
  Variant2DataElement(data, element.out());
  if (!element) return E_FAIL;
  if (const auto catalog = query<IGPUtilitiesCatalog>(m_utilities)) catalog->RefreshCatalog(element.get());
  return S_OK;
}

HRESULT GpScriptBase::GetDataElement(VARIANT* data, VARIANT* dataType, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  const auto value = valueOfArgument(data, dataType);
  ComPtr<IDataElement> found = query<IDataElement>(value);
  if (!value || !m_utilities) return E_FAIL;
  if (!found) m_utilities->DecodeDataElement(value.get(), found.out());
  return found ? found.copyTo(element) : E_FAIL;
}

HRESULT GpScriptBase::Open(IGPValue* value, IUnknown** object) {
  return m_utilities ? m_utilities->OpenDataset(value, object) : E_FAIL;
}

HRESULT GpScriptBase::OpenFromLocation(const wchar_t* path, IUnknown** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (m_geoProcessor && SUCCEEDED(m_geoProcessor->OpenLocation(path, object)) && *object) return S_OK;
  return m_utilities && SUCCEEDED(m_utilities->OpenDatasetFromPath(path, object)) && *object ? S_OK : E_FAIL;
}

HRESULT GpScriptBase::TestSchemaLock(const wchar_t* path, BSTR* answer) {
  if (!path || !*path) return answerText(L"ERROR", answer);
  ComPtr<IUnknown> dataset;
  Variant place(path);
  if (m_utilities) m_utilities->OpenDatasetFromPath(path, dataset.out());
  if (!dataset) {
    ComPtr<IWorkspace> workspace;
    GetWorkspace(&place, workspace.out());
    dataset = query<IUnknown>(workspace);
  }
  const auto lock = query<ISchemaLock>(dataset);
  if (!lock) return answerText(L"ERROR", answer);
  if (FAILED(lock->ChangeSchemaLock(qiroExclusiveSchemaLock))) return answerText(L"FALSE", answer);
  lock->ChangeSchemaLock(qiroSharedSchemaLock);
  return answerText(L"TRUE", answer);
}

}  // namespace qiro
