// ShapeFitter: shapes in the form that their column is declared for. One of MULTIPOLYGON holds no single polygon, one of POLYGON
// no whole of one, and neither a curve. Others' data comes in all forms, and other programs go by what is
// declared. What has several parts goes into a column for single ones as it is: nothing of it would fit, and the file takes
// it. A copy tells how many these are. Where heights are left to each shape, one without any does not get a place for them.
//
//   ShapeFitter fitter(store, schema);
//   statement.bind(column, fitter.stored(cell, box));      // good until the next one
#pragma once

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/tableschema.h"

namespace qiro::store {

class ShapeFitter {
 public:
  ShapeFitter(GeoPackageStore& store, const TableSchema& schema);

  // A shape as the column has it, with the column's reference, and its box. For a curve the column is declared
  // anew. Throws for a damaged one.
  Cell stored(const Cell& shape, Box& box);

 private:
  std::string_view fitted(std::string_view wkb, std::string& bytes);
  void admit(std::uint32_t curve);
  std::string_view plain(std::string_view wkb, std::string& bytes) const;

  GeoPackageStore& store_;
  const std::string table_, column_;
  std::string declared_;
  const bool mayLackZ_, mayLackM_;
  std::uint32_t whole_ = 0;           // the kind of which a whole of one is written as its member; 0 for none
  std::uint32_t single_ = 0;          // the kind that goes into a whole; 0 for none
  bool takesCurves_ = false;          // as they are; other columns are declared anew for the first arc
  std::set<std::uint32_t> admitted_;  // kinds of curves
  const std::int32_t reference_;
  std::string fitted_, patched_;
};

}  // namespace qiro::store
