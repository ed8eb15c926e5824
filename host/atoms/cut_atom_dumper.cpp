#include <memory>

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

constexpr std::size_t BUFFER_SIZE = 1 << 20;

// Writes atoms as text, without ids: these tell only in which order atoms were made.
class TEXT {
public:
    void add_atom(const CDB_ATOM_NODE* atom) {
        add(DBS_TRANSLATOR::get_debug_string_name(atom->get_basic_type()), " ", get_name(atom), "\n");
        add_data(atom);
        if (atom->get_parameters()) {
            for (const CDB_ATOM_PARAMETERS::ENTRY& entry : atom->get_parameters()->get_entries())
                add_entry(entry);
        }
        for (const CDB_ATOM_ITERM* iterm : atom->iterms()) add_input(iterm);
        for (const CDB_ATOM_OTERM* oterm : atom->oterms()) add("  output ", get_port_name(oterm), "\n");
    }

    const std::string& get() const { return m_text; }
    void clear() { m_text.clear(); }

private:
    template <class... PART>
    void add(const PART&... part) {
        (m_text.append(part), ...);
    }

    static std::string get_name(const CDB_ATOM_NODE* atom) {
        return atom->get_instance_name()->get_short_hpath(0);
    }
    // Equal designs give equal texts, wherever their project lies.
    static std::string without_project_dir(const std::string& text) {
        const std::string prefix = gen_get_project_dir_path() + "/";
        return text.starts_with(prefix) ? text.substr(prefix.size()) : text;
    }
    const std::string& get_port_name(const auto* term) {
        term->get_wysiwyg_port_name(m_port);
        return m_port;
    }

    void add_data(const CDB_ATOM_NODE* atom) {
        if (atom->is_lcell_comb()) {
            add("  mask ", CDB_LUTMASK::get_string_value(atom->get_lutmask(), CDB_LUTMASK::max_num_inputs),
                "\n");
        }
        for (int bit = 0; bit < 64; ++bit) {
            if (atom->test_bit(bit)) add("  bit ", std::to_string(bit), "\n");
        }
        if (atom->get_phys_impl()) add("  implementation ", std::to_string(atom->get_phys_impl()), "\n");
        if (atom->get_x() >= 0 && atom->get_y() >= 0) {
            add(stl_sprintf("  place %g %g\n", atom->get_x(), atom->get_y()));
        }
        if (atom->get_location_index() != 0xFFFFFFFF) {
            add(stl_sprintf("  location %d %u\n", atom->get_location_element(), atom->get_location_index()));
        }
    }

    void add_entry(const CDB_ATOM_PARAMETERS::ENTRY& entry) {
        static constexpr const char* TYPES[] = {"bool",         "enum",        "int",         "string",
                                                "name",         "contents",    "config",      "input clock",
                                                "output clock", "dsp setting", "memory slice"};
        add("  ", TYPES[entry.type], " ", std::to_string(entry.id), " = ");
        if (entry.type == CDB_ATOM_PARAMETERS::INAME) {
            const HDB_INSTANCE_NAME* name = HDB_NAME_MGR::find_iname(std::get<int>(entry.value));
            if (name) add(name->get_short_hpath(0));
        } else {
            std::visit([this](const auto& value) { add_value(value); }, entry.value);
        }
        add("\n");
    }
    void add_value(int value) { add(std::to_string(value)); }
    void add_value(const std::string& value) { add(without_project_dir(value)); }
    void add_value(const KTL_BOOL_VECTOR& value) {
        for (unsigned bit = 0; bit < value.size(); ++bit) add(value.get(bit) ? "1" : "0");
    }
    void add_value(const std::shared_ptr<const CDB_RAM_SLICE_INFO>& slice) {
        add(stl_sprintf("%s %dx%d words %d-%d bit %d %s", slice->name.c_str(), slice->depth, slice->width,
                        slice->first_word, slice->last_word, slice->first_bit,
                        without_project_dir(slice->mif).c_str()));
    }

    void add_input(const CDB_ATOM_ITERM* iterm) {
        add("  input ", get_port_name(iterm), " = ");
        if (const CDB_ATOM_OTERM* source = iterm->get_source(CDB_TRAVERSE::FLAT)) {
            add(iterm->is_inverted() ? "!" : "", get_name(source->get_my_node()), ".", get_port_name(source));
        } else {
            add(iterm->is_logical_vcc() ? "VCC" : iterm->is_logical_gnd() ? "GND" : "open");
        }
        if (iterm->get_global_type()) add(" global ", std::to_string(iterm->get_global_type()));
        if (iterm->get_boundary_port_id() != -1) {
            add(" boundary port ", std::to_string(iterm->get_boundary_port_id()));
        }
        add("\n");
    }

    std::string m_text;
    std::string m_port;
};

}  // namespace

bool CUT_ATOM_DUMPER::dump_atom_netlist(const FIO_PATH& path, CDB_ATOM_NETLIST* netlist, bool) {
    const std::string name = path.fullpath();
    std::FILE* file = FIO_FILE_SYSTEM::fopen(name, "w");
    bool is_written = file;
    TEXT text;
    const auto flush = [&] {
        if (std::fwrite(text.get().data(), 1, text.get().size(), file) != text.get().size())
            is_written = false;
        text.clear();
    };
    if (file) {
        for (const CDB_ATOM_NODE* atom : netlist->nodes(CDB_TRAVERSE::FLAT)) {
            text.add_atom(atom);
            if (text.get().size() > BUFFER_SIZE) flush();
        }
        flush();
        if (std::fclose(file) != 0) is_written = false;
    }
    if (is_written) return true;
    msg_post<MSG_E>(170197, "Can't write the netlist to %1!s!/CANT_WRITE_NETLIST", name.c_str());
    return false;
}
