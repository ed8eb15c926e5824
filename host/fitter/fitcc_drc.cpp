#include "host/fitter/fitcc_drc.h"

namespace {

constexpr int NOT_MODIFIABLE = 0;  // refusal reason

}  // namespace

bool FITCC_ATOM_MOD_DRC::atom_mod_allowed_for_operation(CDB_ATOM_OTERM* oterm, e_AMM_ATOM_MOD_OPS op,
                                                        std::string* text,
                                                        GEN_BITSET<unsigned long long>* reasons,
                                                        std::vector<std::string>* messages, bool) const {
    const CDB_ATOM_NODE* atom = oterm->get_my_node();
    const auto found = m_forbidden.find({atom->get_id(), op});
    unsigned long long refusal = found == m_forbidden.end() ? 0 : found->second;
    if (!atom->is_modifiable()) refusal |= 1ull << NOT_MODIFIABLE;
    if (refusal == 0) return true;

    if (reasons) reasons->bits() |= refusal;
    if (text || messages) {
        const std::string why =
            stl_sprintf("Operation %d may not touch \"%s\"", op, atom->get_string_hpath().c_str());
        if (text) *text = why;
        if (messages) messages->push_back(why);
    }
    return false;
}

void FITCC_ATOM_MOD_DRC::forbid(CDB_ATOM_NODE* atom, e_AMM_ATOM_MOD_OPS op, int reason) {
    m_forbidden[{atom->get_id(), op}] |= 1ull << reason;
}

bool FITCC_ATOM_DUP_UTIL::can_duplicate(CDB_ATOM_NODE* atom, DB_OUTPUT_PORT_TYPE port) {
    if (!atom->is_modifiable()) return false;
    return (atom->is_lcell_comb() && port == DB_COMB_OUT) || (atom->is_ff() && port == DB_REG_OUT);
}

FITCC_KHD_PR_UTILITY* FITCC_KHD_PR_UTILITY::get_existing_instance() {
    static FITCC_KHD_PR_UTILITY instance;
    return &instance;
}
