// The domain objects. Both kinds share name, type and policies; they differ in what they admit.
#pragma once

#include <memory>

#include "platform/com/stream.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/domain.h"
#include "platform/geodatabase/schema/codelist.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// What all domains have. The interface's own questions are left to the kinds.
class DomainBase : public IDomain {
 public:
  using Interfaces = InterfaceList<IDomain>;

  // The getters copy the members out and change nothing; the setters are declared here and defined
  // elsewhere.
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }
  HRESULT put_Name(const wchar_t* name) override;
  HRESULT get_Description(BSTR* description) override { return answerText(description_, description); }
  HRESULT put_Description(const wchar_t* description) override;
  HRESULT get_FieldType(qiroFieldType* type) override { return answerValue(fieldType_, type); }
  HRESULT put_FieldType(qiroFieldType type) override;
  HRESULT get_MergePolicy(std::int32_t* policy) override { return answerValue(mergePolicy_, policy); }
  HRESULT put_MergePolicy(std::int32_t policy) override;
  HRESULT get_SplitPolicy(std::int32_t* policy) override { return answerValue(splitPolicy_, policy); }
  HRESULT put_SplitPolicy(std::int32_t policy) override;

 protected:
  // The head is the part both kinds share. These methods are protected so that a kind can compare,
  // save or read the shared members together and then add its own codes or bounds.
  bool sameHead(const DomainBase& other) const;
  HRESULT saveHead(IStream* stream) const;
  HRESULT loadHead(IStream* stream);
  // The type name is handed in by the caller, because the base does not know which kind it is part
  // of.
  HRESULT writeHead(const wchar_t* type, IXMLSerializeData* data) const;
  HRESULT readHead(IXMLSerializeData* data);

 private:
  // Private even to the two kinds, which reach these members only through the accessors and the
  // head methods above.
  std::wstring name_;
  std::wstring description_;
  // A new domain is one for text until put_FieldType says otherwise.
  qiroFieldType fieldType_ = qiroFieldTypeString;
  std::int32_t mergePolicy_ = 1;
  std::int32_t splitPolicy_ = 1;
};

// A domain that admits values from a list of codes, each paired with a name. The list sits behind
// a shared pointer, so copying a domain is cheap however many codes it has.
class CodedValueDomain final
    : public ValueObject<CodedValueDomain, DomainBase, ICodedValueDomain, IPersistStream, IXMLSerialize> {
 public:
  bool equals(const CodedValueDomain& other) const;

  // Needed because the two-argument get_Name below would otherwise hide the inherited one for
  // callers that hold this class.
  HRESULT get_Name(BSTR* name) override { return DomainBase::get_Name(name); }
  HRESULT get_Type(qiroDomainType* type) override { return answerValue(qiroDTCodedValue, type); }
  HRESULT MemberOf(const VARIANT& value, VARIANT_BOOL* member) override;

  HRESULT get_CodeCount(std::int32_t* count) override { return answerValue(codes_->all().size(), count); }
  HRESULT get_Value(std::int32_t index, VARIANT* code) override;
  HRESULT get_Name(std::int32_t index, BSTR* name) override;
  HRESULT AddCode(const VARIANT& code, const wchar_t* name) override;
  HRESULT DeleteCode(const VARIANT& code) override;

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_CodedValueDomain, classId); }
  // S_FALSE is the answer of IPersistStream for unchanged. No changes are tracked, so it is the
  // same after a code has been added.
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 private:
  using Code = CodeList::Code;
  // The way to the list for writing. Since copies may share the list, a change made directly
  // through codes_ would show up in them as well.
  CodeList& changed();

  // Shared with copies until one of them changes.
  std::shared_ptr<CodeList> codes_ = std::make_shared<CodeList>();
};

// A domain that admits values between two bounds. Unlike the codes above, the bounds are held by
// value, so each copy has its own.
class RangeDomain final
    : public ValueObject<RangeDomain, DomainBase, IRangeDomain, IPersistStream, IXMLSerialize> {
 public:
  bool equals(const RangeDomain& other) const;

  HRESULT get_Type(qiroDomainType* type) override { return answerValue(qiroDTRange, type); }
  HRESULT MemberOf(const VARIANT& value, VARIANT_BOOL* member) override;

  HRESULT get_MinValue(VARIANT* value) override { return minimum_.copyTo(value); }
  // VariantCopyInd follows a VT_BYREF variant to its value, so the bound does not point into the
  // caller's memory. The bounds are not compared with each other here, so they can be set in
  // either order.
  HRESULT put_MinValue(const VARIANT& value) override { return VariantCopyInd(&minimum_, &value); }
  HRESULT get_MaxValue(VARIANT* value) override { return maximum_.copyTo(value); }
  HRESULT put_MaxValue(const VARIANT& value) override { return VariantCopyInd(&maximum_, &value); }

  HRESULT GetClassID(CLSID* classId) override { return answerValue(CLSID_RangeDomain, classId); }
  HRESULT IsDirty() override { return S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER*) override { return E_NOTIMPL; }
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 private:
  Variant minimum_;
  Variant maximum_;
};

}  // namespace qiro
