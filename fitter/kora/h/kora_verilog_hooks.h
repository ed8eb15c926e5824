#pragma once

#include <vector>

class CDB_ATOM_NODE;
class KORA_VERILOG;

// Verilog dumps from before and after a tried change, for a proof outside the engine. They are written only
// with "kora_verify_write_verilog" on; otherwise the writer is null, which every hook accepts.

// Before the first edit: writes the "orig" dump of the region around the seeds. The caller hands the writer
// to kora_delete_verilog_writer in the end.
KORA_VERILOG* kora_get_verilog_writer(const std::vector<CDB_ATOM_NODE*>& seeds);
KORA_VERILOG* kora_get_verilog_writer(CDB_ATOM_NODE* seed);

// After the last edit: writes the "kora" dump. With `delete_after` the writer is gone and its files stay.
void kora_write_post_verilog(KORA_VERILOG* writer, bool delete_after);

void kora_delete_verilog_writer(KORA_VERILOG* writer, bool keep_files);
