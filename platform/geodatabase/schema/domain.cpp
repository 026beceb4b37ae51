/*
 * Implements coded value domains and range domains, and their forms in streams and in XML. Both
 * kinds have the same head, which DomainBase compares, writes and reads; each class calls that
 * first and then deals with its own codes or limits. Streams have no names for their parts, so
 * loading must follow the order of saving exactly, while XML is read by the names of its elements.
 * Copies of a coded domain can share one list of codes, which is copied before a change.
 */
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/schema/domainobject.h"
#include "platform/text/objectstream.h"
#include "platform/text/streamversion.h"

namespace qiro {
namespace {

const ClassRegistration codedRegistration =
    registerClass<CodedValueDomain>(CLSID_CodedValueDomain, L"qiro.CodedValueDomain");
const ClassRegistration rangeRegistration =
    registerClass<RangeDomain>(CLSID_RangeDomain, L"qiro.RangeDomain");
// These are the type names that Serialize hands to writeHead, so a change must be made in both
// places.
const XmlTypeRegistration codedXml(L"CodedValueDomain", CLSID_CodedValueDomain);
const XmlTypeRegistration rangeXml(L"RangeDomain", CLSID_RangeDomain);

// 1 << 20 is 1,048,576. Load refuses a larger count before it reads a single code, so a damaged
// number does not start an endless loop.
constexpr std::int32_t mostCodes = 1 << 20;

}  // namespace

HRESULT DomainBase::put_Name(const wchar_t* name) {
  // Null counts as empty text. The assignment may run out of memory, and answer makes an HRESULT
  // of that.
  return answer([&] { name_ = name ? name : L""; });
}
HRESULT DomainBase::put_Description(const wchar_t* description) {
  return answer([&] { description_ = description ? description : L""; });
}
HRESULT DomainBase::put_FieldType(qiroFieldType type) {
  fieldType_ = type;
  return S_OK;
}
HRESULT DomainBase::put_MergePolicy(std::int32_t policy) {
  mergePolicy_ = policy;
  return S_OK;
}
HRESULT DomainBase::put_SplitPolicy(std::int32_t policy) {
  splitPolicy_ = policy;
  return S_OK;
}

// Letters of either case are the same in the name but not in the description: "Surface" and
// "SURFACE" can be equal domains if all else agrees.
bool DomainBase::sameHead(const DomainBase& other) const {
  return equalNoCase(name_, other.name_) && description_ == other.description_ &&
         fieldType_ == other.fieldType_ && mergePolicy_ == other.mergePolicy_ &&
         splitPolicy_ == other.splitPolicy_;
}

// This order is the format: loadHead reads the same parts one after the other, and what a domain
// adds follows behind.
HRESULT DomainBase::saveHead(IStream* stream) const {
  RETURN_IF_FAILED(WriteVersion(stream));
  RETURN_IF_FAILED(WriteString(stream, name_.c_str()));
  RETURN_IF_FAILED(WriteString(stream, description_.c_str()));
  RETURN_IF_FAILED(KelStreamWrite(stream, fieldType_));
  RETURN_IF_FAILED(KelStreamWrite(stream, mergePolicy_));
  return KelStreamWrite(stream, splitPolicy_);
}

// Name and description wait in local strings and are set only when the whole head has been read.
HRESULT DomainBase::loadHead(IStream* stream) {
  BString name, description;
  RETURN_IF_FAILED(ReadVersion(stream));
  RETURN_IF_FAILED(ReadString(stream, name));
  RETURN_IF_FAILED(ReadString(stream, description));
  RETURN_IF_FAILED(KelStreamRead(stream, &fieldType_));
  RETURN_IF_FAILED(KelStreamRead(stream, &mergePolicy_));
  RETURN_IF_FAILED(KelStreamRead(stream, &splitPolicy_));
  RETURN_IF_FAILED(put_Name(name));
  return put_Description(description);
}

HRESULT DomainBase::writeHead(const wchar_t* type, IXMLSerializeData* data) const {
  if (!data) return E_POINTER;
  RETURN_IF_FAILED(data->SetTypeName(type));
  RETURN_IF_FAILED(data->SetTypeNamespace(c_xml_ns_qiro));
  RETURN_IF_FAILED(data->AddText(L"DomainName", name_.c_str()));
  RETURN_IF_FAILED(data->AddText(L"Description", description_.c_str()));
  RETURN_IF_FAILED(data->AddInteger(L"FieldType", fieldType_));
  RETURN_IF_FAILED(data->AddInteger(L"MergePolicy", mergePolicy_));
  return data->AddInteger(L"SplitPolicy", splitPolicy_);
}

HRESULT DomainBase::readHead(IXMLSerializeData* data) {
  if (!data) return E_POINTER;
  BString name, description;
  std::int32_t at = -1, type = 0;
  // Find can miss a part and still return a code that is no failure, such as S_FALSE, which
  // RETURN_IF_FAILED would let pass. So all but S_OK becomes E_FAIL, and each part of the head is
  // required.
  const auto find = [&](const wchar_t* part) { return data->Find(part, &at) == S_OK ? S_OK : E_FAIL; };
  RETURN_IF_FAILED(find(L"DomainName"));
  RETURN_IF_FAILED(data->GetText(at, name.out()));
  RETURN_IF_FAILED(find(L"Description"));
  RETURN_IF_FAILED(data->GetText(at, description.out()));
  RETURN_IF_FAILED(find(L"FieldType"));
  RETURN_IF_FAILED(data->GetInteger(at, &type));
  RETURN_IF_FAILED(find(L"MergePolicy"));
  RETURN_IF_FAILED(data->GetInteger(at, &mergePolicy_));
  RETURN_IF_FAILED(find(L"SplitPolicy"));
  RETURN_IF_FAILED(data->GetInteger(at, &splitPolicy_));
  // GetInteger writes a 32-bit integer, so the type goes through a local number and is converted
  // here.
  fieldType_ = static_cast<qiroFieldType>(type);
  RETURN_IF_FAILED(put_Name(name));
  return put_Description(description);
}

// Every change of the codes must go through here. If two domains share a list, the use count is 2:
// the one that changes gets a copy, and the other keeps what it had. From then on it is the only
// owner, and further changes copy nothing.
CodeList& CodedValueDomain::changed() {
  if (codes_.use_count() > 1) codes_ = std::make_shared<CodeList>(*codes_);
  return *codes_;
}

bool CodedValueDomain::equals(const CodedValueDomain& other) const {
  // Domains that share a list are equal without a look at the codes. Otherwise the order counts
  // too: 1, 2 is not equal to 2, 1.
  return sameHead(other) && (codes_ == other.codes_ || codes_->all() == other.codes_->all());
}

HRESULT CodedValueDomain::MemberOf(const VARIANT& value, VARIANT_BOOL* member) {
  return answerBool(codes_->has(value), member);
}
// The index is the place in the order of adding, and it does not outlast a deletion: when code 0
// goes, the former code 1 answers to 0.
HRESULT CodedValueDomain::get_Value(std::int32_t index, VARIANT* code) {
  if (index < 0 || static_cast<std::size_t>(index) >= codes_->all().size()) return E_INVALIDARG;
  return codes_->all()[static_cast<std::size_t>(index)].value.copyTo(code);
}
HRESULT CodedValueDomain::get_Name(std::int32_t index, BSTR* name) {
  if (index < 0 || static_cast<std::size_t>(index) >= codes_->all().size()) return E_INVALIDARG;
  return answerText(codes_->all()[static_cast<std::size_t>(index)].name, name);
}
HRESULT CodedValueDomain::AddCode(const VARIANT& code, const wchar_t* name) {
  // The test comes before changed(), so a refused code does not make a copy of a shared list.
  if (codes_->has(code)) return reportError(E_INVALIDARG, L"The domain has this code already.");
  return answer([&] { changed().add({code, name ? name : L""}); });
}
HRESULT CodedValueDomain::DeleteCode(const VARIANT& code) {
  // CodeList::remove passes over an unknown code in silence, so the error has to be found here.
  if (!codes_->has(code)) return reportError(E_INVALIDARG, L"The domain does not have this code.");
  return answer([&] { changed().remove(code); });
}

HRESULT CodedValueDomain::Save(IStream* stream, BOOL) {
  RETURN_IF_FAILED(saveHead(stream));
  // The count goes first because nothing marks the end of the codes; Load reads exactly that many
  // pairs of value and name.
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::int32_t>(codes_->all().size())));
  for (const Code& code : codes_->all()) {
    RETURN_IF_FAILED(Write(stream, code.value));
    RETURN_IF_FAILED(WriteString(stream, code.name.c_str()));
  }
  return S_OK;
}
HRESULT CodedValueDomain::Load(IStream* stream) {
  RETURN_IF_FAILED(loadHead(stream));
  std::int32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  if (count < 0 || count > mostCodes) return reportError(E_FAIL, L"The stream holds no domain.");
  return answer([&] {
    // The codes go into a new list that takes its place only when all are read. A stream that
    // breaks off leaves the old codes, and domains that share the old list do not notice.
    const auto codes = std::make_shared<CodeList>();
    for (std::int32_t i = 0; i < count; ++i) {
      Code code;
      BString name;
      check(Read(stream, code.value.out()));
      check(ReadString(stream, name));
      code.name = name.view();
      codes->add(std::move(code));
    }
    codes_ = codes;
  });
}

