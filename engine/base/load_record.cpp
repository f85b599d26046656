/*
 * Sets the cache values that the options start from; the other fields keep their struct defaults.
 */
#include "engine/base/load_record.h"

load_record_t default_load = {
    .stream_cache_size = -1, .stream_cache_min_percent = 20, .stream_cache_seek_min_percent = 50};
