/*
 * Checks writing and reading of memory files, the complaints about faulty ones, and the names and
 * folder chosen for them. The fixture makes a scratch folder the project directory, so that the
 * plain name "a.mif" is found there. Its write() puts a text into that file, and read() returns
 * either the words as numbers or the reason for the refusal, so a test can compare both in the
 * same way.
 */
#include "host/synth/mif.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "host/common/fio.h"
#include "host/samples/gate_design.h"
#include "tests/posted_messages.h"
#include "tests/scratch_folder.h"

namespace {

// Each test works in a project directory of its own.
class mif : public testing::Test {
protected:
    mif() { gen_set_project_dir_path(m_folder.path()); }

    // The stream is a temporary and closes at the end of the statement, so a read() that follows
    // finds the whole text. Earlier contents are replaced.
    void write(const std::string& text) { std::ofstream(m_folder / "a.mif") << text; }

    // The words as numbers, or the complaint.
    std::string read(unsigned width, unsigned depth) {
        // The odd starting size shows whether the vector was touched: a refused file must leave it
        // at 3 bits, a good one must resize it to width * depth.
        KTL_BOOL_VECTOR bits(3);
        std::string reason;
        const bool is_good =
            cdb_set_ram_content(&bits, nullptr, "a.mif", 0, depth - 1, 0, depth, width, nullptr, nullptr,
                                nullptr, width, 1, 1, false, true, &reason);
        EXPECT_EQ(bits.size(), is_good ? width * depth : 3);
        if (!is_good) return reason;
        std::string words;
        for (unsigned w = 0; w < depth; ++w) {
            unsigned word = 0;
            // Bits are stored by bit position first, then by word. With a depth of 3, bit 1 of
            // word 0 is at 1 * 3 + 0 = 3.
            for (unsigned b = 0; b < width; ++b) word |= bits.get(b * depth + w) << b;
            words += std::to_string(word) + " ";
        }
        return words;
    }