HRESULT CodedValueDomain::Serialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(writeHead(L"CodedValueDomain", data));
  // Values and names follow each other as flat pairs: Code 1, CodeName Paved, Code 2, CodeName
  // Gravel. Only their order ties a name to its code.
  for (const Code& code : codes_->all()) {
    RETURN_IF_FAILED(data->AddVariant(L"Code", code.value));
    RETURN_IF_FAILED(data->AddText(L"CodeName", code.name.c_str()));
  }
  return S_OK;
}
HRESULT CodedValueDomain::Deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(readHead(data));
  std::int32_t count = 0;
  RETURN_IF_FAILED(data->get_Count(&count));
  return answer([&] {
    std::vector<Code> codes;
    // The loop goes through all elements by position, since many have the same name. Those of the
    // head match neither name and are passed over.
    for (std::int32_t i = 0; i < count; ++i) {
      BString part, name;
      check(data->GetName(i, part.out()));
      // Each Code starts a new entry, and a CodeName belongs to the latest one. A code without a
      // name keeps an empty one; a name before the first code is ignored.
      if (part == L"Code") check(data->GetVariant(i, codes.emplace_back().value.out()));
      if (part != L"CodeName" || codes.empty()) continue;
      check(data->GetText(i, name.out()));
      codes.back().name = name.view();
    }
    // The list gives out its codes only as constants, so they are collected in a vector first and
    // added when their names are known.
    const auto list = std::make_shared<CodeList>();
    for (Code& code : codes) list->add(std::move(code));
    codes_ = list;
  });
}

