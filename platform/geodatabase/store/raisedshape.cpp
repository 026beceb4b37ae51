/*
 * Rewrites well-known binary so that every point has the wanted z and m, filling in not-a-number
 * where the source has none. shape() reads a head, writes a new one and goes down into parts,
 * while raised_ grows alongside. Any failure on the way gives an empty text, never a half-written
 * shape.
 */
#include "platform/geodatabase/store/raisedshape.h"

#include <limits>

#include "platform/geometry/wkbbytes.h"
#include "platform/geometry/wkbtype.h"

namespace qiro::store {
namespace {

class Raising : WkbBytes {
 public:
  Raising(std::string_view wkb, bool z, bool m) : WkbBytes(wkb), z_(z), m_(m) {}
  std::string result() { return shape(0) ? std::move(raised_) : std::string(); }

 private:
  bool shape(int depth) {
    // Bounds the recursion, so damaged or deeply nested bytes cannot use up the stack.
    constexpr int deepest = 32;
    constexpr std::uint32_t point = 1, line = 2, polygon = 3, circular = 8, triangle = 17, hasZ = 0x80000000,
                            hasM = 0x40000000;
    std::uint32_t word = 0, count = 1;
    if (depth > deepest || !head(word)) return false;
    const WkbType type = wkbTypeOf(word);
    // Values are only added: a part with z where none is wanted ends the whole attempt.
    if ((type.z && !z_) || (type.m && !m_)) return false;
    raised_ += '\1';
    append(type.kind | (z_ ? hasZ : 0) | (m_ ? hasM : 0));
    if (type.kind != point && !counted(count)) return false;
    if (type.kind == point || type.kind == line || type.kind == circular) return places(count, type);
    const bool hasRings = type.kind == polygon || type.kind == triangle;
    for (; count > 0; --count) {
      std::uint32_t corners = 0;
      // Rings are bare lists of points, while the parts of other kinds are shapes with heads of
      // their own.
      if (hasRings ? !counted(corners) || !places(corners, type) : !shape(depth + 1)) return false;
    }
    return true;
  }
  bool counted(std::uint32_t& count) {
    if (!this->word(count)) return false;
    append(count);
    return true;
  }
  bool places(std::uint32_t count, const WkbType& type) {
    for (; count > 0; --count) {
      double x = 0, y = 0, z = std::numeric_limits<double>::quiet_NaN(), m = z;
      if (!number(x) || !number(y) || (type.z && !number(z)) || (type.m && !number(m))) return false;
      append(x), append(y);
      if (z_) append(z);
      if (m_) append(m);
    }
    return true;
  }
  template <class T>
  void append(T value) {
    raised_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }

  const bool z_, m_;
  std::string raised_;
};

}  // namespace

std::string raisedShape(std::string_view wkb, bool z, bool m) { return Raising(wkb, z, m).result(); }

}  // namespace qiro::store
