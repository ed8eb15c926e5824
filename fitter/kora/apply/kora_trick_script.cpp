/*
 * Turns the text of a script into generator objects, in the order in which the script names them.
 * The parser takes off the quotes, cuts the text at the semicolons and gives each part to a PIECE,
 * which makes a generator from the first word and sets its fields from the switches. A PIECE does
 * not report a fault but keeps its text; the parser asks for it after build, warns, and gives up
 * the whole script. Ask is_blank before build, which reads the first word unchecked.
 */
#include "fitter/kora/apply/kora_trick_script.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "fitter/kora/h/kora_bdup.h"
#include "fitter/kora/h/kora_mdup.h"
#include "fitter/kora/h/kora_rdup.h"
#include "fitter/kora/h/kora_require.h"
#include "fitter/kora/h/kora_res.h"
#include "fitter/kora/h/kora_roller.h"
#include "fitter/kora/h/kora_words.h"

namespace {

// One trick of a script: its word, then its switches.
class PIECE {
public:
    explicit PIECE(const std::string& text) : m_tokens(kora_split(text, " ")) {}

    bool is_blank() const { return m_tokens.empty(); }
    const std::string& fault() const { return m_fault; }  // "" while there is none

    std::unique_ptr<KORA_SOLN_GENERATOR> build() {
        std::unique_ptr<KORA_SOLN_GENERATOR> trick = make_trick();
        if (!trick) {
            m_fault =
                "\"" + m_tokens[0] + "\" is no trick; expected rdup, roll, move, dup, mdup, bdup or resyn";
            return nullptr;
        }
        // For "mdup -mi 30" this gives a greedy trick with a least gain of 30 and a pass limit of
        // 0, which apply_crit_paths_inner takes as no limit.
        trick->m_greedy = !getSwitch("-bob");
        trick->m_min_gain = getIntSwitch("-mi", 0);
        trick->m_max_passes = getIntSwitch("-ma", 0);
        return trick;
    }

private:
    std::unique_ptr<KORA_SOLN_GENERATOR> make_trick() {
        // Only the start of the word is compared. None of the names begins with another, so the
        // order of the tests does not matter: "mdup" does not pass for "dup".
        const std::string& word = m_tokens[0];
        if (word.starts_with("rdup")) return std::make_unique<KORA_RDUP>(KORA_MOVE_OR_DUP);
        if (word.starts_with("roll")) return std::make_unique<KORA_ROLLER>();
        if (word.starts_with("move")) return make_mdup(KORA_MOVE_ONLY);
        if (word.starts_with("dup")) return make_mdup(KORA_DUP_ONLY);
        if (word.starts_with("mdup")) return make_mdup(KORA_MOVE_OR_DUP);
        if (word.starts_with("bdup")) return std::make_unique<KORA_BDUP>();
        if (word.starts_with("resyn"))
            return std::make_unique<KORA_RES>(getIntSwitch("-ml", -1), /*area=*/false);
        return nullptr;
    }

    static std::unique_ptr<KORA_SOLN_GENERATOR> make_mdup(KORA_DUP_MODE mode) {
        return std::make_unique<KORA_MDUP>(mode, /*verbose=*/false);
    }

    bool getSwitch(const char* name) const { return std::ranges::find(m_tokens, name) != m_tokens.end(); }

    int getIntSwitch(const char* name, int def) {
        auto token = std::ranges::find(m_tokens, name);
        // The second test also steps from the switch to its number, so it must come after the
        // first.
        if (token == m_tokens.end() || ++token == m_tokens.end()) return def;
        const long value = std::strtol(token->c_str(), nullptr, 10);  // 0 for a word
        // Where long has 64 bits, 3000000000 fails here instead of being cut to a wrong int.
        if (value >= INT_MIN && value <= INT_MAX) return int(value);
        // The default is returned so that build can finish; the stored fault is what stops the
        // script. A later fault in the same piece replaces this one.
        m_fault =
            std::string(name) + " is followed by \"" + *token + "\"; expected a whole number of 32 bits";
        return def;
    }

    std::vector<std::string> m_tokens;
    std::string m_fault;
};

std::string without_quotes(const std::string& script) {
    // A lone quote gives an empty text: the length wraps round to a huge number, and substr takes
    // what is left after the first character, which is nothing.
    return script.starts_with('"') ? script.substr(1, script.size() - 2) : script;
}

void warn(const std::string& script, const std::string& fault) {
    MSG_W message(nullptr);
    message.fill_args("The trick script \"%1!s!\" is not run: %2!s!/KORA_BAD_TRICK_SCRIPT", script.c_str(),
                      fault.c_str());
    message.post();
}

}  // namespace

std::vector<std::unique_ptr<KORA_SOLN_GENERATOR>> kora_parse_trick_script(const std::string& script) {
    const std::string text = without_quotes(script);
    std::vector<std::unique_ptr<KORA_SOLN_GENERATOR>> tricks;
    for (const std::string& piece_text : kora_split(text, ";")) {
        PIECE piece(piece_text);
        if (piece.is_blank()) continue;
        // A null pushed here does not reach the caller, since build sets a fault along with it and
        // the list is then dropped.
        tricks.push_back(piece.build());
        if (piece.fault().empty()) continue;
        warn(text, piece.fault());
        return {};
    }
    return tricks;
}
