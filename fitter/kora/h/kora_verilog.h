#pragma once

#include <memory>
#include <string>
#include <vector>

class CDB_ATOM_NODE;
class KORA_MSG;
class KORA_VERILOG_NETS;

// Writes a small region of the netlist as a structural Verilog module of the device's cells. The region's
// boundary is fixed at construction, so that dumps from before and after an edit can be compared.
class KORA_VERILOG {
public:
    // The region: the seeds, of which there is at least one, and all within `levels` steps of them. Files
    // are named after `index` (-1: none) and the first seed.
    KORA_VERILOG(const std::vector<CDB_ATOM_NODE*>& seeds, unsigned levels, int index);
    KORA_VERILOG(CDB_ATOM_NODE* seed, unsigned levels, int index);
    ~KORA_VERILOG();  // the files stay

    // Writes the region as it is now to a new file in the folder "vdump". `msg` may be null.
    void write_verilog(const char* suffix, const char* module_name, KORA_MSG* msg);
    void delete_files();  // those that this writer wrote
    const std::vector<std::string>& files() const { return m_files; }

private:
    std::string m_name;
    std::unique_ptr<KORA_VERILOG_NETS> m_nets;
    std::vector<std::string> m_files;  // paths, in the order of writing
};
