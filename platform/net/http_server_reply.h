// The sending half of HttpServer: bodies, files and their ranges.
#pragma once

#include "platform/net/http_server.h"
#include "platform/net/http_server_library.h"

MHD_Result sendHttpReply(MHD_Connection* connection, const HttpServer::Request& request, HttpServer::Response response);
