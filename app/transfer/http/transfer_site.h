#pragma once

#include "platform/net/http_server.h"

// The Wi-Fi transfer site, as the handler of an HttpServer: the page and what it needs, the library's files, uploads
// and the page's commands.
//
// An upload is a POST of a multipart form, or of the bare file with its name in "X-File-Name". It goes to the folder
// named in "X-Folder" (both percent-encoded), else to the one that was listed last, by whichever client. The answer is
// "{success:1}", or 2 when the name is taken, or 3 when it failed. A form may bring several files: then it tells the
// worst that happened to one of them, and the others are stored.
//
// Whoever gives a file a key of its own, in "X-Upload", can ask for "?room=NAME&upload=KEY" when the connection breaks.
// The answer is that of the upload if it is known, else the room for another try.
namespace TransferSite {

std::unique_ptr<HttpServer::Exchange> serve(const HttpServer::Request& request);

}  // namespace TransferSite
