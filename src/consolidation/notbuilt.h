// What the library cannot pack yet. Drivers ask first, so that nothing is begun that cannot be ended. Who
// builds one of these takes its line away, and the calls of it.
#pragma once

namespace qiro::consolidation {

void needToolboxes();  // tasks and toolboxes of services. Throws

}  // namespace qiro::consolidation