bool RangeDomain::equals(const RangeDomain& other) const {
  return sameHead(other) && minimum_ == other.minimum_ && maximum_ == other.maximum_;
}
HRESULT RangeDomain::MemberOf(const VARIANT& value, VARIANT_BOOL* member) {
  Variant number;
  // Text that reads as a number is tested as that number, and an empty VARIANT counts as 0. What
  // cannot be converted, such as null, is no member, and the call still succeeds.
  if (FAILED(VariantChangeType(&number, &value, 0, VT_R8))) return answerBool(false, member);
  // Both limits belong to the range: from 0 to 10, 10 is a member and 10.5 is not.
  return answerBool(minimum_.number() <= number.dblVal && number.dblVal <= maximum_.number(), member);
}
HRESULT RangeDomain::Save(IStream* stream, BOOL) {
  RETURN_IF_FAILED(saveHead(stream));
  // The limits are written as whole variants, so they keep their types; the least comes first, as
  // Load expects.
  RETURN_IF_FAILED(Write(stream, minimum_));
  return Write(stream, maximum_);
}
HRESULT RangeDomain::Load(IStream* stream) {
  RETURN_IF_FAILED(loadHead(stream));
  RETURN_IF_FAILED(Read(stream, minimum_.out()));
  return Read(stream, maximum_.out());
}

HRESULT RangeDomain::Serialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(writeHead(L"RangeDomain", data));
  RETURN_IF_FAILED(data->AddVariant(L"MinValue", minimum_));
  return data->AddVariant(L"MaxValue", maximum_);
}
HRESULT RangeDomain::Deserialize(IXMLSerializeData* data) {
  RETURN_IF_FAILED(readHead(data));
  std::int32_t least = -1, most = -1;
  // Both limits are looked up before either is read, so if one is missing, the old pair stays
  // together.
  if (data->Find(L"MinValue", &least) != S_OK || data->Find(L"MaxValue", &most) != S_OK) return E_FAIL;
  RETURN_IF_FAILED(data->GetVariant(least, minimum_.out()));
  return data->GetVariant(most, maximum_.out());
}

}  // namespace qiro
