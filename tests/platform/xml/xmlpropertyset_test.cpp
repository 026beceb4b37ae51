/*
 * Checks a property set that is kept as an XML document: values go in and out by slash-separated
 * paths, and the document is read back as text to be compared. setOf makes a set from XML, while
 * xmlOf and valueOf read one without failing a test themselves. Further tests take the same object
 * through its other interfaces, for streams, for its tree of elements and for saving through a
 * style sheet. The last one keeps a loopback server at hand and expects it to have received
 * nothing.
 */
#include "platform/objects/xmlpropertyset.h"

#include <gtest/gtest.h>

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "tests/support/environment.h"
#include "tests/support/loopbackserver.h"

namespace qiro {
namespace {

ComPtr<IPropertySet> setOf(const wchar_t* xml) {
  const auto set = create<IPropertySet>(CLSID_XmlPropertySet);
  EXPECT_EQ(query<IXmlPropertySet>(set)->SetXml(xml), S_OK);
  return set;
}

String xmlOf(const ComPtr<IPropertySet>& set) {
  BString xml;
  query<IXmlPropertySet>(set)->GetXml(xml.out());
  // Drops the first line, which holds the declaration. Without a line break, find gives npos, npos
  // + 1 wraps to 0, and the whole text stays.
  return String(xml.view().substr(xml.view().find(L'\n') + 1));
}

String valueOf(const ComPtr<IPropertySet>& set, const wchar_t* name) {
  Variant value;
  // A failed read gives "(none)", which tells a missing property from an empty one.
  return SUCCEEDED(set->GetProperty(name, value.out())) ? value.text() : L"(none)";
}

TEST(XmlPropertySet, NamesElementsByTheirPath) {
  const auto set = create<IPropertySet>(CLSID_XmlPropertySet);
  // XML 1.0 has no way to write the character 1, so U+FFFD is expected in its place, both in the
  // document and in the value that is read back.
  EXPECT_EQ(set->SetProperty(L"info/title", Variant(L"a <b> & \x01")), S_OK);
  // INFO must find the element that info has made, which keeps its first spelling. Scale is new
  // and keeps its own.
  EXPECT_EQ(set->SetProperty(L"INFO/Scale", Variant(2.5)), S_OK);
  EXPECT_EQ(xmlOf(set),
            L"<metadata><info><title>a &lt;b&gt; &amp; \xFFFD</title><Scale>2.5</Scale></info></metadata>\n");
  EXPECT_EQ(valueOf(set, L"Info/Title"), L"a <b> & \xFFFD");
  std::int32_t count = 0;
  set->get_Count(&count);
  EXPECT_EQ(count, 2);
  // An element's name cannot hold a space. The bare root expected below also shows that the
  // refused call has left no element "other" behind.
  EXPECT_EQ(set->SetProperty(L"other/two words", Variant(L"x")), E_INVALIDARG);
  // Removing the parent takes title and Scale with it, and the root stays.
  EXPECT_EQ(set->RemoveProperty(L"info"), S_OK);
  EXPECT_EQ(xmlOf(set), L"<metadata/>\n");
  EXPECT_EQ(valueOf(set, L"info/title"), L"(none)");
}

TEST(XmlPropertySet, ComesBackFromStreamsAndFromPlainDocuments) {
  const auto set =
      setOf(L"<?xml version=\"1.0\" encoding=\"UTF-16\"?><m a=\"1\">Gr\u00FC\u00DFe<b/><!--c--></m>");
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  ASSERT_EQ(SaveObject(set.get(), stream.get(), true), S_OK);
  // A number right behind the saved set shows where loading stops: were a byte too many read, the
  // number would come back wrong.
  ASSERT_EQ(KelStreamWrite(stream.get(), 12345), S_OK);
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  ComPtr<IPropertySet> loaded;
  ASSERT_EQ(LoadObject(loaded, stream.get()), S_OK);
  int next = 0;
  EXPECT_EQ(KelStreamRead(stream.get(), &next), S_OK);
  EXPECT_EQ(next, 12345) << "reads no further than its own";
  EXPECT_TRUE(isEqualObject(set.get(), loaded.get()));

  // The literal is split after \xDF because a hexadecimal escape takes all digits that follow, and
  // the e would be one of them.
  const std::string latin =
      "<?xml version='1.0' encoding='ISO-8859-1'?><m><t>Gr\xFC\xDF"
      "e</t></m>";
  CreateMemoryStream(stream.out());
  KelStreamWrite(stream.get(), latin.data(), static_cast<ULONG>(latin.size()));
  stream->Seek(0, STREAM_SEEK_SET, nullptr);
  const auto persist = query<IPersistStreamInit>(loaded);
  ASSERT_EQ(persist->Load(stream.get()), S_OK);
  EXPECT_EQ(valueOf(loaded, L"t"), L"Gr\u00FC\u00DFe");
  // The first load has left the stream at its end, so the second finds no document and must keep
  // what was loaded before.
  EXPECT_TRUE(FAILED(persist->Load(stream.get()))) << "nothing is left";
  EXPECT_EQ(valueOf(loaded, L"t"), L"Gr\u00FC\u00DFe") << "a failure changes nothing";
}

TEST(XmlPropertySet, ElementsOutliveTheirDocument) {
  const auto set = setOf(L"<types><old>1</old></types>");
  const auto tree = query<IXmlPropertySetTree>(set);
  ComPtr<IXmlElement> root, type, name;
  ASSERT_EQ(tree->get_Root(root.out()), S_OK);
  // Position 0 puts Type before the element old, as the text expected below shows.
  ASSERT_EQ(tree->AddElement(L"Type", root.get(), 0, type.out()), S_OK);
  ASSERT_EQ(tree->AddElement(L"Name", type.get(), -1, name.out()), S_OK);
  EXPECT_EQ(tree->SetElementValue(name.get(), Variant(L"GPString")), S_OK);
  EXPECT_EQ(tree->SetProcessingInstruction(L"xml", L"version = \"1.0\""), S_OK);
  // A second instruction of the same name replaces the first, so b alone is expected.
  EXPECT_EQ(tree->SetProcessingInstruction(L"style", L"a"), S_OK);
  EXPECT_EQ(tree->SetProcessingInstruction(L"style", L"b"), S_OK);
  EXPECT_EQ(xmlOf(set), L"<?style b?>\n<types><Type><Name>GPString</Name></Type><old>1</old></types>\n");
  set->RemoveProperty(L"Type");
  // The element is out of the document by now, and the document itself is replaced. The reference
  // in name still keeps its text readable, but the tree refuses to change an element that is no
  // longer its own.
  query<IPersistStreamInit>(set)->InitNew();
  EXPECT_EQ(tree->SetElementValue(name.get(), Variant(L"x")), E_INVALIDARG);
  BString text;
  EXPECT_EQ(name->get_Text(text.out()), S_OK);
  EXPECT_EQ(text, L"GPString");
}

TEST(XmlPropertySet, IsSavedAsWhatAStyleSheetMakesOfIt) {
  const test::TemporaryFolder folder;
  const auto save = [&](const char* body) {
    writeFileWhole(folder.file(L"page.xsl"),
                   "<xsl:stylesheet version='1.1' xmlns:xsl='http://www.w3.org/1999/XSL/Transform'"
                   ">"
                   "<xsl:output method='html'/><xsl:template match='/'>" +
                       std::string(body) + "</xsl:template></xsl:stylesheet>");
    return query<IXmlPropertySet>(setOf(L"<m><t>Roads</t></m>"))
        ->SaveAsFile(folder.file(L"page.xsl").c_str(), L"", L"", folder.file(L"page.htm").c_str());
  };
  EXPECT_EQ(save("<p><xsl:value-of select='m/t'/></p>"), S_OK);
  std::string page;
  readFile(folder.file(L"page.htm"), page);
  EXPECT_EQ(page, "<p>Roads</p>\n");
  const std::string other = toUtf8(folder.file(L"other.txt"));
  // xsl:document would write a second file beside the page. Both are checked: that saving fails,
  // and that no such file has appeared.
  EXPECT_TRUE(FAILED(save(("<xsl:document href='" + other + "'>x</xsl:document>").c_str())));
  EXPECT_FALSE(FileExists(folder.file(L"other.txt")));
}

// Documents and style sheets may come from strangers: neither their document types nor a sheet that one imports
// is fetched from a server, which would be told what the entities before it have read.
TEST(XmlPropertySet, DocumentsAndStyleSheetsAskNoServer) {
  const test::TemporaryFolder folder;
  const test::LoopbackServer server;
  const std::string address = toUtf8(server.url(L"/told"));
  // The % marks the place for an import, which XSLT allows only before all other children of the
  // style sheet.
  const std::string sheet =
      "<xsl:stylesheet version='1.1' xmlns:xsl='http://www.w3.org/1999/XSL/Transform'>%<xsl:output method='html'/>"
      "<xsl:template match='/'><p>&space;</p></xsl:template></xsl:stylesheet>";
  const auto save = [&](const std::string& type, const std::string& import) {
    // The last % is the mark. An earlier one may belong to the type, as in "%remote;", and must
    // stay.
    std::string text = "<!DOCTYPE xsl:stylesheet [<!ENTITY space 'x'>" + type + "]>" + sheet;
    text.replace(text.rfind('%'), 1, import);
    writeFileWhole(folder.file(L"page.xsl"), text);
    return query<IXmlPropertySet>(
               setOf((L"<!DOCTYPE m SYSTEM '" + server.url(L"/m.dtd") + L"'><m/>").c_str()))
        ->SaveAsFile(folder.file(L"page.xsl").c_str(), L"", L"", folder.file(L"page.htm").c_str());
  };
  // With nothing added, saving must succeed, though the document names a DTD on the server. The
  // two calls after it may succeed or fail, as only what the server has received counts for them.
  EXPECT_EQ(save("", ""), S_OK);
  save("<!ENTITY % remote SYSTEM '" + address + "'>%remote;", "");
  save("", "<xsl:import href='" + address + "'/>");
  EXPECT_EQ(server.received(), "");
}

}  // namespace
}  // namespace qiro
