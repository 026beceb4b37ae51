/*
 * Turns objects into XML and back and checks that values, types and shared references survive. One
 * test goes through strings, one through the COM stream, writer and reader with a file in between,
 * and one feeds in XML that has to be refused.
 */
#include "platform/xml/serializer.h"

#include <gtest/gtest.h>

#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"

namespace qiro {
namespace {

TEST(XmlSerializer, ObjectsComeBackAndSharedOnesStayShared) {
  const auto set = create<IPropertySet>(CLSID_PropertySet);
  // One object under two names: written twice in full, it would come back as two.
  const auto uid = makeUid(CLSID_Array);
  set->SetProperty(L"one", Variant(uid.get()));
  set->SetProperty(L"two", Variant(uid.get()));
  // Outer spaces, markup, a backslash, a control character that XML 1.0 does not allow and a
  // character beyond 16 bits.
  set->SetProperty(L"text", Variant(L" <&> \\ \x01 \U0001F30D "));
  // The fraction of the day is 10:11:12, so the time must survive as well as the date.
  set->SetProperty(L"date", Variant::date(41338.424444444));
  // Has no exact binary form, so too few written digits would bring back another number.
  set->SetProperty(L"real", Variant(0.1));
  const std::int32_t ids[] = {5, 6};
  set->SetProperty(L"ids", Variant::array(ids, 2));
  String xml;
  ASSERT_EQ(objectToXml(set.get(), L"Settings", xml), S_OK);
  ComPtr<IUnknown> object;
  ASSERT_EQ(objectFromXml(xml, object.out()), S_OK) << toUtf8(xml.view());
  const auto copy = query<IPropertySet>(object);
  ASSERT_TRUE(copy);
  for (const wchar_t* name : {L"text", L"date", L"real", L"ids"}) {
    Variant before, after;
    set->GetProperty(name, before.out());
    copy->GetProperty(name, after.out());
    EXPECT_EQ(before, after) << toUtf8(name);
  }
  Variant one, two;
  copy->GetProperty(L"one", one.out());
  copy->GetProperty(L"two", two.out());
  EXPECT_TRUE(isSameObject(one.object(), two.object()));
  EXPECT_EQ(guidOf(query<IUID>(one.object()).get()), CLSID_Array);
}

TEST(XmlSerializer, WritesAndReadsThroughStreams) {
  const test::TemporaryFolder folder;
  const auto file = create<IXmlStream>(CLSID_XmlStream);
  const auto writer = create<IXmlWriter>(CLSID_XmlWriter);
  const auto serializer = create<IXmlSerializer>(CLSID_XmlSerializer);
  // A writer without a target is refused; the same call succeeds once WriteTo has been called.
  EXPECT_EQ(serializer->WriteObject(writer.get(), nullptr, 0, L"", L"", makeUid(CLSID_Array).get()),
            E_POINTER);
  writer->WriteTo(query<IStream>(file).get());
  ASSERT_EQ(serializer->WriteObject(writer.get(), nullptr, 0, L"", L"", makeUid(CLSID_Array).get()), S_OK);
  ASSERT_EQ(file->SaveToFile(folder.file(L"uid.xml").c_str()), S_OK);

  // A new stream, so what is read can come only from the file.
  const auto again = create<IXmlStream>(CLSID_XmlStream);
  const auto reader = create<IXmlReader>(CLSID_XmlReader);
  ASSERT_EQ(again->LoadFromFile(folder.file(L"uid.xml").c_str()), S_OK);
  reader->ReadFrom(query<IStream>(again).get());
  ComPtr<IUnknown> object;
  ASSERT_EQ(serializer->ReadObject(reader.get(), nullptr, 0, object.out()), S_OK);
  EXPECT_EQ(guidOf(query<IUID>(object).get()), CLSID_Array);
}

// Covers empty and unclosed text, a missing or unknown type, an external entity, and references to
// an id that does not exist or is empty.
TEST(XmlSerializer, RefusesWhatIsUnknownUnsoundOrUnsafe) {
  ComPtr<IUnknown> object;
  for (const wchar_t* xml : {
           L"",
           L"<a>",
           L"<a/>",
           L"<a xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xsi:type=\"NoSuchType\"/>",
           L"<!DOCTYPE a [<!ENTITY e SYSTEM \"file:///etc/hostname\">]><a>&e;</a>",
           L"<a href=\"#id7\"/>",
           L"<a href=\"\"/>",
       }) {
    EXPECT_TRUE(FAILED(objectFromXml(xml, object.out()))) << toUtf8(xml);
    // A failed read must leave no object behind.
    EXPECT_FALSE(object);
  }
}

}  // namespace
}  // namespace qiro
