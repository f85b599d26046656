#pragma once

class QKeyEvent;

// What keys do while a film is on the screen. Every screen that shows one asks here. One that is held goes on seeking
// and changing the volume; whatever else it did, it has done.
enum class FilmKey { none, pause, back, forward, louder, quieter, next, previous, fullScreen, escape, close, done };

FilmKey filmKeyOf(const QKeyEvent* event);
