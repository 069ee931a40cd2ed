#pragma once

namespace quiren {

// The vendor's utilities library of the device, opened on first use. A failure is not remembered:
// the next call tries again.
void* GetUtilsLibrary();
// Null when the library or the symbol is missing.
void* GetUtilsLibrarySymbol(const char* name);

// Opens this file as the utilities library; null when it can't.
void* OpenUtilsLibrary(const char* name);

// A function of the vendor's frequency-hint library, which is opened in the same way.
void* LoadHmpSymbol(const char* name);

// And those of the driver libraries of the vision DSP and of the accelerator system.
void* LoadXrpSymbol(const char* name);
void* LoadKolvexSymbol(const char* name);

}  // namespace quiren
