/*
 * Checks that text is split at both characters of "; ", and that pieces are added behind what the
 * vector already holds.
 */
#include "ktl/ktl_tokenizer.h"

#include <gmock/gmock.h>

namespace {

TEST(KTL_TOKENIZER, pieces_are_appended_without_empty_ones) {
    KTL_TOKENIZER tokenizer("; ", false, "", "", "", false);
    std::vector<std::string> pieces = {"old"};
    for (const char* text : {"", " ;; ", "; mdup  -mi;30 ", "x"}) tokenizer.tokenize(text, pieces);
    EXPECT_THAT(pieces, testing::ElementsAre("old", "mdup", "-mi", "30", "x"));
}

}  // namespace
