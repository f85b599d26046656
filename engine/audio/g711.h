// G.711: samples in eight bits.
#pragma once
#include <cstdint>

int16_t ulaw_decode(uint8_t code);
int16_t alaw_decode(uint8_t code);
// From a sample that fills 32 bits.
uint8_t ulaw_encode(int32_t sample);
uint8_t alaw_encode(int32_t sample);
