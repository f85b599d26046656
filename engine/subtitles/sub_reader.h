// Text subtitle files, in any of the formats of text_formats.h. Any thread.
#pragma once
#include <memory>
#include <string>

#include "engine/subtitles/subtitles.h"

bool is_known_charset(const std::string& name);
// The bytes of a file as UTF-8. `encoding` is a charset name; empty: the text tells.
std::string subtitle_file_text(const std::string& bytes, const std::string& name, const std::string& encoding);
// Null, after a message, when the text has no known format or no entry. `fps` is the film's.
std::shared_ptr<sub_data_t> sub_read_file(const std::string& text, double fps);

// Puts entries that are visible together on one screen: each keeps its lines from the first moment to the last.
std::vector<subtitle_t> merge_overlapping(std::vector<subtitle_t> entries);

// What the options "dumpsub", "dumpsrtsub"... ask for, by their numbers: lists a set, or saves it in the current
// folder.
void dump_subtitles(int type, const sub_data_t& set, double fps);
