// Classes that nobody has asked for yet. Some libraries are loaded late, toolboxes for one; their types may be named by
// what was stored in another process. So the registry asks here before it says that it does not know a class, and so
// does whoever looks something up by another name than its class id.
//
//   const ClassSource source(&loadToolboxes);  // a static object of the library that knows where more are
#pragma once

namespace qiro {

struct ClassSource {
  explicit ClassSource(void (*load)());  // called often, also by several threads: it loads once
};

// Has everything loaded that registers classes.
void loadMoreClasses();

}  // namespace qiro
