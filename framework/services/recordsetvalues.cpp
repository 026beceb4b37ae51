// Rows that travel as values of tools, or the address of the service layer that has them.
#include "framework/utilities/gputilities.h"
#include "framework/values/membervalue.h"
#include "framework/values/valueregistration.h"
#include "platform/carto/renderer.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/recordset.h"
#include "platform/gp/servicevalues.h"
#include "platform/json/json.h"

namespace qiro {
namespace {

// Holds rows, or the address of a remote layer that has them, for the two value classes at the
// end. Rows arrive in two ways: SetAsText opens the table that a text names, and putref_RecordSet
// takes a finished record set. InitFromUrl instead notes address, login and layer description and
// marks the value remote, without fetching rows. The text, URL and LayerURL properties all read
// the one field url_, so the methods that change rows must keep it true to them.
class RecordSetValue : public MemberValue,
                       public IGPRecordSet,
                       public IGPRecordSetRemoteSource,
                       public IGPRecordSetUrl,
                       public IGPLayerDescription {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IGPRecordSet,
                                   IGPRecordSetRemoteSource, IGPRecordSetUrl, IGPLayerDescription>;
  using MemberValue::MemberValue;

  // Declared again because several bases bring their own IUnknown: without these lines a call to
  // AddRef from inside the class would be ambiguous. They stay pure here, so only the classes
  // built with Object can be created.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  // A remote value counts as filled though it has no rows here. An address set by put_URL alone
  // does not: neither records_ nor remote_ changes then.
  HRESULT IsEmpty(VARIANT_BOOL* empty) override { return answerBool(!records_ && !remote_, empty); }
  // The text is where the rows come from.
  HRESULT GetAsText(BSTR* text) override { return answerText(url_.view(), text); }
  // Shows the rows of the layer or dataset that the text names; S_FALSE when there is none.
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override {
    // Cleared at once so that the caller never reads an old pointer; no message is made here, and
    // the result code alone tells how it went.
    if (message) *message = nullptr;
    Empty();
    // Kept before it is resolved: after S_FALSE, GetAsText still gives back the text that was
    // tried.
    url_ = text;
    if (url_.IsEmpty()) return S_OK;
    ComPtr<ITable> table;
    ComPtr<IQueryFilter> filter;
    const auto utilities = make<GPUtilities>();
    const auto source = valueOfText(*utilities, text);
    // A text that names no table is an ordinary answer, hence S_FALSE. Once a table is found,
    // whatever goes wrong below is returned as an error.
    if (!source || FAILED(utilities->DecodeTableView(source.get(), table.out(), filter.out())))
      return S_FALSE;
    const auto records = create<IRecordSetInit>(CLSID_RecordSet);
    BString idField;
    if (!records) return E_FAIL;
    // The filter decoded with the table goes along, so the record set is limited as the named view
    // is.
    RETURN_IF_FAILED(records->SetSourceTable(table.get(), filter.get()));
    RETURN_IF_FAILED(table->get_OIDFieldName(idField.out()));
    idField_ = idField.c_str();
    // Only a feature class has a shape field; for a plain table shapeField_ is not set here.
    if (const auto features = query<IFeatureClass>(table)) {
      BString shape;
      RETURN_IF_FAILED(features->get_ShapeFieldName(shape.out()));
      shapeField_ = shape.c_str();
    }
    // Stored last, so a record set that failed to initialise never becomes the value's rows.
    return put(records_, query<IRecordSet>(records));
  }

  HRESULT get_RecordSet(IRecordSet** records) override { return records_.copyTo(records); }
  // Other rows come from elsewhere than the text says: who reads the text would take the data that lies there.
  HRESULT putref_RecordSet(IRecordSet* records) override {
    // Compared before put, which would make both the same. If SetAsText opened rows A, putting A
    // again keeps the text and putting B clears it. A remote value keeps its address, as that
    // still names the service layer.
    if (!remote_ && !isSameObject(records, records_.get())) url_.Empty();
    return put(records_, records);
  }
  HRESULT get_OIDFieldName(BSTR* name) override { return answerText(idField_.view(), name); }
  HRESULT put_OIDFieldName(const wchar_t* name) override { return put(idField_, name); }
  HRESULT get_ExceededTransferLimit(VARIANT_BOOL* exceeded) override { return answerValue(cut_, exceeded); }
  HRESULT put_ExceededTransferLimit(VARIANT_BOOL exceeded) override { return put(cut_, exceeded); }

  HRESULT get_IsRemote(VARIANT_BOOL* remote) override { return answerValue(remote_, remote); }
  HRESULT get_LayerURL(BSTR* url) override { return answerText(url_.view(), url); }
  HRESULT get_Token(BSTR* token) override { return answerText(token_.view(), token); }
  HRESULT get_Referrer(BSTR* referrer) override { return answerText(referrer_.view(), referrer); }
  HRESULT get_Filter(IQueryFilter** filter) override {
    // Without a condition the answer is S_OK and a null filter, so callers must test the pointer
    // and not just the result.
    if (!filter) return E_POINTER;
    *filter = nullptr;
    if (where_.IsEmpty()) return S_OK;
    // Made anew for each call: changing the filter that was handed out does not change this value
    // until it is put back.
    const auto made = create<IQueryFilter>(CLSID_QueryFilter);
    if (!made) return E_FAIL;
    RETURN_IF_FAILED(made->put_WhereClause(where_));
    return made.copyTo(filter);
  }
  // Its condition alone travels.
  HRESULT putref_Filter(IQueryFilter* filter) override {
    BString where;
    // A null filter leaves the text empty and so removes the condition. If the clause cannot be
    // read, the old condition stays.
    if (filter) RETURN_IF_FAILED(filter->get_WhereClause(where.out()));
    return put(where_, where.c_str());
  }

  HRESULT get_URL(BSTR* url) override { return GetAsText(url); }
  // Changes the address only. Unlike SetAsText it opens no rows, and unlike InitFromUrl it does
  // not make the value remote.
  HRESULT put_URL(const wchar_t* url) override { return put(url_, url); }
  HRESULT get_LayerDescription(IJSONObject** description) override {
    if (!description) return E_POINTER;
    *description = nullptr;
    if (layer_.IsEmpty()) return S_OK;
    // Parsed from the kept text on each call, so callers get an object of their own and cannot
    // alter layer_ through it.
    const auto made = create<IJSONObject>(CLSID_JSONObject);
    if (!made) return E_FAIL;
    RETURN_IF_FAILED(made->Parse(layer_));
    return made.copyTo(description);
  }
  HRESULT InitFromUrl(const wchar_t* url, const wchar_t* token, const wchar_t* referrer,
                      IJSONObject* layer) override {
    BString description;
    // Written to text before Empty(), so a description that cannot be written leaves the value as
    // it was. A null layer gives an empty description, which get_LayerDescription answers with
    // null.
    if (layer) RETURN_IF_FAILED(layer->ToText(0, description.out()));
    Empty();
    url_ = url, token_ = token, referrer_ = referrer, layer_ = description.c_str();
    // This flag is what makes IsEmpty count the value as filled, since no record set is made here.
    return put(remote_, VARIANT_TRUE);
  }

  HRESULT get_DrawingDescription(ILayerDrawingDescription** out) override { return drawing_.copyTo(out); }
  HRESULT putref_DrawingDescription(ILayerDrawingDescription* drawing) override {
    return put(drawing_, drawing);
  }
  HRESULT get_Renderer(IUnknown** renderer) override {
    // A renderer put on the value itself wins; the drawing description's is asked for only when
    // there is none. Putting a null renderer therefore brings the description's back.
    return drawing_ && !renderer_ ? drawing_->get_Renderer(renderer) : renderer_.copyTo(renderer);
  }
  HRESULT putref_Renderer(IUnknown* renderer) override { return put(renderer_, renderer); }

 protected:
  // Serves both classes below. The shape field is listed for both, though only
  // GPFeatureRecordSetLayer offers it as a property.
  void list(Members& members) override {
    members.emplace_back(L"Records", records_);
    members.emplace_back(L"OIDFieldName", idField_, Member::name);
    members.emplace_back(L"ShapeFieldName", shapeField_, Member::name);
    members.emplace_back(L"ExceededTransferLimit", cut_);
    members.emplace_back(L"URL", url_);
    members.emplace_back(L"IsRemote", remote_);
    members.emplace_back(L"WhereClause", where_);
    members.emplace_back(L"Layer", layer_);
    members.emplace_back(L"DrawingDescription", drawing_);
    members.emplace_back(L"Renderer", renderer_);
    // A login stays in this process.
    members.emplace_back(L"Token", token_, Member::passing);
    members.emplace_back(L"Referrer", referrer_, Member::passing);
  }

  String shapeField_;

 private:
  // Reads the text as a GPTableView. The result of the call is not looked at: a null value tells
  // of failure, and SetAsText turns it into S_FALSE.
  static ComPtr<IGPValue> valueOfText(IGPUtilities& utilities, const wchar_t* text) {
    ComPtr<IGPValue> value;
    utilities.MakeValueForType(text, dataTypeByName(L"GPTableView").get(), value.out());
    return value;
  }

  ComPtr<IRecordSet> records_;
  String idField_, url_, where_, token_, referrer_;
  String layer_;  // the service's description of its layer, as JSON
  // cut_ is only stored: neither SetAsText nor InitFromUrl works out whether rows were left
  // behind.
  VARIANT_BOOL cut_ = VARIANT_FALSE, remote_ = VARIANT_FALSE;
  ComPtr<ILayerDrawingDescription> drawing_;
  ComPtr<IUnknown> renderer_;  // null: the description's
};

// Adds nothing but its class ID and type name to the shared behaviour.
class GPRecordSet final : public Object<RecordSetValue> {
 public:
  GPRecordSet() : Object(CLSID_GPRecordSet, L"GPRecordSet") {}
};

// Adds access to the shape field's name, which SetAsText fills in for feature classes and
// put_ShapeFieldName can replace.
class GPFeatureRecordSetLayer final : public Object<RecordSetValue, IGPFeatureRecordSetLayer> {
 public:
  GPFeatureRecordSetLayer() : Object(CLSID_GPFeatureRecordSetLayer, L"GPFeatureRecordSetLayer") {}
  HRESULT get_ShapeFieldName(BSTR* name) override { return answerText(shapeField_.view(), name); }
  HRESULT put_ShapeFieldName(const wchar_t* name) override { return put(shapeField_, name); }
};

// Each registration repeats the ID and name that the class passes to its own constructor; keep the
// pairs alike.
const ValueRegistration<GPRecordSet> tableClass(CLSID_GPRecordSet, L"GPRecordSet");
const ValueRegistration<GPFeatureRecordSetLayer> featureClass(CLSID_GPFeatureRecordSetLayer,
                                                              L"GPFeatureRecordSetLayer");

}  // namespace
}  // namespace qiro
