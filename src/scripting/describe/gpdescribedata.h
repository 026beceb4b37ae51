// What scripts get when they describe data: any name is a property, and the data says what it is. Answers
// that are objects come as objects that scripts can use.
//
//   gp.Describe("roads").SpatialReference.Name
#pragma once

#include "platform/geodatabase/fields.h"
#include "platform/gp/scripting.h"
#include "platform/text/stringarray.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/support/dispatch.h"

namespace qiro {

class GpDescribeData final : public DispatchObject<IGpDescribeData> {
 public:
  explicit GpDescribeData(IUnknown* described) : described_(described) {}
  const ComPtr<IUnknown>& described() const { return described_; }
  void SetPipe(GpScriptBase* script) { script_ = script; }  // whose host answers
  // From 9.25 on extents come as envelopes, before as texts.
  void SetScriptVersion(double version) { scriptVersion_ = version; }

  const wchar_t* GetClassNameW() override { return L"GpDescribeData"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  HRESULT GetIDsOfNames(REFIID id, LPOLESTR* names, UINT count, LCID locale, DISPID* ids) override;
  HRESULT Invoke(DISPID id, REFIID riid, LCID locale, WORD flags, DISPPARAMS* params, VARIANT* result,
                 EXCEPINFO* exception, UINT* argumentError) override;
  // S_FALSE and an empty value for a property that the data does not have.
  HRESULT Describe(const wchar_t* property, VARIANT* value) override;

 private:
  HRESULT convert(const wchar_t* property, VARIANT* value) const;

  ComPtr<IUnknown> described_;
  ComPtr<GpScriptBase> script_;
  double scriptVersion_ = 9.2;
  StringArray names_;
};

// An index, as it was when the object was made.
class GpDescribeIndex final : public DispatchObject<IGpDescribeIndex> {
 public:
  explicit GpDescribeIndex(IIndex* index);
  const wchar_t* GetClassNameW() override { return L"GpDescribeIndex"; }
  DispatchClass& GetClass() override { return s_class; }
  static DispatchClass s_class;

  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  HRESULT get_IsAscending(BSTR* answer) override {
    return answerText(ascending_ ? L"TRUE" : L"FALSE", answer);
  }
  HRESULT get_IsUnique(BSTR* answer) override { return answerText(unique_ ? L"TRUE" : L"FALSE", answer); }
  HRESULT get_Fields(IDispatch** fields) override;  // a new list at every call

 private:
  String name_;
  VARIANT_BOOL ascending_ = VARIANT_FALSE;
  VARIANT_BOOL unique_ = VARIANT_FALSE;
  ComPtr<IFields> fields_;
};

// The object that a script gets for an element of a list; null for what scripts cannot use.
ComPtr<IUnknown> scriptObjectOf(IUnknown* element);

}  // namespace qiro
