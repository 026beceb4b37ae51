/*
 * Drives a small counter object through plain IDispatch calls, the way a script would. The table
 * of members gives each method a name and an id, its registration ties them to a library, and the
 * class object names that library and the interface. Every test gets a new counter from the
 * fixture, while the class object is static and shared, so its type information outlives single
 * counters but not the last of them.
 */
#include "qiro/support/dispatch.h"

#include <gtest/gtest.h>

#include "platform/objects/typelibrary.h"

namespace qiro {
namespace {

struct IGpCounter : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{5A0C2D0E-7E7B-4C57-9B0C-0B6F3C7A1E11}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT Add(std::int32_t count) = 0;
};

constexpr TypeMember kMembers[] = {
    getterOf<&IGpCounter::get_Count>(L"Count", 1),
    methodOf<&IGpCounter::Add>(L"Add", 2),
};
const TypeRegistration registration = describeInterface<IGpCounter>(scriptingLibrary, kMembers);

class GpCounter final : public DispatchObject<IGpCounter> {
 public:
  DispatchClass& GetClass() override { return s_class; }
  HRESULT get_Count(std::int32_t* count) override { return *count = count_, S_OK; }
  HRESULT Add(std::int32_t count) override {
    // The refusal comes before count_ is touched. Its text is what Invoke later hands out as the
    // description in EXCEPINFO.
    if (count < 0) return reportError(E_INVALIDARG, L"Only up.");
    return count_ += count, S_OK;
  }
  static DispatchClass s_class;

 private:
  std::int32_t count_ = 0;
};
DispatchClass GpCounter::s_class{L"GpCounter", scriptingLibrary.id, IGpCounter::iid};

class DispatchTest : public ::testing::Test {
 protected:
  // Ignores the HRESULT: a name that is not found shows by the id, which is DISPID_UNKNOWN. The
  // name is taken by value because LPOLESTR points to writable characters.
  DISPID idOf(std::wstring name) {
    LPOLESTR names = name.data();
    DISPID id = DISPID_UNKNOWN;
    object_->GetIDsOfNames(IID_NULL, &names, 1, 0, &id);
    return id;
  }
  HRESULT add(Variant count, EXCEPINFO* exception = nullptr) {
    // One argument by position and none by name. A text such as L"3" travels as a string, so
    // Invoke has to convert it to the integer that Add takes.
    DISPPARAMS params{&count, nullptr, 1, 0};
    return object_->Invoke(idOf(L"ADD"), IID_NULL, 0, DISPATCH_METHOD, &params, nullptr, exception, nullptr);
  }

  ComPtr<IDispatch> object_ = query<IDispatch>(make<GpCounter>());
};

TEST_F(DispatchTest, AnswersByNameInAnyLetterCase) {
  EXPECT_EQ(idOf(L"Count"), 1);
  EXPECT_EQ(idOf(L"cOUNT"), 1);
  EXPECT_EQ(idOf(L"Counts"), DISPID_UNKNOWN);
  EXPECT_EQ(add(L"3"), S_OK);
  EXPECT_EQ(add(4), S_OK);
  DISPPARAMS none;
  Variant count;
  EXPECT_EQ(object_->Invoke(1, IID_NULL, 0, DISPATCH_PROPERTYGET, &none, count.out(), nullptr, nullptr),
            S_OK);
  EXPECT_EQ(count, Variant(7));
}

TEST_F(DispatchTest, LeavesOldErrorsOutOfItsAnswers) {
  // Leaves an error pending on this thread, so that the refusal of -1 below must bring its own
  // text and code.
  reportError(E_FAIL, L"Something before.");
  EXCEPINFO exception;
  EXPECT_EQ(add(-1, &exception), DISP_E_EXCEPTION);
  // The caller owns the strings in EXCEPINFO: a BString takes the description, the two others are
  // freed by hand.
  EXPECT_EQ(BString::attach(exception.bstrDescription), L"Only up.");
  EXPECT_EQ(exception.scode, E_INVALIDARG);
  SysFreeString(exception.bstrSource);
  SysFreeString(exception.bstrHelpFile);

  reportError(E_FAIL, L"Something before.");
  EXPECT_EQ(add(1), S_OK);
  ComPtr<IErrorInfo> pending;
  // S_FALSE means that no error is pending: the call that succeeded has also removed the old one.
  EXPECT_EQ(GetErrorInfo(0, pending.out()), S_FALSE);
}

TEST_F(DispatchTest, RefusesWhatItDoesNotOffer) {
  // The pointer is not followed. It is a value to recognise, which shows that a refused index
  // leaves the out parameter alone.
  ITypeInfo* untouched = reinterpret_cast<ITypeInfo*>(this);
  EXPECT_EQ(object_->GetTypeInfo(1, 0, &untouched), DISP_E_BADINDEX);
  EXPECT_EQ(untouched, reinterpret_cast<ITypeInfo*>(this));
  DISPID id = 0;
  EXPECT_EQ(object_->GetIDsOfNames(IUnknown::iid, nullptr, 0, 0, &id), E_INVALIDARG);
  EXPECT_EQ(object_->Invoke(1, IUnknown::iid, 0, 0, nullptr, nullptr, nullptr, nullptr), E_INVALIDARG);
  EXPECT_FALSE(query<IProvideClassInfo>(object_));
}

TEST_F(DispatchTest, KeepsTheDescriptionWhileAnObjectUsesIt) {
  EXPECT_EQ(idOf(L"Count"), 1);
  EXPECT_EQ(idOf(L"Add"), 2);
  auto second = query<IDispatch>(make<GpCounter>());
  ComPtr<ITypeInfo> info;
  EXPECT_EQ(second->GetTypeInfo(0, 0, info.out()), S_OK);
  object_.reset();
  // The second counter still needs the type information. When it goes too, the class lets go of
  // it, although info still holds a reference of its own.
  EXPECT_TRUE(GpCounter::s_class.typeInfo);
  second.reset();
  EXPECT_FALSE(GpCounter::s_class.typeInfo);
  object_ = query<IDispatch>(make<GpCounter>());
  EXPECT_EQ(idOf(L"Count"), 1);
}

}  // namespace
}  // namespace qiro
