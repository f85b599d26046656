// The codec tables that are used when no codecs.conf is found, as the text of such a file.
#pragma once

extern const char builtin_codecs[];
