// GPDataTableBase: the base of data tables: records of any length whose cells are values or nothing.
// What a record looks like as text is the derived class's matter.
#pragma once

#include <vector>

#include "platform/gp/gpvalue.h"
#include "platform/gp/tables.h"

namespace qiro {

class GPDataTableBase : public GPValue,
                        public IGPDataTable,
                        public IGPValueExpression,
                        public IDocumentVersionSupport {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize, IGPDataTable,
                                   IGPValueExpression, IDocumentVersionSupport>;
  using GPValue::GPValue;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT IsEmpty(VARIANT_BOOL* empty) override;  // no column was ever set
  HRESULT Empty() override;                       // the records stay, without cells
  HRESULT GetAsText(BSTR* text) override;         // the records' texts, separated by ";"
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override;
  virtual HRESULT Clear();

  HRESULT get_ColumnCount(std::int32_t* count) override;
  HRESULT get_RecordCount(std::int32_t* count) override;
  HRESULT GetValue(std::int32_t record, std::int32_t column, IGPValue** value) override;
  HRESULT SetValue(std::int32_t record, std::int32_t column, IGPValue* value) override;  // grows the table
  HRESULT put_Metadata(const VARIANT& metadata) override;
  HRESULT get_Metadata(VARIANT* metadata) override;
  HRESULT put_AlwaysReset(VARIANT_BOOL reset) override;
  HRESULT get_AlwaysReset(VARIANT_BOOL* reset) override;

  HRESULT get_Resolved(VARIANT_BOOL* resolved) override;
  HRESULT put_Resolved(VARIANT_BOOL resolved) override;
  HRESULT ResolveValue(IGPVariableManager* variables, IGPValue** value) override;
  HRESULT GetVariableNames(IStringArray** names) override;
  HRESULT get_Variables(IArray** variables) override;
  HRESULT putref_Variables(IArray* variables) override;
  HRESULT GetAsText(IGPVariableManager* variables, BSTR* text) override;

  // Data tables came with the fifth release; older documents get none.
  HRESULT IsSupportedAtVersion(qiroTellixVersion release, VARIANT_BOOL* supported) override;
  HRESULT ConvertToSupportedObject(qiroTellixVersion, IUnknown** object) override;

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT IsIdentical(IClone* other, VARIANT_BOOL* identical) override {
    return other ? GPValue::IsIdentical(other, identical) : E_POINTER;
  }
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  // One record's text as an array of its cells, and back. A failure ends the reading of the table.
  virtual HRESULT ParseRecordText(std::int32_t record, const String& text, IArray** cells) = 0;
  virtual HRESULT FormatRecordText(std::int32_t record, IArray* cells, String& text) = 0;
  virtual void OnMetadataChanged() {}
  virtual void OnSetAsText(const String&) {}

  // The record's cells in a list of their own: SetValue changes one in the table, which grows up to the
  // record.
  HRESULT GetRow(std::int32_t record, IArray** cells);
  HRESULT SerializeRecords(IXMLSerializeData* data);
  HRESULT DeserializeRecords(IXMLSerializeData* data);

 private:
  using Record = std::vector<ComPtr<IGPValue>>;

  // A record may be shorter than the table is wide. Copies of the object have lists of their own.
  VARIANT_BOOL resolved_ = VARIANT_FALSE;
  Variant metadata_;
  VARIANT_BOOL alwaysReset_ = VARIANT_TRUE;
  std::int32_t columns_ = 0;
  std::vector<Record> records_;
};

}  // namespace qiro
