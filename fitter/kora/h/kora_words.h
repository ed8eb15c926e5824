#pragma once

#include <string>
#include <vector>

#include "ktl/ktl_tokenizer.h"

// The pieces of a script or command line between its separators; none is empty.
inline std::vector<std::string> kora_split(const std::string& text, const char* separators) {
    std::vector<std::string> pieces;
    KTL_TOKENIZER(separators, false, "", "", "", false).tokenize(text, pieces);
    return pieces;
}
