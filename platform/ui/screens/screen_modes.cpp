#include "platform/ui/screens/screen_modes.h"

#include <xcb/randr.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <span>

namespace {

// Null when the server has refused or gone.
template <class Reply, class Cookie>
auto answer(Reply* (*await)(xcb_connection_t*, Cookie, xcb_generic_error_t**), xcb_connection_t* server,
            Cookie question) {
    return std::unique_ptr<Reply, void (*)(void*)>(await(server, question, nullptr), std::free);
}

auto resourcesOf(xcb_connection_t* server) {
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(server)).data->root;
    return answer(xcb_randr_get_screen_resources_current_reply, server,
                  xcb_randr_get_screen_resources_current(server, root));
}

auto stateOf(xcb_connection_t* server, xcb_randr_crtc_t controller) {
    return answer(xcb_randr_get_crtc_info_reply, server, xcb_randr_get_crtc_info(server, controller, XCB_CURRENT_TIME));
}

}  // namespace

ScreenModes::ScreenModes(const QString& connector) : server_(xcb_connect(nullptr, nullptr)) {
    if (xcb_connection_has_error(server_)) return;
    const auto resources = resourcesOf(server_);
    if (!resources) return;
    const std::span modes(xcb_randr_get_screen_resources_current_modes(resources.get()), resources->num_modes);
    for (const xcb_randr_output_t id :
         std::span(xcb_randr_get_screen_resources_current_outputs(resources.get()), resources->num_outputs)) {
        const auto output =
            answer(xcb_randr_get_output_info_reply, server_, xcb_randr_get_output_info(server_, id, XCB_CURRENT_TIME));
        if (!output || !output->crtc) continue;
        const auto* name = reinterpret_cast<const char*>(xcb_randr_get_output_info_name(output.get()));
        if (connector != QString::fromUtf8(name, output->name_len)) continue;
        const auto state = stateOf(server_, output->crtc);
        if (!state) return;
        controller_ = output->crtc;
        currentId_ = state->mode;
        const std::span own(xcb_randr_get_output_info_modes(output.get()), output->num_modes);
        QList<Mode> offered;
        for (const xcb_randr_mode_info_t& mode : modes) {
            if (std::ranges::count(own, mode.id) == 0) continue;
            const double dots = std::max(double(mode.htotal) * mode.vtotal, 1.0);
            offered.append({mode.id, {mode.width, mode.height}, mode.dot_clock / dots});
        }
        keep(offered);
    }
}

// Of each size that fits, the mode whose rate is nearest to the desktop's.
void ScreenModes::keep(QList<Mode> offered) {
    const auto current = std::ranges::find(offered, currentId_, &Mode::id);
    if (current == offered.end()) return;
    const Mode desktop = *current;
    std::ranges::sort(offered, {}, [&](const Mode& mode) {
        return std::tuple(mode.size.width(), mode.size.height(), std::abs(mode.refreshRate - desktop.refreshRate));
    });
    for (const Mode& mode : offered) {
        const bool isSmaller = mode.size != desktop.size && mode.size.boundedTo(desktop.size) == mode.size;
        if (isSmaller && (modes_.isEmpty() || modes_.last().size != mode.size)) modes_.append(mode);
    }
    modes_.append(desktop);
}

ScreenModes::~ScreenModes() {
    if (!modes_.isEmpty() && currentId_ != modes_.last().id) {
        const auto state = stateOf(server_, controller_);
        if (state && state->mode == currentId_) setMode(modes_.last().id);
    }
    xcb_disconnect(server_);
}

QList<QSize> ScreenModes::sizes() const {
    QList<QSize> sizes;
    for (const Mode& mode : modes_) sizes.append(mode.size);
    return sizes;
}

bool ScreenModes::switchTo(QSize size) {
    const auto mode = std::ranges::find(modes_, size, &Mode::size);
    return mode != modes_.end() && (mode->id == currentId_ || setMode(mode->id));
}

bool ScreenModes::setMode(uint32_t id) {
    const auto resources = resourcesOf(server_);
    const auto state = stateOf(server_, controller_);
    if (!resources || !state || state->num_outputs == 0) return false;
    const auto result =
        answer(xcb_randr_set_crtc_config_reply, server_,
               xcb_randr_set_crtc_config(server_, controller_, XCB_CURRENT_TIME, resources->config_timestamp, state->x,
                                         state->y, id, state->rotation, state->num_outputs,
                                         xcb_randr_get_crtc_info_outputs(state.get())));
    if (!result || result->status != XCB_RANDR_SET_CONFIG_SUCCESS) return false;
    currentId_ = id;
    return true;
}
