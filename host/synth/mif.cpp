/*
 * Reads and writes the text files that hold the initial contents of a memory, and converts them to
 * the bit layout that the gates use. Reading goes from sutil_read_mif through read_text to
 * MIF_PARSER, which checks the header before it allocates the words. cdb_set_ram_content then
 * compares the result with the wanted geometry and transposes it, from word after word to bit
 * position after bit position. sutil_write_mif starts from the transposed layout and writes the
 * same syntax. opt_issue_missing_mif_error reads a file once more to tell the user why it was
 * refused.
 */
#include "host/synth/mif.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <memory>
#include <string_view>

#include "host/common/fio.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"
#include "host/common/msg.h"
#include "host/gates/cdb_sgate.h"

namespace {

constexpr uint64_t MAX_BITS = uint64_t{1} << 30;  // more than any device has; protects from typing errors

using FILE_PTR = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

std::string get_full_path(const std::string& path) {
    return path.starts_with('/') ? path : gen_get_project_dir_path() + "/" + path;
}

bool read_text(const std::string& path, std::string* text) {
    FILE_PTR file(FIO_FILE_SYSTEM::fopen(path, "rb"), std::fclose);
    if (!file) return false;
    char buffer[65536];
    while (const size_t size = std::fread(buffer, 1, sizeof buffer, file.get())) text->append(buffer, size);
    // fread returns 0 both at the end and on an error, so ferror has to tell a whole text from a
    // torn one.
    return !std::ferror(file.get());
}

std::string quote(std::string_view text) {
    std::string quoted(1, '"');
    return quoted.append(text).append(1, '"');
}

// Reads the text of a memory-initialisation file token by token: words and punctuation marks.
class MIF_PARSER {
public:
    // The first token is loaded here, so a parse method finds the token that it has to judge in
    // m_token.
    MIF_PARSER(std::string_view text, SUTIL_MIF* mif) : m_text(text), m_mif(mif) { advance(); }

    bool parse() { return parse_header() && parse_contents(); }
    int get_line() const { return m_line; }
    const std::string& get_complaint() const { return m_complaint; }

private:
    void advance();
    bool take(std::string_view token);
    bool complain(const std::string& text);
    bool complain_instead_of(const std::string& expected);
    bool parse_header();
    bool parse_setting(std::string_view name);
    bool parse_size(const std::string& name, unsigned* size);
    bool is_number(unsigned* number) const;  // the token
    bool parse_contents();
    bool parse_word();

    // A view of the caller's string, which must outlive the parser.
    std::string_view m_text;   // what follows the token
    std::string_view m_token;  // empty at the end of the file
    int m_line = 1;            // of the token
    SUTIL_MIF* m_mif;
    bool m_has_address_radix = false;
    bool m_has_data_radix = false;
    std::vector<bool> m_is_given;  // for each word
    std::string m_complaint;
};

// Skips white space, then takes a run of word characters or, failing that, one single character:
// "3:01;" gives "3", ":", "01" and ";". Newlines are counted while skipping, so m_line is the line
// where the token stands.
void MIF_PARSER::advance() {
    const auto is_word = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; };
    size_t start = 0;
    for (; start < m_text.size() && std::isspace(static_cast<unsigned char>(m_text[start])); ++start) {
        if (m_text[start] == '\n') ++m_line;
    }
    size_t end = start;
    while (end < m_text.size() && is_word(m_text[end])) ++end;
    if (end == start && end < m_text.size()) ++end;
    m_token = m_text.substr(start, end - start);
    m_text.remove_prefix(end);
}

// Answers false so that a method can record the reason and fail in one return statement.
bool MIF_PARSER::complain(const std::string& text) {
    m_complaint = text;
    return false;
}

bool MIF_PARSER::complain_instead_of(const std::string& expected) {
    return complain("expected " + expected +
                    (m_token.empty() ? ", but the file ends" : ", not " + quote(m_token)));
}

bool MIF_PARSER::take(std::string_view token) {
    // On a mismatch the token stays, which keeps get_line at the place of the complaint.
    if (m_token != token) return complain_instead_of(quote(token));
    advance();
    return true;
}

bool MIF_PARSER::parse_header() {
    while (m_token != "CONTENT") {
        // The view points into the text, so it stays valid when advance replaces m_token.
        const std::string_view name = m_token;
        if (name != "WIDTH" && name != "DEPTH" && name != "ADDRESS_RADIX" && name != "DATA_RADIX") {
            return complain_instead_of("a setting or \"CONTENT\"");
        }
        advance();
        if (!take("=") || !parse_setting(name) || !take(";")) return false;
    }
    // A size of 0 means that none was given, since parse_size refuses a written 0.
    if (!m_mif->width || !m_mif->depth || !m_has_address_radix || !m_has_data_radix) {
        return complain("WIDTH, DEPTH, ADDRESS_RADIX and DATA_RADIX must stand before \"CONTENT\"");
    }
    // Widened before multiplying because a 32-bit product could wrap. The test must come before
    // parse_contents, which allocates this many bits.
    if (uint64_t{m_mif->width} * m_mif->depth > MAX_BITS) return complain("WIDTH times DEPTH is too large");
    return true;
}

