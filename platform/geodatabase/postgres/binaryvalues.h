// Between cells and the binary form in which values go to the server and come from it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store::postgres {

// The binary forms of the server's types.
enum class Form : std::uint8_t {
  boolean,
  int2,
  int4,
  int8,
  float4,
  float8,
  decimal,  // comes as float8
  text,
  json,  // comes as text
  bytes,
  day,
  moment,
  zoned,  // a moment with its zone: comes as text, and goes as one
  uuid,
  shape,  // goes with its reference id, comes as the standard has it
  other,  // comes as text, and can only be null when it goes
};

// What the shapes of a column are in well-known binary; 0 for any.
struct ShapeForm {
  std::uint32_t kind = 0;
  std::int32_t reference = 0;
  bool hasDimensions = false;  // all shapes have z and m alike
  bool z = false, m = false;
  std::uint32_t curve = 0;  // the curved type that the column is declared for; 0 for none
};

// Whether a column of this form takes the shape: none but one of any shapes takes curves.
bool takes(const ShapeForm& column, const Cell& shape);

// Appends a value with its length in front. Throws when the type has no place for it.
void appendValue(std::string& row, const Cell& cell, Form form, const ShapeForm& shape);

// The cell that the bytes mean; `buffer` is for cells that need other bytes.
Cell cellOf(std::string_view bytes, Form form, const ShapeForm& shape, std::string& buffer);
// Whether a time is finer than cells have it.
bool hasMicroseconds(std::string_view bytes, Form form);

// Numbers as the server has them: the first byte is the highest.
template <class T>
void appendNumber(std::string& row, T value) {
  char bytes[sizeof value];
  for (std::size_t i = sizeof value; i-- > 0; value = static_cast<T>(static_cast<std::uint64_t>(value) >> 8))
    bytes[i] = static_cast<char>(value & 0xFF);
  row.append(bytes, sizeof value);
}

// An array of the server from its members, each with its length in front.
std::string arrayOf(std::uint32_t type, std::size_t count, std::string_view members);
// The parameter with this number, an array of values of a type, as a column in a statement.
std::string unnested(std::size_t parameter, const std::string& type);
inline constexpr std::uint32_t kTextType = 25, kInt8Type = 20;  // as the server numbers them

}  // namespace qiro::store::postgres
