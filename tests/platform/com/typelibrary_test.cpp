/*
 * Describes an interface in a type library and calls it by name, as a script would. The
 * registration lists the members of IShape; the fixture loads the library, takes the type
 * information from it and keeps one Shape. Its call method looks up a name, turns the arguments
 * round and hands them to Invoke, which converts them, calls the C++ method and converts the
 * result. The registration has to exist before SetUp runs.
 */
#include "platform/objects/typelibrary.h"

#include <gtest/gtest.h>

#include "platform/com/errorinfo.h"
#include "platform/com/object.h"

namespace qiro {
namespace {

// The members are chosen for their signatures: texts, numbers, a VARIANT, an object, both kinds of
// truth value, two outputs and no argument at all. A last pointer is what the caller gets back as
// the result.
struct IShape : IDispatch {
  using Base = IDispatch;
  static constexpr GUID iid = "{5A0C2D0E-7E7B-4C57-9B0C-0B6F3C7A1E01}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT Scale(double factor, std::int32_t times, double* size) = 0;
  virtual HRESULT Label(const VARIANT& text, BSTR* label) = 0;
  virtual HRESULT Bounds(double* low, double* high) = 0;
  virtual HRESULT IsLike(IUnknown* other, VARIANT_BOOL* like) = 0;
  virtual HRESULT Fail() = 0;
  virtual HRESULT Choose(bool first, const wchar_t* one, const wchar_t* other, BSTR* chosen) = 0;
};

constexpr TypeLibraryId kLibrary{"{5A0C2D0E-7E7B-4C57-9B0C-0B6F3C7A1E02}"_guid, 3, 2};

// The getter and the putter share a name and a number; the flags of the call decide between them.
// A further figure says how many arguments may be left out at the end: Scale can be called with
// one or two.
constexpr TypeMember kMembers[] = {
    getterOf<&IShape::get_Name>(L"Name", 1),  putterOf<&IShape::put_Name>(L"Name", 1),
    methodOf<&IShape::Scale>(L"Scale", 2, 1), methodOf<&IShape::Label>(L"Label", 3, 1),
    methodOf<&IShape::Bounds>(L"Bounds", 4),  methodOf<&IShape::IsLike>(L"IsLike", 5),
    methodOf<&IShape::Fail>(L"Fail", 6),      methodOf<&IShape::Choose>(L"Choose", 7, 1),
};
// Nothing uses this object by name. Creating it before the tests start is what lets LoadRegTypeLib
// find the library.
const TypeRegistration registration = describeInterface<IShape>(kLibrary, kMembers);

// The IDispatch methods all refuse, so a call can only succeed if the type information reaches the
// methods of IShape directly.
class Shape final : public Object<IShape> {
 public:
  HRESULT GetTypeInfoCount(UINT*) override { return E_NOTIMPL; }
  HRESULT GetTypeInfo(UINT, LCID, ITypeInfo**) override { return E_NOTIMPL; }
  HRESULT GetIDsOfNames(REFIID, LPOLESTR*, UINT, LCID, DISPID*) override { return E_NOTIMPL; }
  HRESULT Invoke(DISPID, REFIID, LCID, WORD, DISPPARAMS*, VARIANT*, EXCEPINFO*, UINT*) override {
    return E_NOTIMPL;
  }
  HRESULT get_Name(BSTR* name) override { return name_.copyTo(name); }
  HRESULT put_Name(const wchar_t* name) override { return name_ = name, S_OK; }
  // A number that is left out arrives as 0 and counts as 1 here, so Scale(2) gives 2 and not 0.
  HRESULT Scale(double factor, std::int32_t times, double* size) override {
    *size = factor * (times ? times : 1);
    return S_OK;
  }
  // A VARIANT that is left out arrives as VT_ERROR, which tells it from an empty one.
  HRESULT Label(const VARIANT& text, BSTR* label) override {
    return answerText(text.vt == VT_ERROR ? L"none" : Variant(text).text().view(), label);
  }
  HRESULT Bounds(double* low, double* high) override { return *low = -1, *high = 1, S_OK; }
  HRESULT IsLike(IUnknown* other, VARIANT_BOOL* like) override {
    *like = isSameObject(other, unknown()) ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
  }
  HRESULT Fail() override { return reportError(E_ACCESSDENIED, L"The shape is locked."); }

  HRESULT Choose(bool first, const wchar_t* one, const wchar_t* other, BSTR* chosen) override {
    return answerText(first ? one : other, chosen);
  }

 private:
  BString name_;
};

class LateBinding : public ::testing::Test {
 protected:
  void SetUp() override {
    ComPtr<ITypeLib> library;
    ASSERT_EQ(LoadRegTypeLib(kLibrary.id, 3, 2, 0, library.out()), S_OK);
    ASSERT_EQ(library->GetTypeInfoOfGuid(IShape::iid, info_.out()), S_OK);
  }

  // Arguments in the order in which a script writes them.
  HRESULT call(const wchar_t* name, std::vector<Variant> arguments, Variant& result,
               WORD flags = DISPATCH_METHOD | DISPATCH_PROPERTYGET) {
    std::wstring text(name);
    LPOLESTR names = text.data();
    DISPID id = DISPID_UNKNOWN;
    RETURN_IF_FAILED(info_->GetIDsOfNames(&names, 1, &id));
    // DISPPARAMS wants the last argument first. These are plain VARIANTs that free nothing;
    // arguments owns the values and outlives the call.
    std::vector<VARIANT> reversed(arguments.rbegin(), arguments.rend());
    // Setting a property needs its new value marked with this id. For other calls the count of
    // named arguments is 0 and the id is not looked at.
    DISPID value = DISPID_PROPERTYPUT;
    DISPPARAMS params{reversed.data(), &value, static_cast<UINT>(reversed.size()),
                      flags & DISPATCH_PROPERTYPUT ? 1U : 0U};
    // No call here has an argument 99, so a test that finds 0 afterwards knows that Invoke wrote
    // it.
    argumentError_ = 99;
    // Invoke takes an untyped pointer and calls through it, so it has to be the IShape pointer and
    // not merely one to the Shape.
    return info_->Invoke(static_cast<IShape*>(shape_.get()), id, flags, &params, result.out(), &exception_,
                         &argumentError_);
  }

