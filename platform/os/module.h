// Loaded modules: the libraries that code and string tables belong to.
#pragma once

#include <string>

namespace qiro {

// Stands for a loaded library. Null means "none".
using HINSTANCE = const struct ModuleHandle*;
using HMODULE = HINSTANCE;

// The module that holds an address, such as that of one of its functions. Never freed.
HINSTANCE moduleOf(const void* address);

// The full path of a module's file; of the running program for null.
std::wstring modulePath(HINSTANCE module);

// Loads a library for as long as the process runs; its classes register themselves. Null when it cannot
// be loaded: `reason` tells why.
HINSTANCE loadModule(const std::wstring& path, std::wstring* reason = nullptr);

// A function that a loaded module exports under its plain name; null when it has none.
void* functionIn(HINSTANCE module, const char* name);

// A function of a library that lies beside this one, and is loaded when somebody needs it. Its file's name
// begins unlike those of components, which are all loaded to look for classes. Null when it cannot be had.
void* functionBeside(const std::wstring& library, const char* name, std::wstring& reason);

}  // namespace qiro
