#include "qiro/support/toolboxconstants.h"

namespace qiro {

const wchar_t* GPKZQFunctionConstants::get_HelpFileName() { return GPQIROConstants::c_qiroCHMFile; }

}  // namespace qiro
