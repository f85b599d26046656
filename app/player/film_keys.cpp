#include "app/player/film_keys.h"

#include <QKeyEvent>
#include <algorithm>

#include "platform/ui/held_key.h"

namespace {

// A key that bears a letter of another script, as on Russian, Greek or Hebrew keyboards, is known by its place. X11 and
// Wayland number those alike.
int keyOf(const QKeyEvent* event) {
    if (QChar::script(char32_t(event->key())) <= QChar::Script_Latin) return event->key();
    constexpr std::pair<quint32, int> places[] = {{33, Qt::Key_P}, {41, Qt::Key_F}, {45, Qt::Key_K}, {57, Qt::Key_N}};
    const auto found = std::ranges::find(places, event->nativeScanCode(), &std::pair<quint32, int>::first);
    return found == std::end(places) ? event->key() : found->second;
}

FilmKey meaningOf(int qtKey) {
    switch (qtKey) {
        case Qt::Key_Space:
        case Qt::Key_K:
        case Qt::Key_MediaPlay:
        case Qt::Key_MediaPause:
        case Qt::Key_MediaTogglePlayPause:
            return FilmKey::pause;
        case Qt::Key_Left:
            return FilmKey::back;
        case Qt::Key_Right:
            return FilmKey::forward;
        case Qt::Key_Up:
            return FilmKey::louder;
        case Qt::Key_Down:
            return FilmKey::quieter;
        case Qt::Key_PageDown:
        case Qt::Key_N:
        case Qt::Key_MediaNext:
            return FilmKey::next;
        case Qt::Key_PageUp:
        case Qt::Key_P:
        case Qt::Key_MediaPrevious:
            return FilmKey::previous;
        case Qt::Key_F:
        case Qt::Key_F11:
            return FilmKey::fullScreen;
        case Qt::Key_Escape:
        case Qt::Key_Back:
            return FilmKey::escape;
        case Qt::Key_MediaStop:
            return FilmKey::close;
        default:
            return FilmKey::none;
    }
}

}  // namespace

FilmKey filmKeyOf(const QKeyEvent* event) {
    using enum FilmKey;
    const FilmKey key = meaningOf(keyOf(event));
    const bool goesOn = key == none || key == back || key == forward || key == louder || key == quieter;
    return isHeld(event) && !goesOn ? done : key;
}
