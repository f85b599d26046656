#include "app/network/downloads/transports.h"

Transports allTransports() {
    return {};
}
