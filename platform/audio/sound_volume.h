// How loud the application is on this device: 0 silent, 1 as recorded, in even steps for the ear. It counts at once and
// for everything that sounds. Any thread.
#pragma once

float soundVolume();
void setSoundVolume(float volume);

// Whether what plays next is a song, not a film: sound servers silence both during a call. It counts for devices that
// open from now on. Any thread.
void setSoundIsMusic(bool isMusic);
bool soundIsMusic();
