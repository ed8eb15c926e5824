#include <memory>
#include <utility>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/atoms/cdb_atom_parameters.h"
#include "host/atoms/cdb_lutmask.h"
#include "host/atoms/cut.h"
#include "host/atoms/wys.h"
#include "host/common/fio.h"
#include "host/common/gen.h"
#include "host/common/hdb.h"
#include "host/common/msg.h"

namespace {

// Writes atoms as text, without ids: these tell only in which order atoms were made.
class TEXT {
public:
    void add_atom(const CDB_ATOM_NODE* atom) {
        m_text += DBS_TRANSLATOR::get_debug_string_name(atom->get_basic_type());
        m_text += " " + atom->get_instance_name()->get_short_hpath(0) + "\n";
        add_data(atom);
        if (atom->get_parameters()) {
            for (const CDB_ATOM_PARAMETERS::ENTRY& entry : atom->get_parameters()->get_entries())
                add_entry(entry);
        }
        for (const CDB_ATOM_ITERM* iterm : atom->iterms()) add_input(iterm);
        for (const CDB_ATOM_OTERM* oterm : atom->oterms()) {
            oterm->get_wysiwyg_port_name(m_port);
            m_text += "  output " + m_port + "\n";
        }
    }

    std::string take() { return std::exchange(m_text, {}); }
    std::size_t size() const { return m_text.size(); }

private:
    void add_data(const CDB_ATOM_NODE* atom) {
        if (atom->is_lcell_comb()) {
            m_text +=
                "  mask " + CDB_LUTMASK::get_string_value(atom->get_lutmask(), CDB_LUTMASK::max_num_inputs);
            m_text += "\n";
        }
        for (int bit = 0; bit < 64; ++bit) {
            if (atom->test_bit(bit)) m_text += "  bit " + std::to_string(bit) + "\n";
        }
        if (atom->get_phys_impl())
            m_text += "  implementation " + std::to_string(atom->get_phys_impl()) + "\n";
        if (atom->get_x() >= 0 && atom->get_y() >= 0) {
            m_text += stl_sprintf("  place %g %g\n", atom->get_x(), atom->get_y());
        }
        if (atom->get_location_index() != 0xFFFFFFFF) {
            m_text +=
                stl_sprintf("  location %d %u\n", atom->get_location_element(), atom->get_location_index());
        }
    }

    void add_entry(const CDB_ATOM_PARAMETERS::ENTRY& entry) {
        static constexpr const char* TYPES[] = {"bool",         "enum",        "int",         "string",
                                                "name",         "contents",    "config",      "input clock",
                                                "output clock", "dsp setting", "memory slice"};
        m_text += "  ";
        m_text += TYPES[entry.type];
        m_text += " " + std::to_string(entry.id) + " = ";
        if (entry.type == CDB_ATOM_PARAMETERS::INAME) {
            const HDB_INSTANCE_NAME* name = HDB_NAME_MGR::find_iname(std::get<int>(entry.value));
            m_text += name ? name->get_short_hpath(0) : "";
        } else {
            std::visit([this](const auto& value) { add_value(value); }, entry.value);
        }
        m_text += "\n";
    }
    void add_value(int value) { m_text += std::to_string(value); }
    void add_value(const std::string& value) { m_text += value; }
    void add_value(const KTL_BOOL_VECTOR& value) {
        for (unsigned bit = 0; bit < value.size(); ++bit) m_text += value.get(bit) ? '1' : '0';
    }
    void add_value(const std::shared_ptr<const CDB_RAM_SLICE_INFO>& slice) {
        m_text +=
            stl_sprintf("%s %dx%d words %d-%d bit %d %s", slice->name.c_str(), slice->depth, slice->width,
                        slice->first_word, slice->last_word, slice->first_bit, slice->mif.c_str());
    }

    void add_input(const CDB_ATOM_ITERM* iterm) {
        iterm->get_wysiwyg_port_name(m_port);
        m_text += "  input " + m_port + " = ";
        if (const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT)) {
            source->get_wysiwyg_port_name(m_port);
            if (iterm->is_inverted()) m_text += "!";
            m_text += source->get_instance_name()->get_short_hpath(0) + "." + m_port;
        } else {
            m_text += iterm->is_logical_vcc() ? "VCC" : iterm->is_logical_gnd() ? "GND" : "open";
        }
        if (iterm->get_global_type()) m_text += " global " + std::to_string(iterm->get_global_type());
        if (iterm->get_boundary_port_id() != -1) {
            m_text += " boundary port " + std::to_string(iterm->get_boundary_port_id());
        }
        m_text += "\n";
    }

    std::string m_text;
    std::string m_port;
};

}  // namespace

void CUT_ATOM_DUMPER::dump_atom_netlist(const FIO_PATH& path, CDB_ATOM_NETLIST* netlist, bool) {
    const std::string name = path.fullpath();
    std::FILE* file = FIO_FILE_SYSTEM::fopen(name, "w");
    bool is_written = file;
    TEXT text;
    const auto flush = [&] {
        const std::string part = text.take();
        if (file && std::fwrite(part.data(), 1, part.size(), file) != part.size()) is_written = false;
    };
    if (file) {
        for (const CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
            text.add_atom(atom);
            if (text.size() > 1 << 20) flush();
        }
        flush();
        if (std::fclose(file) != 0) is_written = false;
    }
    if (is_written) return;
    MSG_E message(nullptr);
    message.fill_args("Can't write the netlist to file %1!s!/CANT_WRITE_NETLIST", name.c_str());
    message.post();
}
