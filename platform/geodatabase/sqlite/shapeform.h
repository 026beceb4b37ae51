// The forms of shapes that a column is declared for: one of MULTIPOLYGON holds no single polygon, and no
// curve. Others' data comes in all forms, and other programs go by what is declared.
//
//   ShapeForm form(store, schema);
//   statement.bind(column, Cell::bytes(form.fitted(blob, bytes)));
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/tableschema.h"

namespace qiro::store {

class ShapeForm {
 public:
  ShapeForm(GeoPackageStore& store, const TableSchema& schema);

  // The well-known binary of a shape as the column has it: single ones go into a whole of one, in `bytes`.
  // For a curve the column is declared anew.
  std::string_view fitted(std::string_view wkb, std::string& bytes);

 private:
  void admit(std::uint32_t curve);

  GeoPackageStore& store_;
  const std::string table_, column_;
  std::string declared_;
  std::uint32_t single_ = 0;          // the kind that goes into a whole; 0 for none
  std::set<std::uint32_t> admitted_;  // kinds of curves
};

}  // namespace qiro::store
