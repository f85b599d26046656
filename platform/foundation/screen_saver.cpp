/*
 * Keeps the display on in the way of the platform Qt runs on. Both ways return a shared pointer
 * whose deleter ends the request, so the last owner to let go restores the screen saver.
 */
#include "platform/foundation/screen_saver.h"

#include <idle-inhibit-client.h>
#include <qpa/qplatformnativeinterface.h>
#include <xcb/screensaver.h>

#include <QGuiApplication>
#include <QWindow>
#include <cstring>

#include "platform/foundation/late_library.h"

namespace {

std::shared_ptr<void> askXServer() {
    static const LateLibrary library("libxcb-screensaver.so.0");
    const auto suspend = LATE_FUNCTION(library, xcb_screensaver_suspend);
    if (!suspend) return nullptr;
    // A suspension lasts as long as the connection that asked for it, hence one apart from Qt's.
    xcb_connection_t* server = xcb_connect(nullptr, nullptr);
    suspend(server, true);
    // No reply is awaited, so nothing else would send the request.
    xcb_flush(server);
    return {server, xcb_disconnect};  // which ends it
}

// Null if the compositor has none. Qt listens to the display on another thread, hence the queue of our own.
zwp_idle_inhibit_manager_v1* findManager(wl_display* display) {
    zwp_idle_inhibit_manager_v1* manager = nullptr;
    wl_event_queue* queue = wl_display_create_queue(display);
    // The wrapper puts the registry on our queue from its creation. Moved there afterwards, it
    // could lose its first events to Qt's thread.
    auto* ours = static_cast<wl_display*>(wl_proxy_create_wrapper(display));
    wl_proxy_set_queue(reinterpret_cast<wl_proxy*>(ours), queue);
    wl_registry* registry = wl_display_get_registry(ours);
    wl_proxy_wrapper_destroy(ours);
    const wl_registry_listener listener{
        .global =
            [](void* found, wl_registry* registry, uint32_t name, const char* interface, uint32_t) {
                const wl_interface& wanted = zwp_idle_inhibit_manager_v1_interface;
                if (strcmp(interface, wanted.name) == 0)
                    *static_cast<void**>(found) = wl_registry_bind(registry, name, &wanted, 1);
            },
        .global_remove = [](void*, wl_registry*, uint32_t) {},
    };
    wl_registry_add_listener(registry, &listener, &manager);
    // The listener and `manager` are on the stack, which is enough: events of this queue are
    // handled only in here.
    wl_display_roundtrip_queue(display, queue);
    // The manager inherited the registry's queue and must leave it before that is destroyed.
    if (manager) wl_proxy_set_queue(reinterpret_cast<wl_proxy*>(manager), nullptr);
    wl_registry_destroy(registry);
    wl_event_queue_destroy(queue);
    return manager;
}

std::shared_ptr<void> askCompositor() {
    QPlatformNativeInterface* native = QGuiApplication::platformNativeInterface();
    const QWindowList windows = QGuiApplication::topLevelWindows();
    // An inhibitor belongs to a surface, so some window has to be visible.
    const auto window = std::ranges::find_if(windows, &QWindow::isVisible);
    if (window == windows.end()) return nullptr;
    auto* display = static_cast<wl_display*>(native->nativeResourceForIntegration("wl_display"));
    auto* surface = static_cast<wl_surface*>(native->nativeResourceForWindow("surface", *window));
    if (!display || !surface) return nullptr;
    // Looked up once; a compositor without one isn't asked again.
    static zwp_idle_inhibit_manager_v1* manager = findManager(display);
    if (!manager) return nullptr;
    return {zwp_idle_inhibit_manager_v1_create_inhibitor(manager, surface), zwp_idle_inhibitor_v1_destroy};
}

}  // namespace

std::shared_ptr<void> suspendScreenSaver() {
    const QString platform = QGuiApplication::platformName();
    if (platform == "xcb") return askXServer();
    return platform.startsWith("wayland") ? askCompositor() : nullptr;
}
