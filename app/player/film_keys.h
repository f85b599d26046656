#pragma once

// What keys do while a film is on the screen. Every screen that shows one asks here.
enum class FilmKey { none, pause, back, forward, louder, quieter, next, previous, fullScreen, escape, close };

FilmKey filmKeyOf(int qtKey);
