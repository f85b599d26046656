#include "app/network/downloads/transports.h"

#include "app/network/smb/smb_folder.h"

Transports allTransports() {
    return {
        {"SMB", fetchFromSmb},
    };
}