bool MIF_PARSER::parse_setting(std::string_view name) {
    if (name == "WIDTH") {
        // The "=" is already taken, so this is the line of the number itself.
        m_mif->width_line = m_line;
        return parse_size("WIDTH", &m_mif->width);
    }
    if (name == "DEPTH") return parse_size("DEPTH", &m_mif->depth);
    const bool is_address = name == "ADDRESS_RADIX";
    (is_address ? m_has_address_radix : m_has_data_radix) = true;
    return take(is_address ? "UNS" : "BIN");
}

bool MIF_PARSER::parse_size(const std::string& name, unsigned* size) {
    if (*size != 0) return complain(name + " stands here a second time");
    if (!is_number(size) || *size == 0) return complain_instead_of("a number from 1 as " + name);
    advance();
    return true;
}

// The whole token must be a number that fits: "12a" fails because the conversion stops before the
// end, an empty token or an overflow because of the error code. For "12a" the 12 is stored all the
// same, so callers must test the answer first.
bool MIF_PARSER::is_number(unsigned* number) const {
    const char* end = m_token.data() + m_token.size();
    const auto result = std::from_chars(m_token.data(), end, *number);
    return result.ec == std::errc() && result.ptr == end;
}

bool MIF_PARSER::parse_contents() {
    // Words without an entry keep this 0.
    m_mif->bits.assign(size_t{m_mif->width} * m_mif->depth, false);
    m_is_given.assign(m_mif->depth, false);
    if (!take("CONTENT") || !take("BEGIN")) return false;
    while (m_token != "END") {
        if (!parse_word()) return false;
    }
    advance();
    if (!take(";")) return false;
    return m_token.empty() || complain("text after \"END;\"");
}

bool MIF_PARSER::parse_word() {
    unsigned address = 0;
    if (!is_number(&address)) return complain_instead_of("an address or \"END\"");
    if (address >= m_mif->depth) {
        return complain("address " + std::string(m_token) + " is not below DEPTH, " +
                        std::to_string(m_mif->depth));
    }
    if (m_is_given[address])
        return complain("address " + std::string(m_token) + " stands here a second time");
    m_is_given[address] = true;
    advance();
    if (!take(":")) return false;
    // Leading zeros can't be left out: at width 4 the value 3 must be written 0011.
    if (m_token.size() != m_mif->width || m_token.find_first_not_of("01") != std::string_view::npos) {
        return complain_instead_of("a word of " + std::to_string(m_mif->width) + " binary digits");
    }
    const size_t first = size_t{address} * m_mif->width;
    // The highest bit is written first, so b counts from the right end of the token. At width 4,
    // "0011" for address 2 sets bits 8 and 9.
    for (unsigned b = 0; b < m_mif->width; ++b) m_mif->bits[first + b] = m_token[m_mif->width - 1 - b] == '1';
    advance();
    return take(";");
}

// Letters, digits and "_" stand for themselves, other characters for their code.
std::string escape(const std::string& name) {
    std::string escaped;
    // "%" is escaped as well, so that different names stay different: "a|b" becomes "a%7cb", while
    // a literal "a%7cb" becomes "a%257cb".
    for (const unsigned char c : name) {
        if (std::isalnum(c) || c == '_') {
            escaped += c;
        } else {
            escaped += stl_sprintf("%%%02x", c);
        }
    }
    return escaped;
}

}  // namespace

bool sutil_read_mif(const std::string& path, SUTIL_MIF* mif, std::string* error) {
    std::string text;
    if (!read_text(get_full_path(path), &text)) {
        *error = path + ": can't be read";
        return false;
    }
    // Parsing fills a local value, so the caller's mif is unchanged when the file fails.
    SUTIL_MIF result;
    MIF_PARSER parser(text, &result);
    if (!parser.parse()) {
        *error = path + ":" + std::to_string(parser.get_line()) + ": " + parser.get_complaint();
        return false;
    }
    *mif = std::move(result);
    return true;
}

