// The bases of data table types and of the name objects that they are stored by.
#pragma once

#include "platform/geodatabase/name.h"
#include "platform/gp/function.h"
#include "platform/gp/gpdatatype.h"
#include "platform/text/objectstream.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

// Stands in for a data table type wherever only a name is stored: the texts and both class ids are
// handed over once in the constructor, and Open leads from here to the type itself. A concrete
// name derives from this class and supplies its ids and texts.
class GPDataTableTypeNameBase : public IName,
                                public IGPName,
                                public IGPDataTypeName,
                                public IGPDataTableTypeName,
                                public IXMLSerialize,
                                public IPersistStream,
                                public IDocumentVersionSupport {
 public:
  using Interfaces = InterfaceList<IName, IGPName, IGPDataTypeName, IGPDataTableTypeName, IXMLSerialize,
                                   IPersistStream, IDocumentVersionSupport>;

  // `typeClass`: the data type that the name opens to; `classId`: the name's own class.
  GPDataTableTypeNameBase(REFCLSID classId, const String& name, const String& displayName,
                          const String& description, const String& category, REFCLSID typeClass)
      : classId_(classId),
        name_(name),
        displayName_(displayName),
        description_(description),
        category_(category),
        typeClass_(typeClass) {}

  // Declared pure again because several bases bring their own IUnknown: the one override in the
  // concrete class then serves all of them, and this class stays abstract.
  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  // The type is identified by class id, not by a string, so any text is accepted and dropped;
  // get_NameString answers an empty text even after a successful put.
  HRESULT put_NameString(const wchar_t*) override { return S_OK; }
  HRESULT get_NameString(BSTR* text) override { return answerText({}, text); }
  HRESULT Open(IUnknown** object) override;

  // What the type is called is fixed: the setters answer S_FALSE.
  HRESULT get_Name(BSTR* name) override { return answerText(name_.view(), name); }
  // S_FALSE is a success code, so a test with SUCCEEDED passes although nothing changed; compare
  // with S_OK to notice the refusal.
  HRESULT put_Name(const wchar_t*) override { return S_FALSE; }
  HRESULT get_DisplayName(BSTR* name) override { return answerText(displayName_.view(), name); }
  HRESULT put_DisplayName(const wchar_t*) override { return S_FALSE; }
  HRESULT get_Description(BSTR* text) override { return answerText(description_.view(), text); }
  HRESULT put_Description(const wchar_t*) override { return S_FALSE; }
  HRESULT get_Category(BSTR* category) override { return answerText(category_.view(), category); }
  HRESULT put_Category(const wchar_t*) override { return S_FALSE; }
  HRESULT get_Factory(IUnknown** factory) override;
  HRESULT putref_Factory(IUnknown*) override { return S_FALSE; }

  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

  HRESULT GetClassID(CLSID* classId) override;
  // Both answers are success codes: S_FALSE means unchanged, so callers must compare with S_OK.
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT GetSizeMax(ULARGE_INTEGER* size) override { return size ? S_OK : E_POINTER; }

  HRESULT IsSupportedAtVersion(qiroTellixVersion release, VARIANT_BOOL* supported) override;
  HRESULT ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) override;

 private:
  CLSID classId_;
  // A new name starts unchanged, and the setters above leave the flag alone because they change
  // nothing.
  bool dirty_ = false;
  String name_;
  String displayName_;
  String description_;
  String category_;
  CLSID typeClass_;
};

// The type's half of the pair: get_FullName goes from type to name by nameClass_, and the name's
// Open goes back by its typeClass_. The two ids must point at each other, or a type stored by name
// comes back as another class.
class GPDataTableTypeBase : public GPDataType, public IGPDataTableType {
 public:
  using Interfaces = InterfaceList<IGPDataType, IClone, IGPDataTableType>;

  // `nameClass`: the name object that get_FullName makes.
  GPDataTableTypeBase(const DataTypeInfo& info, REFCLSID nameClass)
      : GPDataType(info), nameClass_(nameClass) {}

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_FullName(IName** name) override;
  HRESULT CreateValue(const wchar_t* text, IGPValue** value) override;
  HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) override;
  // Takes data tables that have records.
  HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) override;
  HRESULT Assign(IClone* source) override;  // types of one class are alike: nothing is copied
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  // A null `other` is answered here with E_POINTER, before the base class sees it; the check of
  // `identical` is left to the base.
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    return other ? GPDataType::IsIdentical(other, identical) : E_POINTER;
  }

 private:
  // Set only by the constructor. Assign does not carry it over, so it has to be the same for all
  // objects of one concrete class.
  CLSID nameClass_;
};

}  // namespace qiro
