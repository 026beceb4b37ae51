// Built as two libraries that have the same names in them.
const char* nameOfTwin() { return TWIN; }
extern "C" const char* askTwin() { return nameOfTwin(); }