bool cdb_set_ram_content(KTL_BOOL_VECTOR* bits, FIO_PATH*, const char* file, unsigned first, unsigned last,
                         unsigned, unsigned depth, unsigned width, HDB_INSTANCE_NAME*, MSG_LOCATION_SCHEMA*,
                         HDB_NAMESPACE*, unsigned, unsigned, unsigned, bool, bool, std::string* reason) {
    const auto refuse = [reason](const std::string& why) {
        if (reason) *reason = why;
        return false;
    };
    SUTIL_MIF mif;
    std::string error;
    if (!sutil_read_mif(file, &mif, &error)) return refuse(error);
    if (mif.width != width)
        return refuse(stl_sprintf("%s:%d: WIDTH is %u, not %u", file, mif.width_line, mif.width, width));
    // The limit also keeps the 32-bit products below from wrapping.
    if (uint64_t{width} * depth > MAX_BITS)
        return refuse(stl_sprintf("%s: no memory has %u words of this width", file, depth));
    *bits = KTL_BOOL_VECTOR(width * depth);
    // The first word that is not copied. A file of 16 words for a memory of 8 with last = 5 gives
    // 6; words outside the range stay 0.
    const unsigned end = std::min({mif.depth, depth, last + 1});
    for (unsigned w = first; w < end; ++w) {
        for (unsigned b = 0; b < width; ++b) {
            // With width 4 and depth 8, bit 1 of word 2 moves from 2 * 4 + 1 = 9 to 1 * 8 + 2 =
            // 10.
            if (mif.bits[size_t{w} * width + b]) bits->assign(b * depth + w, b * depth + w, true);
        }
    }
    return true;
}

void opt_issue_missing_mif_error(CDB_SGATE_NODE* node, const char* file, CMP_FACADE*, CDB_SGATE_HIERARCHY*) {
    SUTIL_MIF mif;
    std::string reason;
    // Reading again recovers the reason for a bad file. When it succeeds, the message names the
    // width instead.
    if (sutil_read_mif(file, &mif, &reason)) {
        reason = stl_sprintf("%s:%d: words of %u bits don't fit it", file, mif.width_line, mif.width);
    }
    MSG_E message(nullptr);
    message.set_id(277002);
    message.fill_args("Can't initialize memory \"%1!s!\": %2!s!/ESYNTH_BAD_MIF",
                      node->get_string_hpath().c_str(), reason.c_str());
    const HDB_INSTANCE_NAME* name = node->get_instance_name();
    // Without a name or a location the error is still posted, just without a place in the source.
    if (const MSG_LOCATION_SCHEMA* location = name ? name->get_location() : nullptr) {
        message.set_location(location->get_unmodified_source()->get_string(), location, "",
                             name->get_unit_name());
    }
    message.post();
}

std::string sutil_get_mif_directory_path(CDB_SGATE_HIERARCHY*) {
    const std::string path = gen_get_project_dir_path() + "/synth_mif";
    // The result of mkdir is not looked at, because the access test below also fails when the
    // folder could not be made.
    if (!FIO_FILE_SYSTEM::exists(path)) FIO_FILE_SYSTEM::mkdir(path);
    if (::access((path + "/.").c_str(), W_OK) != 0) {  // "/." is there in a folder only
        msg_post<MSG_E>(277003, "Can't write memory-initialization files to \"%1!s!\"/ESYNTH_BAD_MIF_FOLDER",
                        path.c_str());
    }
    return path;
}

std::string sutil_get_rtl_mif_file_name(const std::string& name, int counter, int netlist_number) {
    constexpr size_t MAX_LENGTH = 200;  // file systems take 255 with the rest
    std::string escaped = escape(name);
    // The hash is taken from the full name, so long names with the same first 200 characters can
    // still differ. escape never yields "~", so a shortened name can't equal an unshortened one.
    if (escaped.size() > MAX_LENGTH) {
        escaped = escaped.substr(0, MAX_LENGTH) + stl_sprintf("~%zx", std::hash<std::string>()(name));
    }
    return stl_sprintf("%s_%d_%d.mif", escaped.c_str(), counter, netlist_number);
}

bool sutil_write_mif(const std::string& path, unsigned width, unsigned depth, const KTL_BOOL_VECTOR& bits) {
    std::ofstream file(get_full_path(path), std::ios::trunc);
    file << "WIDTH=" << width << ";\nDEPTH=" << depth << ";\n\nADDRESS_RADIX=UNS;\nDATA_RADIX=BIN;\n\n";
    file << "CONTENT BEGIN\n";
    for (unsigned w = 0; w < depth; ++w) {
        file << '\t' << w << " : ";
        // Counts from width - 1 down to 0, the order in which parse_word expects the digits; the
        // test before the decrement keeps the unsigned counter from running below 0 inside the
        // loop.
        for (unsigned b = width; b-- > 0;) file << (bits.get(b * depth + w) ? '1' : '0');
        file << ";\n";
    }
    file << "END;\n";
    // Closing flushes what is still buffered, so a full disk may show only here; the state must be
    // asked afterwards.
    file.close();
    return file.good();
}
