// The framework's data table, its type and the type's name, from the library's bases. The cells are
// texts; a record's text holds them separated by blanks, "#" for an empty cell.
#include "platform/com/createinstance.h"
#include "platform/text/texttools.h"
#include "qiro/values/gpdatatablebase.h"
#include "qiro/values/gpdatatabletypebase.h"

namespace qiro {
namespace {

constexpr DataTypeInfo kInfo{L"GPDataTable", L"Data Table", CLSID_GPDataTable, CLSID_GPDataTableType};

class GPDataTable final : public Object<GPDataTableBase> {
 public:
  GPDataTable() : Object(CLSID_GPDataTable, kInfo.name) {}
  // Under the name of the type stands the type itself.
  HRESULT Serialize(IXMLSerializeData* data) override {
    RETURN_IF_FAILED(GPDataTableBase::Serialize(data));
    return data->SetTypeName(L"GPDataTableBase");
  }

 protected:
  HRESULT ParseRecordText(std::int32_t, const String& text, IArray** cells) override {
    const auto pieces = create<ITextTokenizer>(CLSID_TextUtility);
    const auto record = create<IArray>(CLSID_Array);
    if (!pieces || !record) return E_FAIL;
    RETURN_IF_FAILED(pieces->Start(text, L" "));
    BString piece;
    HRESULT hr = S_OK;
    while ((hr = pieces->NextCell(piece.out())) == S_OK) {
      const auto cell = piece == L"#" ? nullptr : create<IGPString>(CLSID_GPString);
      if (cell) RETURN_IF_FAILED(cell->put_Value(textOfPiece(piece.c_str())));
      RETURN_IF_FAILED(record->Add(cell.get()));
    }
    return FAILED(hr) ? hr : record.copyTo(cells);
  }

  HRESULT FormatRecordText(std::int32_t, IArray* cells, String& text) override {
    text.Empty();
    for (const auto& cell : elementsOf<IGPValue>(cells)) {
      BString own;
      if (cell) RETURN_IF_FAILED(cell->GetAsText(own.out()));
      if (!text.IsEmpty()) text += L' ';
      text += own.IsEmpty() ? String(L"#") : pieceOfText(own.c_str());
    }
    if (text.IsEmpty()) text = L"#";  // a record without cells is one, too
    return S_OK;
  }
};

class GPDataTableType final : public Object<GPDataTableTypeBase> {
 public:
  GPDataTableType() : Object(kInfo, CLSID_GPDataTableTypeName) {}
};

class GPDataTableTypeName final : public Object<GPDataTableTypeNameBase> {
 public:
  GPDataTableTypeName()
      : Object(CLSID_GPDataTableTypeName, String(kInfo.name), String(kInfo.displayName),
               String(L"A table of texts"), String(), CLSID_GPDataTableType) {}
};

const ClassRegistration classes[] = {
    registerClass<GPDataTable>(CLSID_GPDataTable, L"qiro.GPDataTable"),
    registerClass<GPDataTableType>(CLSID_GPDataTableType, L"qiro.GPDataTableType"),
    registerClass<GPDataTableTypeName>(CLSID_GPDataTableTypeName, L"qiro.GPDataTableTypeName"),
};
const XmlTypeRegistration xmlTypes[] = {
    {L"GPDataTableBase", CLSID_GPDataTable},
    {L"GPDataTable", CLSID_GPDataTableTypeName},  // the name is written under the name of its type
};

}  // namespace
}  // namespace qiro
