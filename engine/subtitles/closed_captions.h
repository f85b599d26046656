// Closed captions that come in the user data of MPEG video. Engine thread only.
#pragma once
#include <cstdint>

void subcc_process_data(const uint8_t* data, int length);  // DVD style: triplets of a code and two data bytes
void ty_processuserdata(const uint8_t* data, int length);  // of TiVo recordings: a kind and one pair
