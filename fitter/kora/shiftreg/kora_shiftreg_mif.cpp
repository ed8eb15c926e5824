/*
 * Fills the bit columns with which a LUTRAM shift register starts, writes them out as a MIF text
 * file, and finds or creates the partition's folder for such files.
 */
#include "fitter/kora/shiftreg/kora_shiftreg_mif.h"

#include <fstream>

// The width must be at least 2 * a, as the counter columns are set without a check.
void create_content(int width, int depth, int a, std::vector<KTL_BOOL_VECTOR>& columns) {
    const unsigned words = 1u << a;
    columns.assign(width, KTL_BOOL_VECTOR(words));
    for (unsigned address = 0; address < words; ++address) {
        for (int bit = 0; bit < a; ++bit) {
            // Shifting by less than a drops the carry, so both counters wrap: with a = 3 and depth
            // = 5, address 6 holds 3 to write and 7 to read next.
            columns[bit].assign(address, address, (address + depth) >> bit & 1);
            columns[a + bit].assign(address, address, (address + 1) >> bit & 1);
        }
    }
}

bool create_mif_file(const FIO_PATH& path, int a, const std::vector<KTL_BOOL_VECTOR>& columns) {
    const unsigned words = 1u << a;
    std::ofstream file(path.fullpath(), std::ios::trunc);
    file << "WIDTH=" << columns.size() << ";\n"
         << "DEPTH=" << words << ";\n\n"
         << "ADDRESS_RADIX=UNS;\n"
         << "DATA_RADIX=BIN;\n\n"
         << "CONTENT BEGIN\n";
    for (unsigned address = words; address-- > 0;) {
        file << '\t' << address << " :\t";
        // Last column first, so that column 0 is the rightmost, lowest bit of the word.
        for (auto column = columns.rbegin(); column != columns.rend(); ++column) file << column->get(address);
        file << ";\n";
    }
    file << "END;\n";
    // Closing flushes the buffer, so that good() also sees a failure of the last write.
    file.close();
    return file.good();
}

std::string sutil_get_mif_directory_path(const KHD_PARTITION& partition) {
    return get_mif_directory_for_state(partition.get_state("domains"), KDB_TRAIT_DEFAULT);
}

std::string get_mif_directory_for_state(KDB_STATE& state, KDB_MODEL_TRAIT trait) {
    KDB_PATH path(state.get_components(trait));
    path.set(KDB_MODEL_NAME, "mifs");
    KDB_DATABASE* database = KHD_ROOT::get()->get_database();
    const KDB_MODEL* model = database->find_model(path);
    if (!model) model = database->create_model(path, KDB_DIRECTORY_MODEL::MODEL_TYPE);
    if (!model || model->get_type() != KDB_DIRECTORY_MODEL::MODEL_TYPE) return "";
    return static_cast<const KDB_DIRECTORY_MODEL*>(model)->get_fio_path().fullpath();
}
