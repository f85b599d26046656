/*
 * Speaks to the X server about focus and startup feedback, and does nothing on other platforms.
 */
#include "platform/foundation/start_notice.h"

#include <private/qtx11extras_p.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

void countAsTouched() {
    // Asks the server for its present time and has Qt treat it as that of the last user input.
    if (QX11Info::isPlatformX11()) QX11Info::setAppTime(QX11Info::getTimestamp());
}

// As Qt does when it shows a window: to whoever listens, in pieces of a message that ends with a null.
void endStart() {
    const QByteArray id = QX11Info::isPlatformX11() ? QX11Info::nextStartupId() : QByteArray();
    // Without an id from the launcher, nobody waits for an end.
    if (id.isEmpty()) return;
    xcb_connection_t* server = QX11Info::connection();
    const auto atom = [server](std::string_view name) {
        const std::unique_ptr<xcb_intern_atom_reply_t, void (*)(void*)> reply(
            xcb_intern_atom_reply(server, xcb_intern_atom(server, false, uint16_t(name.size()), name.data()), nullptr),
            std::free);
        return reply ? reply->atom : xcb_atom_t(XCB_ATOM_NONE);
    };
    const xcb_window_t root = QX11Info::appRootWindow();
    const QByteArray message = "remove: ID=" + id;
    xcb_client_message_event_t piece{.response_type = XCB_CLIENT_MESSAGE, .format = 8, .window = root};
    piece.type = atom("_NET_STARTUP_INFO_BEGIN");
    // A piece holds 20 bytes. The "<=" makes sure of a closing null: 25 bytes go as 20 and 5, and
    // 20 bytes as 20 and an empty piece.
    for (qsizetype sent = 0; sent <= message.size(); sent += sizeof(piece.data)) {
        std::memset(&piece.data, 0, sizeof(piece.data));
        std::memcpy(&piece.data, message.data() + sent, std::min(message.size() - sent, qsizetype(sizeof(piece.data))));
        xcb_send_event(server, false, root, XCB_EVENT_MASK_PROPERTY_CHANGE, reinterpret_cast<const char*>(&piece));
        // Only the first piece is marked as the beginning.
        piece.type = atom("_NET_STARTUP_INFO");
    }
    xcb_flush(server);
}
