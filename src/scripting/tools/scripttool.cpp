// The parameters of the script tool that is running: the geoprocessor's, where it runs any.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/gp/tables.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/os/process.h"
#include "platform/text/errortext.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/scripttoolquestions.h"
#include "src/scripting/lists/gpenumlist.h"
#include "src/scripting/rows/gpenumobject.h"

namespace qiro {

namespace {

namespace ask = scripttool;

// The parameters are the host's, which started the script.
class HostsParameters final : public Object<IGeoprocessorScriptParameters> {
 public:
  // The channel is passed by reference and is not copied, so making this object costs no new
  // connection and a fresh one can serve each call.
  explicit HostsParameters(PipeChannel& channel) : channel_(channel) {}

  // A failed question returns before count is written. GpScriptBase::get_ParameterCount relies on
  // that to keep the zero it has put there.
  HRESULT get_ParameterCount(std::int32_t* count) override {
    Variant answer;
    RETURN_IF_FAILED(channel_.describe(nobody().get(), ask::kCount, answer.out()));
    return answerValue(answer.integer(), count);
  }
  // The index travels inside the words of the question, and the parameter comes back as the object
  // of the answer.
  HRESULT GetParameter(std::int32_t index, IUnknown** value) override {
    Variant answer;
    RETURN_IF_FAILED(channel_.describe(nobody().get(), ask::question(ask::kGetValue, index), answer.out()));
    return ComPtr<IUnknown>(answer.object()).copyTo(value);
  }
  // Here the value itself is the object that the question is about, which is how it reaches the
  // host.
  HRESULT SetParameter(std::int32_t index, IGPValue* value) override {
    return tell(ask::kSetValue, index, value);
  }
  HRESULT GetParameterAsText(std::int32_t index, BSTR* text) override {
    Variant answer;
    RETURN_IF_FAILED(channel_.describe(nobody().get(), ask::question(ask::kGetText, index), answer.out()));
    return answerText(answer.text().view(), text);
  }
  // A question carries an object and words, and the words already hold the index. The text is
  // therefore wrapped in a GPString and sent as the object.
  HRESULT SetParameterAsText(std::int32_t index, const wchar_t* text) override {
    const auto value = create<IGPString>(CLSID_GPString);
    if (!value) return E_FAIL;
    RETURN_IF_FAILED(value->put_Value(text));
    return tell(ask::kSetText, index, query<IGPValue>(value).get());
  }
  // Goes through the host twice, once to read and once to write. A failed read returns before the
  // target is touched.
  HRESULT CopyParameter(std::int32_t from, std::int32_t to) override {
    ComPtr<IUnknown> value;
    RETURN_IF_FAILED(GetParameter(from, value.out()));
    return SetParameter(to, query<IGPValue>(value).get());
  }
  // GpScriptBase::GetSystemEnvironment does not come here: it asks the geoprocessor or reads the
  // environment of its own process.
  HRESULT GetSystemEnvironment(const wchar_t*, BSTR*) override { return E_NOTIMPL; }
  HRESULT GetValidation(IArray**, IGPTool**) override { return E_NOTIMPL; }

 private:
  // Questions are asked about an object, and these are about none.
  static ComPtr<IUnknown> nobody() { return create<IUnknown>(CLSID_GPMessages); }
  // Sends an order whose answer is dropped. Any success code of the channel becomes S_OK, while a
  // failure is passed on as it is.
  HRESULT tell(const wchar_t* words, std::int32_t index, IGPValue* value) {
    Variant nothing;
    const HRESULT hr = channel_.describe(value, ask::question(words, index), nothing.out());
    return FAILED(hr) ? hr : S_OK;
  }