  ComPtr<Shape> shape_ = make<Shape>();
  ComPtr<ITypeInfo> info_;
  EXCEPINFO exception_;
  UINT argumentError_ = 0;
};

TEST_F(LateBinding, ConvertsArgumentsAndResults) {
  Variant result;
  EXPECT_EQ(call(L"NAME", {L"square"}, result, DISPATCH_PROPERTYPUT), S_OK);
  EXPECT_EQ(call(L"name", {}, result), S_OK);
  EXPECT_EQ(result, Variant(L"square"));
  // The text becomes the double 2.5, and 2.5 * 4 gives 10. The name is found whatever its case.
  EXPECT_EQ(call(L"scale", {L"2.5", 4}, result), S_OK);
  EXPECT_EQ(result, Variant(10.0));
  EXPECT_EQ(call(L"Scale", {2}, result), S_OK);
  EXPECT_EQ(result, Variant(2.0));
  EXPECT_EQ(call(L"Label", {}, result), S_OK);
  EXPECT_EQ(result, Variant(L"none"));
  EXPECT_EQ(call(L"Label", {7}, result), S_OK);
  EXPECT_EQ(result, Variant(L"7"));
  EXPECT_EQ(call(L"Choose", {true, L"one", L"other"}, result), S_OK);
  EXPECT_EQ(result, Variant(L"one"));
  // 0 becomes false and so picks the text that was left out, which gives an empty one.
  EXPECT_EQ(call(L"Choose", {0, L"one"}, result), S_OK);
  EXPECT_EQ(result, Variant(L""));
  EXPECT_EQ(call(L"IsLike", {shape_->unknown()}, result), S_OK);
  EXPECT_EQ(result, Variant(true));
}

TEST_F(LateBinding, SetsArgumentsPassedByReference) {
  double low = 0;
  VARIANT reference;
  reference.vt = VT_BYREF | VT_R8;
  reference.pdblVal = &low;
  Variant result;
  // Only the last output becomes the result; low is written to the caller's variable. A plain 1.0
  // offers no place to write to and is refused.
  EXPECT_EQ(call(L"Bounds", {Variant(reference)}, result), S_OK);
  EXPECT_EQ(low, -1);
  EXPECT_EQ(result, Variant(1.0));
  EXPECT_EQ(call(L"Bounds", {1.0}, result), DISP_E_TYPEMISMATCH);
}

TEST_F(LateBinding, SaysWhatIsWrongWithACall) {
  Variant result;
  EXPECT_EQ(call(L"Size", {}, result), DISP_E_UNKNOWNNAME);
  EXPECT_EQ(call(L"Scale", {}, result), DISP_E_BADPARAMCOUNT);
  EXPECT_EQ(call(L"Scale", {1, 2, 3}, result), DISP_E_BADPARAMCOUNT);
  // The factor has no default, so marking it as missing is an error even though the count of
  // arguments is right.
  EXPECT_EQ(call(L"Scale", {Variant::missing(), 2}, result), DISP_E_PARAMNOTOPTIONAL);
  EXPECT_EQ(argumentError_, 1U);
  // The place is counted as the arguments stand in the call: from the last one.
  EXPECT_EQ(call(L"Scale", {L"wide", 2}, result), DISP_E_TYPEMISMATCH);
  EXPECT_EQ(argumentError_, 1U);
  // 1e12 does not fit into 32 bits. It is the last argument and therefore has the place 0.
  EXPECT_EQ(call(L"Scale", {2, 1e12}, result), DISP_E_OVERFLOW);
  EXPECT_EQ(argumentError_, 0U);
  EXPECT_EQ(call(L"Scale", {2}, result, DISPATCH_PROPERTYPUT), DISP_E_MEMBERNOTFOUND);
}

TEST_F(LateBinding, HandsOnTheWordsOfAFailure) {
  Variant result;
  EXPECT_EQ(call(L"Fail", {}, result), DISP_E_EXCEPTION);
  EXPECT_EQ(exception_.scode, E_ACCESSDENIED);
  // The caller owns the three texts of the exception: attach takes over the description, and the
  // other two are freed by hand.
  EXPECT_EQ(BString::attach(exception_.bstrDescription), L"The shape is locked.");
  SysFreeString(exception_.bstrSource);
  SysFreeString(exception_.bstrHelpFile);
}

TEST(TypeLibraries, AreFoundByIdAndVersion) {
  ComPtr<ITypeLib> library;
  // The library is registered as 3.2. A request for 3.0 is met by the later minor version, but not
  // one for 3.3 or for another major version.
  EXPECT_EQ(LoadRegTypeLib(kLibrary.id, 3, 0, 0, library.out()), S_OK);
  EXPECT_EQ(LoadRegTypeLib(kLibrary.id, 3, 3, 0, library.out()), TYPE_E_LIBNOTREGISTERED);
  EXPECT_EQ(LoadRegTypeLib(kLibrary.id, 2, 0, 0, library.out()), TYPE_E_LIBNOTREGISTERED);
  EXPECT_EQ(LoadRegTypeLib(IShape::iid, 3, 0, 0, library.out()), TYPE_E_LIBNOTREGISTERED);
}

}  // namespace
}  // namespace qiro
