/*
 * Clears, copies, compares, stores and reads the fields of an object by means of a table that says
 * where each one lies. A Member points to a field, or reaches an object through the `get` and
 * `set` of a Holder, and its operations choose the treatment by the kind of field. Members runs
 * them over the table, those for streams and XML only for entries that are stored. A stream has no
 * titles in it, so the order of the table is its format; XML finds values by title.
 */
#include "platform/objects/member.h"

#include <algorithm>
#include <cwchar>

#include "platform/text/numbers.h"
#include "platform/text/objectstream.h"
#include "platform/text/stringarray.h"

namespace qiro {
namespace {

// Joins lambdas into one callable with an overload for each. std::visit then picks the exact
// pointer type where there is one, and a case with `auto*` takes the remaining kinds.
template <class... Cases>
struct Switch : Cases... {
  using Cases::operator()...;
};
// Lets `Switch{...}` be written without naming the types of the lambdas.
template <class... Cases>
Switch(Cases...) -> Switch<Cases...>;

HRESULT saveNumbers(IStream* stream, const std::vector<double>& numbers) {
  // The count goes first, as loadNumbers has no other sign of where the row ends.
  RETURN_IF_FAILED(KelStreamWrite(stream, static_cast<std::uint32_t>(numbers.size())));
  for (const double number : numbers) RETURN_IF_FAILED(KelStreamWrite(stream, number));
  return S_OK;
}
HRESULT loadNumbers(IStream* stream, std::vector<double>& numbers) {
  std::uint32_t count = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &count));
  // Emptied only once the count was read. A failure further on leaves the numbers read so far.
  numbers.clear();
  for (double number = 0; count > 0; --count) {  // a damaged count ends with the stream
    RETURN_IF_FAILED(KelStreamRead(stream, &number));
    numbers.push_back(number);
  }
  return S_OK;
}

// In XML they stand in one text with blanks between them.
HRESULT writeNumbers(IXMLSerializeData* data, const wchar_t* title, const std::vector<double>& numbers) {
  String text;
  // The blank goes before each number but the first, so that none stands at the ends, where
  // splitting the text could yield an empty piece.
  for (const double number : numbers) text += (text.IsEmpty() ? L"" : L" ") + ToString(number);
  return data->AddText(title, text);
}
HRESULT readNumbers(IXMLSerializeData* data, std::int32_t index, std::vector<double>& numbers) {
  BString text;
  RETURN_IF_FAILED(data->GetText(index, text.out()));
  numbers.clear();
  for (const String& number : DelimitedList(text.view(), L' ')) numbers.push_back(number.AsDouble());
  return S_OK;
}

}  // namespace

void Member::clear() const {
  // An object is let go by setting null; the other kinds take their empty value, such as 0, false
  // or a text without characters.
  std::visit(Switch{[](const Holder& holder) { holder.set(holder.pointer, nullptr); },
                    [](auto* value) { *value = {}; }},
             at_);
}

void Member::copyFrom(const Member& other) const {
  // Fields of different kinds are passed over; std::get would throw for them below.
  if (at_.index() != other.at_.index()) return;
  std::visit(Switch{[&](const Holder& holder) {
                      const Holder& from = std::get<Holder>(other.at_);
                      const auto object = from.get(from.pointer);
                      // A `passing` member shares the object itself, the others take a clone where
                      // one can be made.
                      holder.set(holder.pointer, (role_ == passing ? object : copyOrSame(object)).get());
                    },
                    [&](Variant* value) {
                      // An object inside a variant is cloned like a held one; other contents are
                      // simply assigned.
                      const Variant& from = *std::get<Variant*>(other.at_);
                      *value = from.isObject() ? Variant(copyOrSame(from.object()).get()) : from;
                    },
                    [&](auto* value) { *value = *std::get<decltype(value)>(other.at_); }},
             at_);
}

bool Member::equals(const Member& other) const {
  // Members in these roles make no difference, whatever they hold.
  if (role_ == uncompared || role_ == passing) return true;
  // Both members must be of the same kind, as std::get throws otherwise. Unlike copyFrom this does
  // not test it.
  return std::visit(
      Switch{[&](const Holder& holder) {
               const Holder& that = std::get<Holder>(other.at_);
               return isEqualObject(holder.get(holder.pointer).get(), that.get(that.pointer).get());
             },
             [&](String* value) {
               const String& that = *std::get<String*>(other.at_);
               // Names that differ only in case are equal, so `Roads` matches `ROADS`; other texts
               // must agree exactly.
               return role_ == name ? value->CompareNoCase(that) == 0 : *value == that;
             },
             [&](Variant* value) {
               const Variant& that = *std::get<Variant*>(other.at_);
               return value->isObject() ? isEqualObject(value->object(), that.object()) : *value == that;
             },
             [&](double* value) { return Variant(*value) == Variant(*std::get<double*>(other.at_)); },
             [&](auto* value) { return *value == *std::get<decltype(value)>(other.at_); }},
      at_);
}

