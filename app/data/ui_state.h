#pragma once

#include "app/data/library_files.h"
#include "platform/foundation/property_list.h"

// What screens remember from one start to the next, such as the repeat mode.
inline PropertyList& uiState() {
    return PropertyList::at(LibraryFiles::uiStateFile());
}
