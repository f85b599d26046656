#pragma once

// Whether this session has a bus. Asking for one where there is none would start one, and take its time.
bool hasSessionBus();
