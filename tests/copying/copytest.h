// What the tests of copies share: the values of a call, and its messages.
#pragma once

#include "platform/com/array.h"
#include "platform/gp/environment.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "qiro/copying/copyfeatures.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

class Copies : public Geodatabase {
 protected:
  void SetUp() override;

  std::wstring inCity(const wchar_t* name) const { return path(name); }
  static ComPtr<IGPValue> pathValue(const std::wstring& path);
  HRESULT copy(const wchar_t* from, const std::wstring& to, std::int32_t kind = qiroCopyToFeatureClass);
  HRESULT remove(const wchar_t* from);
  ComPtr<ITable> open(const wchar_t* name);
  // Writes over a page with rows of a table, and lets go of the geodatabase.
  void damagePage(const std::string& table, int page);
  void set(const wchar_t* setting, const wchar_t* text);
  std::string codes() const;
  std::string textOf(std::int32_t message) const;
  std::string told() const;  // all messages, a line each

  ComPtr<IGPUtilities> utilities;
  ComPtr<IGPEnvironmentManager> environments;
  ComPtr<IGPMessages> messages;
  ComPtr<ITrackCancel> cancel;
};

}  // namespace qiro::test
