// The installed releases of the product family. Each is a key of the machine's registry,
// "Software\QIRO\NAME", that says "Product", "Release" and "InstallDir"; NAME is product and
// release, one behind the other. The current one is the one that this library lies in.
#pragma once

#include <string>
#include <vector>

namespace qiro {

class QIROSxS {
 public:
  struct Installation {
    std::wstring product;
    std::wstring release;
    std::wstring folder;
  };

  // False, and an empty record, when this library belongs to no recorded installation.
  static bool GetCurrentInstallation(Installation& installation);
  static void GetInstallations(std::vector<Installation>& installations);
  // The current installation's folder, without a separator at its end; may be empty.
  static std::wstring GetCurrentInstallDir();
};

}  // namespace qiro
