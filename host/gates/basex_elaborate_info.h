#pragma once

#include <string>
#include <vector>

// An option that the source text of the design gives to one of its names.
struct BASEX_EXPORT_ASSIGNMENT {
    int option;
    std::string target;
    std::string value;
};

class BASEX_ELAB_INFO_CORE {
public:
    // Null when there are none.
    const std::vector<BASEX_EXPORT_ASSIGNMENT>* export_assignment() const {
        return m_assignments.empty() ? nullptr : &m_assignments;
    }
    void add_export_assignment(int option, const std::string& target, const std::string& value) {
        m_assignments.push_back({option, target, value});
    }

private:
    std::vector<BASEX_EXPORT_ASSIGNMENT> m_assignments;
};

// What elaboration hands on to synthesis; owned by the synthesis run.
class BASEX_ELABORATE_INFO : public BASEX_ELAB_INFO_CORE {};
