#include "platform/server/requests.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/utf8.h"
#include "platform/server/http.h"
#include "platform/text/variantvalue.h"

namespace qiro::requests {

ComPtr<IMessageConnection> connectionWith(const std::wstring& token, const std::wstring& referer) {
  const auto connection = create<IMessageConnection>(CLSID_MessageConnection);
  if (token.empty()) return connection;
  const auto properties = create<IPropertySet>(CLSID_PropertySet);
  check(properties->SetProperty(L"externalToken", Variant(std::wstring_view(token))));
  if (!referer.empty())
    check(properties->SetProperty(L"externalReferer", Variant(std::wstring_view(referer))));
  check(connection->putref_Properties(properties.get()));
  return connection;
}

ComPtr<IJSONObject> ask(IMessageConnection& connection, const std::wstring& url,
                        IRESTParameters* parameters) {
  ComPtr<IRESTParameters> sent = parameters;
  if (!sent) sent = parametersOf({{L"f", L"json"}});
  ComPtr<IJSONObject> reply;
  if (const HRESULT code = connection.SendRequest(url.c_str(), 0, sent.get(), reply.out()); FAILED(code))
    throw code;
  return reply;
}

ComPtr<IRESTParameters> parametersOf(std::initializer_list<std::pair<const wchar_t*, std::wstring>> texts) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  for (const auto& [name, text] : texts) check(parameters->AddText(name, text.c_str()));
  return parameters;
}

ComPtr<IPropertySet> propertiesOf(IJSONObject& object) {
  auto properties = create<IPropertySet>(CLSID_PropertySet);
  std::int32_t count = 0;
  check(object.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    check(object.GetMember(i, name.out(), value.out()));
    if (!value.isObject()) check(properties->SetProperty(name, value));
  }
  return properties;
}

std::wstring pathPart(const std::wstring& text) {
  if (text.empty() || text == L"." || text == L"..")
    throw Failure{E_INVALIDARG, L"'" + text + L"' is no name of anything on a server."};
  return fromUtf8(http::escaped(toUtf8(text)));
}

}  // namespace qiro::requests
