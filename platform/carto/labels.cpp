// Label classes, which say what is written beside the features of a layer, and the headings of its legend.
#include "platform/carto/renderer.h"
#include "platform/carto/rowvalue.h"
#include "platform/objects/memberobject.h"

namespace qiro {
namespace {

// The parts of an expression: fields in brackets and texts in quotes.
struct LabelPart {
  // What stands between the brackets or quotes, without them: the name of a field or the text
  // itself.
  String text;
  bool isField;
};

// Reads from left to right, cutting off what is done. [NAME] & " km" gives the field NAME and the
// text " km", with its blank kept. An empty expression gives no parts and so an empty label.
std::vector<LabelPart> partsOf(const String& expression) {
  std::vector<LabelPart> parts;
  std::wstring_view rest = expression.view();
  const auto skipBlanks = [&] {
    while (!rest.empty() && rest.front() <= L' ') rest.remove_prefix(1);
  };
  for (skipBlanks(); !rest.empty(); skipBlanks()) {
    const wchar_t opening = rest.front();
    // The search starts behind the opening sign, as a quote would otherwise find itself. The first
    // closing sign ends the part, so a text cannot hold a quote.
    const std::size_t end = rest.find(opening == L'[' ? L']' : L'"', 1);
    if ((opening != L'[' && opening != L'"') || end == std::wstring_view::npos)
      throw Failure{E_INVALIDARG, L"The label expression '" + expression.str() +
                                      L"' is no list of [fields] and \"texts\" with & between them."};
    parts.push_back({String(rest.substr(1, end - 1)), opening == L'['});
    rest.remove_prefix(end + 1);
    skipBlanks();
    // The sign is not demanded: parts that merely follow each other are joined as well, and one &
    // after the last part does no harm.
    if (rest.starts_with(L'&')) rest.remove_prefix(1);
  }
  return parts;
}

// The expression is kept as it was given and taken apart only in TextOf, so a malformed one is
// reported there and not when it is put. TextOf does not look at the where clause; whoever calls
// it chooses the rows.
class LabelClass final
    : public Object<ILabelClass, ILabelExpression, ILabelText, MemberObject<LabelClass, CLSID_LabelClass>> {
 public:
  static constexpr const wchar_t* kXmlName = L"LabelClass";
  void list(Members& members) {
    members.emplace_back(L"WhereClause", where_);
    members.emplace_back(L"Expression", expression_);
  }
  HRESULT get_WhereClause(BSTR* clause) override { return answerText(where_.view(), clause); }
  HRESULT put_WhereClause(const wchar_t* clause) override { return put(where_, clause); }
  HRESULT get_Expression(BSTR* expression) override { return answerText(expression_.view(), expression); }
  HRESULT put_Expression(const wchar_t* expression) override { return put(expression_, expression); }
  HRESULT TextOf(IRowBuffer* row, BSTR* text) override {
    if (!row || !text) return E_POINTER;
    *text = nullptr;
    return answer([&] {
      String label;
      for (const LabelPart& part : partsOf(expression_)) {
        const Variant value = part.isField ? valueByName(row, part.text) : Variant();
        // An empty field adds nothing, but the texts around it stay: without a NAME, the example
        // above gives " km".
        if (!value.isEmpty()) label += value.text();
        if (!part.isField) label += part.text;
      }
      return answerText(label.view(), text);
    });
  }

 private:
  String where_, expression_;
};

class LegendGroup final : public Object<ILegendGroup, MemberObject<LegendGroup, CLSID_LegendGroup>> {
 public:
  static constexpr const wchar_t* kXmlName = L"LegendGroup";
  void list(Members& members) {
    members.emplace_back(L"Visible", visible_);
    members.emplace_back(L"Editable", editable_);
    members.emplace_back(L"Heading", heading_);
  }
  HRESULT get_Visible(std::int32_t* visible) override { return answerValue(visible_, visible); }
  HRESULT put_Visible(std::int32_t visible) override { return put(visible_, visible); }
  HRESULT get_Editable(std::int32_t* editable) override { return answerValue(editable_, editable); }
  HRESULT put_Editable(std::int32_t editable) override { return put(editable_, editable); }
  HRESULT get_Heading(BSTR* heading) override { return answerText(heading_.view(), heading); }
  HRESULT put_Heading(const wchar_t* heading) override { return put(heading_, heading); }

 private:
  // A new group is visible and editable until told otherwise.
  std::int32_t visible_ = 1, editable_ = 1;
  String heading_;
};

const MemberClass<LabelClass> labelClass;
const MemberClass<LegendGroup> legendGroup;

}  // namespace
}  // namespace qiro
