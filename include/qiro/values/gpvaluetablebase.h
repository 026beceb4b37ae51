// GPValueTableBase: the base of value tables: columns of data types, records of values.
//
// Text form: records separated by ";", cells by a blank, an empty cell as "#", a cell with blanks,
// quotes or ";" in single quotes (a quote inside is doubled): a 1;'b c' #
#pragma once

#include <vector>

#include "platform/gp/gpvalue.h"
#include "platform/gp/tables.h"

namespace qiro {

class GPValueTableBase : public GPValue, public IGPValueTable, public IGPValueExpression {
 public:
  using Interfaces = InterfaceList<IGPValue, IGPDescribe, IClone, IPersistStream, IXMLSerialize,
                                   IGPValueTable, IGPValueExpression>;
  using GPValue::GPValue;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_DataType(IGPDataType** type) override;
  HRESULT IsEmpty(VARIANT_BOOL* empty) override;
  HRESULT Empty() override;  // the records; the columns stay
  HRESULT GetAsText(BSTR* text) override;
  HRESULT SetAsText(const wchar_t* text, IGPMessage** message) override;
  virtual HRESULT Clear();  // records and columns

  HRESULT get_DataTypeCount(std::int32_t* count) override;
  HRESULT get_DataType(std::int32_t index, IGPDataType** type) override;
  HRESULT AddDataType(IGPDataType* type) override;
  HRESULT RemoveDataType(std::int32_t index) override;
  HRESULT get_RecordCount(std::int32_t* count) override;
  HRESULT GetValue(std::int32_t record, std::int32_t column, IGPValue** value) override;
  HRESULT SetValue(std::int32_t record, std::int32_t column, IGPValue* value) override;
  HRESULT AddRecord(IArray* values) override;
  HRESULT InsertRecord(std::int32_t record, IArray* values) override;
  HRESULT ReplaceRecord(std::int32_t record, IArray* values) override;
  HRESULT RemoveRecord(std::int32_t record) override;
  HRESULT GetRecord(std::int32_t record, IArray** values) override;
  HRESULT RemoveValue(IGPValue* value) override;

  HRESULT get_Resolved(VARIANT_BOOL* resolved) override;
  HRESULT put_Resolved(VARIANT_BOOL resolved) override;
  HRESULT ResolveValue(IGPVariableManager* variables, IGPValue** value) override;
  HRESULT GetVariableNames(IStringArray** names) override;
  HRESULT get_Variables(IArray** variables) override;
  HRESULT putref_Variables(IArray* variables) override;
  HRESULT GetAsText(IGPVariableManager* variables, BSTR* text) override;

  HRESULT Assign(IClone* source) override;
  HRESULT IsEqual(IClone* other, VARIANT_BOOL* equal) override;
  HRESULT Load(IStream* stream) override;
  HRESULT Save(IStream* stream, BOOL clearDirty) override;
  HRESULT Serialize(IXMLSerializeData* data) override;
  HRESULT Deserialize(IXMLSerializeData* data) override;

 protected:
  HRESULT get_ColumnCount(std::int32_t* count);
  // The record's cells in a list of their own: SetValue changes one in the table.
  HRESULT GetRow(std::int32_t record, IArray** cells);
  // What follows in the records when a column has come behind the others, or one has gone: AddDataType and
  // RemoveDataType call them.
  HRESULT AddColumn();
  HRESULT RemoveColumn(std::int32_t column);
  // A value of the column's type from a text; an empty one for null. A failure for an unknown column.
  HRESULT CreateValue(std::int32_t column, const wchar_t* text, IGPValue** value);
  // The column's cell of a record that a caller gives; an empty value where it gives none.
  HRESULT GetInputValue(std::int32_t column, IArray* cells, IGPValue** value);
  // Adds the record that a text stands for.
  HRESULT ParseRecord(const wchar_t* text);

  HRESULT SerializeDataTypes(IXMLSerializeData* data);
  HRESULT SerializeRecords(IXMLSerializeData* data);
  HRESULT DeserializeDataTypes(IXMLSerializeData* data);
  HRESULT DeserializeRecords(IXMLSerializeData* data);

 private:
  using Record = std::vector<ComPtr<IGPValue>>;
  HRESULT makeRecord(IArray* cells, Record& record);
  HRESULT saveContent(IStream* stream, BOOL clearDirty);
  HRESULT loadContent(IStream* stream);
  HRESULT loadColumns(IStream* stream);
  HRESULT loadRecords(IStream* stream);
  void dropColumnsWithoutType();

  // Every record has one cell a column. Copies of the object have lists of their own.
  std::vector<ComPtr<IGPDataType>> columns_;
  std::vector<Record> records_;
  VARIANT_BOOL resolved_ = VARIANT_FALSE;
};

}  // namespace qiro
