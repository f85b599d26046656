// Images laid over the picture by commands. Engine thread only.
#pragma once
#include <cstdint>
#include <string>

// The file's brightness tells where the image covers the picture. An earlier overlay of the same id goes. False after a
// message.
bool overlay_add(const std::string& file, int id, int x, int y, uint32_t color);
void overlay_remove(int id);
