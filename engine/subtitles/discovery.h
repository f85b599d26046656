// The subtitle files that belong to a film, as the options want them looked for. Engine thread only.
#pragma once
#include <functional>
#include <string>

// Text files: those that the user has named, then those found, the best first. `sub_cp` is their encoding.
void load_subtitles(const std::string& film, const std::string& sub_cp,
                    const std::function<void(const std::string& path, bool found)>& load);
// Tries names of VobSub sets until `load` succeeds; `named` for `vobsub_name`, which the user or the screen has named.
void load_vob_subtitle(const std::string& film, const std::string& vobsub_name,
                       const std::function<bool(const std::string& name, bool named)>& load);
