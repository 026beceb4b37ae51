/*
 * Checks what the base class Unknown promises about identity, lifetime and class names, as seen
 * through QueryInterface. The test class counts its living instances in a variable of the test, so
 * a reference that is lost or kept too long shows in the number. IClassID comes from a separate
 * object for each query, which keeps the one it speaks for alive.
 */
#include "qiro/support/unknown.h"

#include <gtest/gtest.h>

#include "platform/com/array.h"
#include "platform/com/propertyset.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

class Texts : public Implements<Unknown, IEnumBSTR> {
 public:
  explicit Texts(int& alive, bool hasErrors = false) : alive_(alive), hasErrors_(hasErrors) { ++alive_; }
  HRESULT Next(BSTR*) override { return S_FALSE; }
  HRESULT Reset() override { return S_OK; }
  bool SupportsErrorInfo() override { return hasErrors_; }

 protected:
  // Protected, so that instances end through their reference count. The counter it lowers belongs
  // to the test and must outlive them.
  ~Texts() override { --alive_; }

 private:
  int& alive_;
  bool hasErrors_;
};

class NamedTexts final : public Texts {
 public:
  using Texts::Texts;
  HRESULT QueryClassID(CLSID* id) override { return *id = CLSID_PropertySet, S_OK; }
};

TEST(Unknown, AnswersForAllItsInterfacesAsOneObject) {
  int alive = 0;
  ComPtr<Texts> texts = make<Texts>(alive);
  const ComPtr<IEnumBSTR> enumerator = query<IEnumBSTR>(texts);
  ASSERT_TRUE(enumerator);
  // Two interfaces belong to one object exactly when their IUnknown pointers are equal.
  EXPECT_EQ(query<IUnknown>(enumerator), query<IUnknown>(texts));
  EXPECT_EQ(enumerator->QueryInterface(IUnknown::iid, nullptr), E_POINTER);

  // ISupportErrorInfo is missing here because hasErrors is false by default. out starts with an
  // address to show that a refusal sets it to null.
  for (const IID& notOffered : {IArray::iid, ISupportErrorInfo::iid}) {
    void* out = &alive;
    EXPECT_EQ(enumerator->QueryInterface(notOffered, &out), E_NOINTERFACE);
    EXPECT_EQ(out, nullptr);
  }
  texts.reset();
  EXPECT_EQ(alive, 1);
}

TEST(Unknown, IsKeptAliveByTheObjectsThatSpeakForIt) {
  int alive = 0;
  ComPtr<Texts> texts = make<Texts>(alive, true);
  ComPtr<IClassID> first = query<IClassID>(texts);
  const ComPtr<IClassID> second = query<IClassID>(texts);
  ComPtr<ISupportErrorInfo> errors = query<ISupportErrorInfo>(texts);
  EXPECT_NE(first, second);
  EXPECT_EQ(errors->InterfaceSupportsErrorInfo(IEnumBSTR::iid), S_OK);
  EXPECT_EQ(query<IUnknown>(errors), query<IUnknown>(texts));

  texts.reset(), first.reset(), errors.reset();
  // The second IClassID is the last reference, and the object's other interfaces can still be
  // reached from it.
  EXPECT_EQ(alive, 1);
  EXPECT_TRUE(query<IEnumBSTR>(second));
}

TEST(Unknown, NamesItsClassWhenItHasOne) {
  int alive = 0;
  BString name;
  // Texts does not override QueryClassID, so there is no class whose name could be given.
  EXPECT_TRUE(FAILED(query<IClassID>(make<Texts>(alive))->GetProgID(name.out())));
  EXPECT_EQ(query<IClassID>(make<NamedTexts>(alive))->GetProgID(name.out()), S_OK);
  EXPECT_EQ(name, L"qiro.PropertySet");
  EXPECT_EQ(alive, 0);
}

}  // namespace
}  // namespace qiro