    SCRATCH_FOLDER m_folder;
};

TEST_F(mif, is_written_word_by_word_with_the_highest_bit_first) {
    KTL_BOOL_VECTOR bits(2 * 3);  // 2, 3 and 0
    // Index 1 is bit 0 of word 1, 3 is bit 1 of word 0 and 4 is bit 1 of word 1, which gives 2, 3
    // and 0.
    for (unsigned one : {1u, 3u, 4u}) bits.assign(one, one, true);
    ASSERT_TRUE(sutil_write_mif("a.mif", 2, 3, bits));
    EXPECT_EQ(m_folder.read("a.mif"),
              "WIDTH=2;\nDEPTH=3;\n\nADDRESS_RADIX=UNS;\nDATA_RADIX=BIN;\n\n"
              "CONTENT BEGIN\n\t0 : 10;\n\t1 : 11;\n\t2 : 00;\nEND;\n");
    EXPECT_EQ(read(2, 3), "2 3 0 ");
    // A missing folder is not created; the write just fails.
    EXPECT_FALSE(sutil_write_mif("no_such_folder/a.mif", 2, 3, bits));
}

TEST_F(mif, may_have_blanks_any_order_and_another_depth) {
    write(
        "WIDTH = 3 ;DEPTH=4;ADDRESS_RADIX=UNS;\r\n DATA_RADIX=BIN; CONTENT\nBEGIN 3 :\t111;\n\t0:001;END "
        ";\n\n");
    EXPECT_EQ(read(3, 4), "1 0 0 7 ");
    EXPECT_EQ(read(3, 6), "1 0 0 7 0 0 ") << "missing words are 0";
    // Address 3 is beyond the 2 words asked for, yet legal, since addresses are checked against
    // the DEPTH of the file. The width has no such freedom and must match.
    EXPECT_EQ(read(3, 2), "1 0 ") << "further words are left out";
    EXPECT_EQ(read(4, 4), "a.mif:1: WIDTH is 3, not 4");
}

TEST_F(mif, is_refused_with_the_line_of_the_fault) {
    const std::string head = "WIDTH=2;\nDEPTH=4;\nADDRESS_RADIX=UNS;\nDATA_RADIX=BIN;\nCONTENT BEGIN\n";
    const struct {
        std::string text;
        const char* complaint;
    } CASES[] = {
        {"WIDTH=two;\n", "a.mif:1: expected a number from 1 as WIDTH, not \"two\""},
        {"WIDTH=2;\nDEPTH=0;\n", "a.mif:2: expected a number from 1 as DEPTH, not \"0\""},
        {"WIDTH=2;\nWIDTH=3;\n", "a.mif:2: WIDTH stands here a second time"},
        {"WIDTH=2;\nDEPTH=99999999999;\n", "a.mif:2: expected a number from 1 as DEPTH"},
        {"WIDTH=99999;\nDEPTH=99999;\nADDRESS_RADIX=UNS;\nDATA_RADIX=BIN;\nCONTENT",
         "a.mif:5: WIDTH times DEPTH"},
        {"WIDTH=2;\nDEPTH=4;\nADDRESS_RADIX=HEX;\n", "a.mif:3: expected \"UNS\", not \"HEX\""},
        {"WIDTH=2;\nDEPTH=4;\nADDRESS_RADIX=UNS;\nDATA_RADIX=HEX;\n",
         "a.mif:4: expected \"BIN\", not \"HEX\""},
        {"WIDTH=2;\nDEPTH=4;\nCONTENT BEGIN\nEND;\n",
         "a.mif:3: WIDTH, DEPTH, ADDRESS_RADIX and DATA_RADIX must"},
        {head + "0 : 10;\n4 : 10;\nEND;\n", "a.mif:7: address 4 is not below DEPTH, 4"},
        {head + "0 : 10;\n-1 : 10;\nEND;\n", "a.mif:7: expected an address or \"END\", not \"-\""},
        {head + "0 : 10;\n\n0 : 10;\nEND;\n", "a.mif:8: address 0 stands here a second time"},
        {head + "0 : 101;\nEND;\n", "a.mif:6: expected a word of 2 binary digits, not \"101\""},
        {head + "0 : 12;\nEND;\n", "a.mif:6: expected a word of 2 binary digits, not \"12\""},
        {head + "0 : 10\nEND;\n", "a.mif:7: expected \";\", not \"END\""},
        {head + "0 : 10;\n", "a.mif:7: expected an address or \"END\", but the file ends"},
        {head + "END", "a.mif:6: expected \";\", but the file ends"},
        {head + "END;\nmore", "a.mif:7: text after \"END;\""},
        {"", "a.mif:1: expected a setting or \"CONTENT\", but the file ends"},
    };
    for (const auto& c : CASES) {
        write(c.text);
        EXPECT_THAT(read(2, 4), testing::StartsWith(c.complaint));
    }
    std::filesystem::remove(m_folder / "a.mif");
    EXPECT_EQ(read(2, 4), "a.mif: can't be read");
    // On Linux a directory can be opened like a file and fails only when it is read, so this takes
    // another path than the missing file.
    std::filesystem::create_directory(m_folder / "a.mif");
    EXPECT_EQ(read(2, 4), "a.mif: can't be read");
}

TEST_F(mif, a_gate_without_contents_is_reported) {
    POSTED_MESSAGES messages;
    GATE_DESIGN d;
    gen_set_project_dir_path(m_folder.path());  // not that of the design
    // Two address bits make 4 words, of 3 bits each. The file written below has the right depth
    // but words of 2 bits.
    CDB_SGATE_NODE* ram = d.ram("ram", {.read_address = d.inputs("a", 2), .read_width = 3});
    // No file exists yet, so the first message is about reading and the second about the width.
    opt_issue_missing_mif_error(ram, "a.mif", d.facade(), d.hierarchy());
    write("WIDTH=2;DEPTH=4;ADDRESS_RADIX=UNS;DATA_RADIX=BIN;CONTENT BEGIN END;");
    opt_issue_missing_mif_error(ram, "a.mif", d.facade(), d.hierarchy());
    const std::string name = "Can't initialize memory \"" + ram->get_string_hpath() + "\": ";
    EXPECT_THAT(messages.take_texts(), testing::ElementsAre(name + "a.mif: can't be read",
                                                            name + "a.mif:1: words of 2 bits don't fit it"));
}

TEST_F(mif, an_unusable_folder_is_reported) {
    POSTED_MESSAGES messages;
    const std::string folder = sutil_get_mif_directory_path(nullptr);
    EXPECT_TRUE(std::filesystem::is_directory(folder));
    EXPECT_THAT(messages.take_texts(), testing::IsEmpty());
    // This removal works only on an empty folder. The plain file that then takes its name keeps
    // the folder from being made again.
    std::filesystem::remove(folder);
    std::ofstream(folder) << "a file stands in the way";
    // The path comes back even on failure; the message is the only sign of it.
    EXPECT_EQ(sutil_get_mif_directory_path(nullptr), folder);
    EXPECT_THAT(messages.take_texts(), testing::ElementsAre(testing::HasSubstr(folder)));
}

TEST_F(mif, file_names_differ_and_are_legal) {
    // 300 characters are more than common file systems allow in a name, so it has to be shortened
    // without losing the difference in the last character.
    const std::string length(300, 'x');
    std::set<std::string> names;
    unsigned count = 0;
    for (const std::string& name : {std::string("a"), std::string("a_1"), std::string("a/b"),
                                    std::string("a b"), std::string("a%2fb"), length + "1", length + "2"}) {
        // The values 1 and 11 would collide if the numbers were simply joined: 1 and 11 give the
        // same digits as 11 and 1. Likewise "a_1" could be mistaken for "a" with a counter.
        for (int counter : {0, 1, 11}) {
            for (int netlist : {0, 1, 11}) {
                const std::string file = sutil_get_rtl_mif_file_name(name, counter, netlist);
                names.insert(file);
                ++count;
                // Writing the file lets the file system judge whether the name is legal.
                EXPECT_TRUE(sutil_write_mif(file, 1, 1, KTL_BOOL_VECTOR(1))) << file;
            }
        }
    }
    EXPECT_EQ(names.size(), count);
}

}  // namespace
