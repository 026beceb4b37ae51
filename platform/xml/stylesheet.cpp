#include "platform/xml/stylesheet.h"

#include <libxml/parser.h>
#include <libxslt/documents.h>
#include <libxslt/security.h>
#include <libxslt/transform.h>
#include <libxslt/xsltutils.h>

#include <cstdarg>
#include <cstdio>
#include <mutex>

#include "platform/com/errorinfo.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

struct FreeStyle {
  void operator()(xsltStylesheet* style) const { xsltFreeStylesheet(style); }
  void operator()(xsltTransformContext* context) const { xsltFreeTransformContext(context); }
  void operator()(xsltSecurityPrefs* rules) const { xsltFreeSecurityPrefs(rules); }
};
template <class T>
using Owned = std::unique_ptr<T, FreeStyle>;

// Collects what the XSLT library says about a failure.
void addReason(void* reasons, const char* format, ...) {
  char line[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  *static_cast<std::string*>(reasons) += line;
}

// What a style sheet names in its document type, and the sheets that it imports, come from files alone: else they
// could carry what they have read here to a server. The library has one way to load documents for the whole process;
// only the threads that stand in a LocalOnly are held to this.
class LocalOnly {
 public:
  LocalOnly() {
    static std::once_flag registered;
    std::call_once(registered, [] {
      before = xsltDocDefaultLoader;
      xsltSetLoaderFunc(&load);
    });
    isHere = true;
  }
  ~LocalOnly() { isHere = false; }
  LocalOnly(const LocalOnly&) = delete;
  LocalOnly& operator=(const LocalOnly&) = delete;

 private:
  static xmlDoc* load(const xmlChar* address, xmlDict* words, int options, void* context, xsltLoadType type) {
    return before(address, words, isHere ? options | XML_PARSE_NONET : options, context, type);
  }
  static inline xsltDocLoaderFunc before = nullptr;
  static inline thread_local bool isHere = false;
};

Owned<xsltSecurityPrefs> readingOnly() {
  Owned<xsltSecurityPrefs> rules(xsltNewSecurityPrefs());
  for (const xsltSecurityOption option : {XSLT_SECPREF_WRITE_FILE, XSLT_SECPREF_CREATE_DIRECTORY,
                                          XSLT_SECPREF_READ_NETWORK, XSLT_SECPREF_WRITE_NETWORK}) {
    xsltSetSecurityPrefs(rules.get(), option, xsltSecurityForbid);
  }
  return rules;
}

}  // namespace

HRESULT transformXml(_xmlDoc* document, const std::wstring& styleSheet, std::string& result) {
  const std::string path = toSystemPath(styleSheet).string();
  const LocalOnly localOnly;
  const Owned<xsltStylesheet> style(FileExists(styleSheet) ? xsltParseStylesheetFile(BAD_CAST path.c_str())
                                                           : nullptr);
  if (!style) return reportError(E_FAIL, L"The style sheet '" + styleSheet + L"' cannot be read.");
  const Owned<xsltSecurityPrefs> rules = readingOnly();
  const Owned<xsltTransformContext> context(xsltNewTransformContext(style.get(), document));
  if (!context || xsltSetCtxtSecurityPrefs(rules.get(), context.get()) != 0) return E_OUTOFMEMORY;
  std::string reasons;
  xsltSetTransformErrorFunc(context.get(), &reasons, addReason);
  const XmlDocument made(
      xsltApplyStylesheetUser(style.get(), document, nullptr, nullptr, nullptr, context.get()));
  xmlChar* text = nullptr;
  int length = 0;
  if (!made || context->state != XSLT_STATE_OK ||
      xsltSaveResultToString(&text, &length, made.get(), style.get()) != 0) {
    return reportError(E_FAIL,
                       L"The style sheet '" + styleSheet + L"' fails on the document: " + fromUtf8(reasons));
  }
  result.assign(text ? reinterpret_cast<const char*>(text) : "", static_cast<std::size_t>(length));
  xmlFree(text);
  return S_OK;
}

}  // namespace qiro
