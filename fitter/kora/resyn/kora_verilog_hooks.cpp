/*
 * Dumps Verilog for some seed atoms before and after a change to the netlist, when a setting asks
 * for it. Getting a writer already writes the "orig" dump, so that call comes before the change,
 * and kora_write_post_verilog writes the "kora" one after it. With the setting off the writer is
 * null, which the later calls accept.
 */
#include "fitter/kora/h/kora_verilog_hooks.h"

#include <algorithm>

#include "fitter/kora/h/kora_msg.h"
#include "fitter/kora/h/kora_verilog.h"
#include "host/common/cfg.h"

namespace {

const bool s_kora_verify_write_verilog = cfg_is_on("kora_verify_write_verilog", false);
const int s_kora_verify_levels = std::max(cfg_get_int_value("kora_verify_levels", 1), 0);
int s_kora_verify_loop_index = 0;  // keeps the names of all dumps of the process apart

constexpr const char* MODULE_NAME = "kora";

KORA_MSG* kora_verify_msg() {
    static KORA_MSG s_kora_verify_msg("Verify");
    return &s_kora_verify_msg;
}

}  // namespace

KORA_VERILOG* kora_get_verilog_writer(const std::vector<CDB_ATOM_NODE*>& seeds) {
    if (!s_kora_verify_write_verilog) return nullptr;
    auto* writer = new KORA_VERILOG(seeds, s_kora_verify_levels, ++s_kora_verify_loop_index);
    writer->write_verilog("orig", MODULE_NAME, kora_verify_msg());
    return writer;
}

KORA_VERILOG* kora_get_verilog_writer(CDB_ATOM_NODE* seed) {
    return kora_get_verilog_writer(std::vector{seed});
}

void kora_write_post_verilog(KORA_VERILOG* writer, bool delete_after) {
    if (!writer) return;
    writer->write_verilog("kora", MODULE_NAME, kora_verify_msg());
    if (delete_after) kora_delete_verilog_writer(writer, /*keep_files=*/true);
}

// The files go first, since it is the writer that deletes them.
void kora_delete_verilog_writer(KORA_VERILOG* writer, bool keep_files) {
    if (writer && !keep_files) writer->delete_files();
    delete writer;
}
