#pragma once

namespace quiren {

// Functions of the vendor's libraries on the phone. Each library is opened when one of its
// functions is first needed. If that fails, the next call tries again.

// Returns the handle of the utilities library, or nullptr if it can't be opened.
void* GetUtilsLibrary();
// Opens the file `name` as the utilities library. Returns nullptr if that fails.
void* OpenUtilsLibrary(const char* name);

// Return the address of the function `name` in one of the libraries, or nullptr if the library or
// the function is missing.
void* GetUtilsLibrarySymbol(const char* name);
void* LoadHmpSymbol(const char* name);     // of the library for frequency hints
void* LoadXrpSymbol(const char* name);     // of the vision DSP's driver
void* LoadKolvexSymbol(const char* name);  // of Kolvex, the accelerators' driver system

}  // namespace quiren
