#include "app/network/downloads/transports.h"

#include "app/network/downloads/http_download.h"
#include "app/network/dropbox/dropbox_folder.h"
#include "app/network/ftp/ftp_folder.h"
#include "app/network/smb/smb_folder.h"

Transports allTransports() {
    return {
        {"SMB", fetchFromSmb},
        {"FTP", fetchFromFtp},
        {"HTTP", fetchFromHttp},
        {"Dropbox", fetchFromDropbox},
    };
}
