/*
 * Refuses the ROMs of a formal verification run unless they are in a black box, and reports a
 * refused one with its depth and width.
 */
#include "synth/infer/rom/opt_fv_stuff_for_rom_ra.h"

#include "synth/infer/infer_msgs.h"

void OPT_FV_STUFF_FOR_ROM_RA::initialize() {
    open_tables(RDB_SYNTH_FV_SUGGESTED_ROM_INST, {RDB_SYNTH_FV_ROM_DESIGN_LOGIC, RDB_SYNTH_FV_ROM_NUMWORDS_A,
                                                  RDB_SYNTH_FV_ROM_WIDTH_A, RDB_SYNTH_FV_RAM_TYPE});
}

bool OPT_FV_STUFF_FOR_ROM_RA::check_and_report_rom(const OPT_ROM_SLICES& rom) {
    static std::set<unsigned> s_reported;
    HDB_INSTANCE_NAME* instance = rom[0]->get_name_node()->get_instance_name();
    // Without an instance name the ROM is refused too, but nothing is reported.
    if (!instance) return false;
    if (check_black_box(instance, "ROM")) return true;
    const int depth = rom[0]->get_depth();
    const int width = rom.size();
    // The values follow the order of the last three columns that initialize opens.
    report_refusal(
        instance, s_reported,
        [&](const std::string& path) { return MSG_INFER::W::NO_ORVSYNCRAM_ROM_INFERRED(path, depth, width); },
        {std::to_string(depth), std::to_string(width), "orvsyncram"});
    return false;
}
