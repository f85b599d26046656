// Runs the work on one picture on several processors. The calls return when all is done, and the caller works too.
// The work must not call the chain, and what comes of it must not depend on how it was cut.
#pragma once
#include <functional>

extern int filter_threads;  // at most so many at a time; 0: as many as there are processors, up to 8

// Calls `work(0)` to `work(count - 1)`, in any order. A call from within such work runs its jobs one after the other.
void run_side_by_side(int count, const std::function<void(int job)>& work);
// Cuts `rows` into bands that begin at multiples of `unit`; `end` is the row behind the band. Few rows make one band.
void for_each_band(int rows, int unit, const std::function<void(int first, int end)>& work);
