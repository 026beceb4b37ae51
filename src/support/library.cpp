/*
 * Finds the module this code lies in and the one with its localized resources, and offers a shared
 * no-data text, each determined once at first use.
 */
#include "qiro/support/library.h"

#include "platform/text/locale.h"
#include "platform/text/variantvalue.h"

namespace qiro {

HINSTANCE libraryModule() {
  static const HINSTANCE module = moduleOf(reinterpret_cast<const void*>(&libraryModule));
  return module;
}

HINSTANCE resourceModule() {
  static const HINSTANCE localized = QIROLocale::LoadLocalizedRes(libraryModule());
  // Without localized resources the library's own serve.
  return localized ? localized : libraryModule();
}

const VARIANT& noDataVariant() {
  static const Variant text(L"NODATA");
  return text;
}

}  // namespace qiro
