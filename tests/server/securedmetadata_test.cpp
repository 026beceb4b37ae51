// Metadata for others says nothing of the sender's machine.
#include "qiro/server/securedmetadata.h"

#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

constexpr const char* kMetadata = R"(<metadata native="/home/ann/town.gdb"><!-- C:\towns -->
<dataIdInfo><idPurp>Roads and / or paths, up to 50 km/h, see https://example.org/roads/2</idPurp></dataIdInfo>
<from>kept in:/srv/x</from><note>The file: streets /lanes, and /or 1/2</note><step>Buffer "/srv/geo/roads.shp" out 10</step><made place="here">\\gandalf\share\x</made><url>file:///etc/x</url>
<connection>SERVER=gandalf;USER=ann;PASSWORD=secret1</connection><get>https://example.org/x?token=secret2</get>
<dataLineage><source>Digitized by hand</source></dataLineage></metadata>)";

struct SecuredMetadata : ::testing::Test {
  std::string transformed(bool strict) {
    std::string text;
    EXPECT_OK(GPServerUtil::TransformToSecuredMetadata(source.c_str(), strict, target.c_str()));
    EXPECT_TRUE(readFile(target, text));
    return text;
  }
  TemporaryFolder folder;
  const std::wstring source = folder.file(L"town.xml"), target = folder.file(L"packed.xml");
};

TEST_F(SecuredMetadata, KeepsWhatConcernsTheData) {
  std::string picture, document = kMetadata;  // which begins like a path
  for (int i = 0; i < 200; ++i) picture += "/9j/4AAQ\n";
  document.insert(document.rfind("</"), "<Data>" + picture + "</Data>");
  ASSERT_TRUE(writeFileWhole(source, document));
  const std::string text = transformed(false), strict = transformed(true);
  for (const char* const secret : {"ann", "towns", "srv", "gandalf", "etc", "secret"}) {
    EXPECT_EQ(text.find(secret), std::string::npos) << secret << " in " << text;
    EXPECT_EQ(strict.find(secret), std::string::npos) << secret;
  }
  for (const std::string& all : {text, strict}) {
    EXPECT_NE(all.find("Roads and / or paths, up to 50 km/h, see https://example.org/roads/2"),
              std::string::npos);
    EXPECT_NE(all.find("The file: streets /lanes, and /or 1/2"), std::string::npos);
    EXPECT_NE(all.find("place=\"here\""), std::string::npos);
    EXPECT_NE(all.find(picture), std::string::npos);
  }
  EXPECT_NE(text.find("Digitized by hand"), std::string::npos);
  EXPECT_EQ(strict.find("Digitized by hand"), std::string::npos);
}

TEST_F(SecuredMetadata, LeavesNoOriginalBehindAFailure) {
  ASSERT_TRUE(writeFileWhole(target, kMetadata));
  EXPECT_EQ(GPServerUtil::TransformToSecuredMetadata(source.c_str(), false, target.c_str()), E_FAIL);
  EXPECT_FALSE(FileExists(target));
  ASSERT_TRUE(writeFileWhole(source, "<metadata>"));
  ASSERT_TRUE(writeFileWhole(target, kMetadata));
  EXPECT_TRUE(FAILED(GPServerUtil::TransformToSecuredMetadata(source.c_str(), false, target.c_str())));
  EXPECT_FALSE(FileExists(target));
  EXPECT_TRUE(FAILED(GPServerUtil::TransformToSecuredMetadata(source.c_str(), false, source.c_str())));
  EXPECT_TRUE(FileExists(source)) << "there is no other one";
}

TEST_F(SecuredMetadata, WordsOfFailuresAreTakenOnce) {
  BString text(L"before");
  SetErrorInfo(0, nullptr);
  EXPECT_FALSE(GPServerUtil::GetCOMError(text));
  EXPECT_EQ(text, L"before");
  EXPECT_EQ(GPServerUtil::SetCOMError(E_ABORT, L"Stopped."), E_ABORT);
  EXPECT_TRUE(GPServerUtil::GetCOMError(text));
  EXPECT_EQ(text, L"Stopped.");
  EXPECT_FALSE(GPServerUtil::GetCOMError(text));
}

}  // namespace
}  // namespace qiro::test
