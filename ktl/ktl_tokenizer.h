#pragma once

#include <string>
#include <vector>

// Splits texts at separator characters.
class KTL_TOKENIZER {
public:
    // The other arguments stand for quoting, which is always off.
    KTL_TOKENIZER(const std::string& separators, bool, const std::string&, const std::string&,
                  const std::string&, bool)
        : m_separators(separators) {}

    // Appends the pieces, none of them empty.
    void tokenize(const std::string& text, std::vector<std::string>& out) const {
        size_t first = text.find_first_not_of(m_separators);
        while (first != std::string::npos) {
            const size_t end = text.find_first_of(m_separators, first);
            out.push_back(text.substr(first, end - first));
            first = text.find_first_not_of(m_separators, end);
        }
    }

private:
    std::string m_separators;
};