// `clearDirty` matters to held objects alone. The last case writes the kinds of fixed size, which
// are booleans, integers and doubles, as they lie in memory.
HRESULT Member::save(IStream* stream, BOOL clearDirty) const {
  return std::visit(Switch{[&](const Holder& holder) {
                             return SaveObject(holder.get(holder.pointer).get(), stream, clearDirty);
                           },
                           [&](String* value) { return WriteString(stream, *value); },
                           [&](Variant* value) { return qiro::Write(stream, *value); },
                           [&](std::vector<double>* value) { return saveNumbers(stream, *value); },
                           [&](auto* value) { return KelStreamWrite(stream, *value); }},
                    at_);
}

// Must read for each kind what `save` writes for it: one value too many or too few would shift
// whatever follows in the stream.
HRESULT Member::load(IStream* stream) const {
  return std::visit(Switch{[&](const Holder& holder) -> HRESULT {
                             ComPtr<IUnknown> object;
                             RETURN_IF_FAILED(LoadObject(object, stream));
                             // `set` can refuse the object, and the refusal ends the loading with
                             // a failure.
                             return holder.set(holder.pointer, object.get()) ? S_OK : E_FAIL;
                           },
                           [&](String* value) { return ReadString(stream, *value); },
                           [&](Variant* value) { return qiro::Read(stream, value->out()); },
                           [&](std::vector<double>* value) { return loadNumbers(stream, *value); },
                           [&](auto* value) { return KelStreamRead(stream, value); }},
                    at_);
}

HRESULT Member::write(IXMLSerializeData* data) const {
  return std::visit(
      Switch{[&](const Holder& holder) {
               const auto object = holder.get(holder.pointer);
               // Null objects, and empty variants below, leave no element in the XML. In a stream
               // they are written nevertheless, to keep their place.
               return object ? data->AddObject(title_, object.get()) : S_OK;
             },
             [&](String* value) { return data->AddText(title_, *value); },
             [&](Variant* value) { return value->isEmpty() ? S_OK : data->AddVariant(title_, *value); },
             [&](std::vector<double>* value) { return writeNumbers(data, title_, *value); },
             [&](VARIANT_BOOL* value) { return data->AddBoolean(title_, *value); },
             [&](std::int32_t* value) { return data->AddInteger(title_, *value); },
             [&](double* value) { return data->AddDouble(title_, *value); }},
      at_);
}

HRESULT Member::read(IXMLSerializeData* data) const {
  std::int32_t index = -1;
  // A title that is not there is no error, and the field keeps the value it had. Who wants no old
  // values to remain has to clear them before reading.
  if (data->Find(title_, &index) != S_OK) return S_OK;
  return std::visit(Switch{[&](const Holder& holder) -> HRESULT {
                             ComPtr<IUnknown> object;
                             RETURN_IF_FAILED(data->GetObject(index, c_xml_ns_qiro, title_, object.out()));
                             return holder.set(holder.pointer, object.get()) ? S_OK : E_FAIL;
                           },
                           [&](String* value) -> HRESULT {
                             // Read into a text of its own, so that a failure leaves the field
                             // alone.
                             BString text;
                             RETURN_IF_FAILED(data->GetText(index, text.out()));
                             *value = text.view();
                             return S_OK;
                           },
                           [&](Variant* value) { return data->GetVariant(index, value->out()); },
                           [&](std::vector<double>* value) { return readNumbers(data, index, *value); },
                           [&](VARIANT_BOOL* value) { return data->GetBoolean(index, value); },
                           [&](std::int32_t* value) { return data->GetInteger(index, value); },
                           [&](double* value) { return data->GetDouble(index, value); }},
                    at_);
}

void Members::clearValues() const {
  for (const Member& member : *this) member.clear();
}
void Members::copyFrom(const Members& others) const {
  for (const Member& member : *this) {
    for (const Member& other : others) {
      // Matched by title and not by place, so that two different tables can exchange what they
      // have in common. The case of titles counts, and a member without a partner keeps its value.
      if (std::wcscmp(member.title(), other.title()) == 0) member.copyFrom(other);
    }
  }
}
bool Members::equals(const Members& other) const {
  // Goes by place, unlike copyFrom: the first is compared with the first, and tables of different
  // lengths are unequal.
  return std::equal(begin(), end(), other.begin(), other.end(),
                    [](const Member& a, const Member& b) { return a.equals(b); });
}

template <class Step>
HRESULT Members::eachStored(Step step) const {
  for (const Member& member : *this) {
    // The first failure ends the walk. In a stream the place of the next value would no longer be
    // certain.
    if (member.isStored()) RETURN_IF_FAILED(step(member));
  }
  return S_OK;
}
// Writes in the order of the table, and `load` walks it in the same way. Adding, removing or
// moving a stored member therefore changes what older streams mean.
HRESULT Members::save(IStream* stream, BOOL clearDirty) const {
  return eachStored([&](const Member& member) { return member.save(stream, clearDirty); });
}
HRESULT Members::load(IStream* stream) const {
  return eachStored([&](const Member& member) { return member.load(stream); });
}
HRESULT Members::write(IXMLSerializeData* data) const {
  return eachStored([&](const Member& member) { return member.write(data); });
}
// The order plays no part here, since each member looks for its own title.
HRESULT Members::read(IXMLSerializeData* data) const {
  return eachStored([&](const Member& member) { return member.read(data); });
}

}  // namespace qiro
