#include "synth/infer/choice/opt_ram_register_banks.h"

#include <unordered_map>

#include "synth/infer/infer_utility.h"

// Without the multiplexer that keeps the register's value while another word is written.
static int count_readers(const CDB_SGATE_NODE* reg) {
    int count = 0;
    for (unsigned i = 0; const CDB_SGATE_ITERM* load = reg->get_oterm(0)->get_fanout(i); ++i)
        count += infer_get_only_load(load->get_my_node()->get_oterm(0)) != reg;
    return count;
}

OPT_RAM_REGISTER_BANKS::OPT_RAM_REGISTER_BANKS(const OPT_CANDIDATES& cands) {
    std::unordered_map<CDB_SGATE_NODE*, int> n_leaving_readers;
    for (const OPT_RAM_BLOCK_CANDIDATE* cand : cands) {
        if (!cand->get_implement_in_block_ram()) continue;
        for (CDB_SGATE_NODE* word : cand->get_bank_registers()) {
            if (infer_is_a_dff(word)) ++n_leaving_readers[word];
        }
    }
    for (const auto& [reg, count] : n_leaving_readers) {
        if (count == count_readers(reg)) m_leaving.insert(reg);
    }
}

int OPT_RAM_REGISTER_BANKS::count_staying(const OPT_RAM_BLOCK_CANDIDATE* cand) const {
    return int(std::ranges::count_if(cand->get_bank_registers(), [this](const CDB_SGATE_NODE* word) {
        return !m_leaving.contains(word);
    }));
}

void OPT_RAM_REGISTER_BANKS::keep(const OPT_RAM_BLOCK_CANDIDATE* cand) {
    for (const CDB_SGATE_NODE* word : cand->get_bank_registers()) m_leaving.erase(word);
}
