#include "fitter/kora/h/kora_debug.h"

#include "fitter/kora/h/kora_design.h"
#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_require.h"
#include "host/atoms/wys.h"

void kora_show_lab_slots(const std::vector<CDB_ATOM_NODE*>& slots) {
    for (size_t slot = 0; slot < slots.size(); ++slot) {
        const CDB_ATOM_NODE* atom = slots[slot];
        if (!atom) {
            kora_msg_debug("SLOT %-2d : EMPTY", int(slot));
            continue;
        }
        kora_msg_debug("SLOT %-2d : Atom %d %s", int(slot), atom->get_id(),
                       atom->is_lcell_comb() ? "(LUT)"
                       : atom->is_ff()       ? "(FF) "
                                             : DBS_TRANSLATOR::get_debug_string_name(atom->get_basic_type()));
        kora_msg_debug("  Atom %s", KORA_DESIGN::get_name(atom).c_str());
        for (const CDB_ATOM_ITERM* iterm : atom->iterms()) {
            std::string port;
            iterm->get_wysiwyg_port_name(port);
            const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT);
            kora_msg_debug("    %s  src: %d", port.c_str(),
                           source ? int(source->get_my_node()->get_id()) : -1);
        }
    }
}