  // Borrowed, not owned: the channel has to outlive each object that scriptParameters makes with
  // it.
  PipeChannel& channel_;
};

// The texts in that of a list or a table, which has quotes around those with blanks. Of a table: by its columns.
StringArray textsIn(const BString& text, std::int32_t columns) {
  const auto value = create<IGPValue>(columns ? CLSID_GPValueTable : CLSID_GPMultiValue);
  const auto table = query<IGPValueTable>(value);
  ComPtr<IGPMessage> refusal;
  StringArray texts;
  // The table has to know its columns before it is given the text. For a list columns is 0, so the
  // loop does not run and the table pointer is not used.
  for (std::int32_t i = 0; i < columns; ++i) check(table->AddDataType(dataTypeByName(L"GPString").get()));
  check(value->SetAsText(text, refusal.out()));
  // One flat sequence comes out, for a table row after row, which rowsOf cuts up again.
  for (const ValuePart& part : membersOf(value.get())) texts.Add(textOf(part.value.get()));
  return texts;
}

// Six cells in two columns give three rows, starting at cells 0, 2 and 4. The columns must be
// above zero, or the outer loop would not advance, and the cells must fill whole rows, since the
// inner loop reads a full row each time.
ComPtr<IDispatch> rowsOf(const StringArray& cells, std::int32_t columns) {
  const auto rows = create<IArray>(CLSID_Array);
  const auto list = make<GpEnumObject>();
  for (std::int32_t first = 0; first < cells.GetCount(); first += columns) {
    StringArray row;
    for (std::int32_t i = first; i < first + columns; ++i) row.Add(cells[i]);
    check(rows->Add(query<IUnknown>(make<GpEnumList>(std::move(row))).get()));
  }
  check(list->SetArray(rows.get()));
  return query<IDispatch>(list);
}

}  // namespace

// Chooses who answers for the parameters: the host when there is a channel to it, otherwise the
// geoprocessor. Null comes with a failure in hr, and a pointer comes with S_OK. SetParameter and
// its like lean on that pairing when they return hr for null.
ComPtr<IGeoprocessorScriptParameters> GpScriptBase::scriptParameters(HRESULT& hr) const {
  hr = S_OK;
  if (m_operations) return make<HostsParameters>(*m_operations);
  const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor);
  if (!parameters) hr = reportError(E_FAIL, L"No script tool is running.");
  return parameters;
}

// Without a script tool the count is zero and the call still succeeds, so a script can ask before
// it knows how it was started.
HRESULT GpScriptBase::get_ParameterCount(std::int32_t* count) {
  if (!count) return E_POINTER;
  *count = 0;
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  // A missing tool and a failed question both end here. The call reports success, so the error
  // text is taken up as well.
  if (!parameters || FAILED(parameters->get_ParameterCount(count))) takeErrorText();  // there are none
  return S_OK;
}
HRESULT GpScriptBase::GetParameter(std::int32_t index, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  HRESULT hr = S_OK;
  ComPtr<IUnknown> found;
  // When there are no parameters to ask, hr keeps the failure that scriptParameters has set.
  if (const auto parameters = scriptParameters(hr)) hr = parameters->GetParameter(index, found.out());
  if (found) query<IGPValue>(found).copyTo(value);
  return hr;
}
HRESULT GpScriptBase::SetParameter(std::int32_t index, IGPValue* value) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->SetParameter(index, value) : hr;
}
HRESULT GpScriptBase::GetParameterAsText(std::int32_t index, BSTR* text) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->GetParameterAsText(index, text) : hr;
}
// The value tells the shape, and the text gives the contents. A table of two columns and three
// rows gives three lists of two texts, a multivalue one list of its members' texts, and another
// value a list of its one text, or an empty list when that text is empty.
HRESULT GpScriptBase::GetParameterValues(std::int32_t index, IDispatch** values) {
  ComPtr<IGPValue> value;
  BString text;
  std::int32_t columns = 0;
  if (!values) return E_POINTER;
  *values = nullptr;
  RETURN_IF_FAILED(GetParameter(index, value.out()));
  RETURN_IF_FAILED(GetParameterAsText(index, text.out()));  // it means the script's own layers
  return answer([&] {
    // The count stays 0 when the value is no table, and that zero steers the choice below.
    if (const auto table = query<IGPValueTable>(value)) check(table->get_DataTypeCount(&columns));
    if (columns) return rowsOf(textsIn(text, columns), columns).copyTo(values);
    StringArray texts;
    if (query<IGPMultiValue>(value))
      texts = textsIn(text, 0);
    else if (!text.IsEmpty())
      texts.Add(text.c_str());
    return query<IDispatch>(make<GpEnumList>(std::move(texts))).copyTo(values);
  });
}
HRESULT GpScriptBase::SetParameterAsText(std::int32_t index, const wchar_t* text) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->SetParameterAsText(index, text) : hr;
}
HRESULT GpScriptBase::CopyParameter(std::int32_t from, std::int32_t to) {
  HRESULT hr = S_OK;
  const auto parameters = scriptParameters(hr);
  return parameters ? parameters->CopyParameter(from, to) : hr;
}
// The geoprocessor is asked directly and not through scriptParameters, so having no script tool is
// no error here.
HRESULT GpScriptBase::GetSystemEnvironment(const wchar_t* name, BSTR* value) {
  if (const auto parameters = query<IGeoprocessorScriptParameters>(m_geoProcessor))
    return parameters->GetSystemEnvironment(name, value);
  std::wstring text;
  const bool found = name && readEnvironment(toUtf8(name).c_str(), text, 1 << 17);
  // A null name and a variable that was not found both give an empty text instead of a failure.
  return answerText(found ? text : std::wstring(), value);
}
HRESULT GpScriptBase::get_IsScriptTool(VARIANT_BOOL* is) { return answerBool(m_proxyOperations, is); }

}  // namespace qiro
