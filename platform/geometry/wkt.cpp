/*
 * Writes shapes as well-known text and reads them back. Writer builds one string and sets the
 * brackets by the shape's parts and their hole marks. Reader goes the other way: the leading words
 * give a type and a depth of brackets, and group descends through these, starting parts and adding
 * vertices as it goes. Each step takes what it used from the front of the text, so calls have to
 * follow the order of the text. readWkt changes the caller's shape only when the whole text was
 * understood.
 */
#include <cctype>
#include <charconv>

#include "platform/geometry/wkb.h"

namespace qiro {
namespace {

class Writer {
 public:
  explicit Writer(const Shape& shape) : shape_(shape) {}

  std::string text() {
    // Picked by the type's number, so the order has to follow the enum's. The test below keeps
    // other types from being looked up here.
    const char* const names[] = {"", "POINT", "MULTIPOINT", "MULTILINESTRING", "MULTIPOLYGON"};
    if (shape_.type < qiroGeometryPoint || shape_.type > qiroGeometryPolygon)
      return "GEOMETRYCOLLECTION EMPTY";
    text_ = names[shape_.type];
    if (shape_.hasZ || shape_.hasM) text_ += shape_.hasZ ? (shape_.hasM ? " ZM" : " Z") : " M";
    if (shape_.isEmpty()) return text_ + " EMPTY";
    text_ += " (";
    if (!shape_.hasParts()) {
      list(0, shape_.size());
    } else {
      for (std::size_t part = 0; part < shape_.parts.size(); ++part) {
        // A first part marked as a hole is written as an exterior, as there is no polygon yet to
        // put it in.
        const bool hole = shape_.parts[part].hole && part > 0;
        // Exterior, hole, exterior becomes (((a), (b)), ((c))): a hole adds a ring, while a new
        // exterior first closes the polygon before it.
        if (shape_.type == qiroGeometryPolygon) text_ += hole ? ", (" : (part ? "), ((" : "((");
        if (shape_.type == qiroGeometryPolyline) text_ += part ? ", (" : "(";
        list(shape_.parts[part].start, shape_.partEnd(part));
        text_ += ")";
      }
      if (shape_.type == qiroGeometryPolygon) text_ += ")";
    }
    return text_ + ")";
  }

 private:
  void number(double value) {
    if (std::isnan(value)) {
      text_ += "NaN";
      return;
    }
    char buffer[32];
    // std::to_chars gives the shortest digits that read back as the same double.
    text_.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
  }
  void list(std::size_t from, std::size_t to) {
    for (std::size_t i = from; i < to; ++i) {
      if (i > from) text_ += ", ";
      number(shape_.xy[i].X);
      text_ += ' ';
      number(shape_.xy[i].Y);
      if (shape_.hasZ) text_ += ' ', number(shape_.z[i]);
      if (shape_.hasM) text_ += ' ', number(shape_.m[i]);
    }
  }
  const Shape& shape_;
  std::string text_;
};

class Reader {
 public:
  Reader(std::string_view text, Shape& shape) : text_(text), shape_(shape) {}

  bool all() {
    const std::string name = word();
    const bool multi = name.starts_with("MULTI");
    const std::string kind = multi ? name.substr(5) : name;
    if (kind == "POINT") {
      shape_ = Shape(multi ? qiroGeometryMultipoint : qiroGeometryPoint);
    } else if (kind == "LINESTRING") {
      shape_ = Shape(qiroGeometryPolyline);
    } else if (kind == "POLYGON") {
      shape_ = Shape(qiroGeometryPolygon);
    } else {
      return false;
    }
    std::string next = word();
    if (next == "Z" || next == "M" || next == "ZM") {
      shape_.setAware(next != "M", next != "Z", false);
      next = word();
    }
    if (next == "EMPTY") return atEnd();
    // At a bracket word() gives an empty string, so anything else here is a word that is not
    // known.
    if (!next.empty()) return false;
    // POINT, MULTIPOINT and LINESTRING have depth 1, POLYGON and MULTILINESTRING 2, MULTIPOLYGON
    // 3. MULTIPOINT gains no level because group takes brackets around its single points as
    // optional.
    const int depth = (kind == "POLYGON" ? 2 : 1) + (multi ? 1 : 0) - (kind == "POINT" && multi ? 1 : 0);
    return group(depth, false) && atEnd();
  }

 private:
  void skip() {
    while (!text_.empty() && std::isspace(static_cast<unsigned char>(text_.front()))) text_.remove_prefix(1);
  }
  bool atEnd() { return skip(), text_.empty(); }
  std::string word() {
    skip();
    std::string result;
    while (!text_.empty() && std::isalpha(static_cast<unsigned char>(text_.front()))) {
      result += static_cast<char>(std::toupper(static_cast<unsigned char>(text_.front())));
      text_.remove_prefix(1);
    }
    return result;
  }
  bool sign(char c) {
    skip();
    if (text_.empty() || text_.front() != c) return false;
    text_.remove_prefix(1);
    return true;
  }
  // `depth` 1 is a list of coordinates; above it stand lists of lists.
  bool group(int depth, bool hole) {
    if (!sign('(')) return false;
    if (depth == 1) {
      if (shape_.hasParts()) shape_.beginPart(hole);
      do {
        const bool wrapped = shape_.type == qiroGeometryMultipoint && sign('(');
        if (!coordinate() || (wrapped && !sign(')'))) return false;
      } while (sign(','));
    } else {
      bool first = true;
      do {
        // `first` starts anew for each polygon, so the first ring of each is its exterior. Several
        // lines also come through at depth 2, hence the test of the type.
        const bool isHole = shape_.type == qiroGeometryPolygon && depth == 2 && !first;
        if (!group(depth - 1, isHole)) return false;
        first = false;
      } while (sign(','));
    }
    return sign(')');
  }
  bool number(double& value) {
    skip();
    // std::from_chars does not pass over leading spaces, hence the skip. It also reads nan and
    // inf, which coordinate refuses for x and y but lets through for z and m.
    const auto result = std::from_chars(text_.data(), text_.data() + text_.size(), value);
    if (result.ec != std::errc()) return false;
    text_.remove_prefix(static_cast<std::size_t>(result.ptr - text_.data()));
    return true;
  }
  bool coordinate() {
    WKSPoint at;
    double z = kNoValue, m = kNoValue;
    if (!number(at.X) || !number(at.Y) || !std::isfinite(at.X) || !std::isfinite(at.Y)) return false;
    if (shape_.hasZ && !number(z)) return false;
    if (shape_.hasM && !number(m)) return false;
    shape_.add(at, z, m);
    // A second coordinate makes a POINT fail.
    return shape_.type != qiroGeometryPoint || shape_.size() == 1;
  }

  std::string_view text_;
  Shape& shape_;
};

}  // namespace

std::string toWkt(const Shape& shape) { return Writer(shape).text(); }

bool readWkt(std::string_view text, Shape& shape) {
  Shape read;
  if (!Reader(text, read).all()) return false;
  shape = std::move(read);
  return true;
}

}  // namespace qiro
