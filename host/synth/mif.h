#pragma once

#include <string>
#include <vector>

#include "ktl/ktl_bool_vector.h"

class CDB_SGATE_HIERARCHY;
class CDB_SGATE_NODE;
class CMP_FACADE;
class FIO_PATH;
class HDB_INSTANCE_NAME;
class HDB_NAMESPACE;
class MSG_LOCATION_SCHEMA;

// Memory-initialisation files. Relative names start at the project directory.

// Reads a file for a memory of `depth` words: bit b of word w goes to `bits` at b * depth + w.
// The file's word width must be `width`: callers that know two geometries of a memory learn from
// the answer for which one the file was written. Words that the file lacks are 0, words after
// `last` are left out. False, with `bits` unchanged, when the file can't be used; `reason`, if
// wanted, says why. Posts nothing.
bool cdb_set_ram_content(KTL_BOOL_VECTOR* bits, FIO_PATH*, const char* file, unsigned first, unsigned last,
                         unsigned, unsigned depth, unsigned width, HDB_INSTANCE_NAME*, MSG_LOCATION_SCHEMA*,
                         HDB_NAMESPACE*, unsigned, unsigned, unsigned, bool, bool trial, std::string* reason);

// Posts the error that the gate's file can't be read, or fits none of its geometries.
void opt_issue_missing_mif_error(CDB_SGATE_NODE*, const char* file, CMP_FACADE*, CDB_SGATE_HIERARCHY*);

// Folder for the files that inference writes. It exists after the call; otherwise an error was posted.
std::string sutil_get_mif_directory_path(CDB_SGATE_HIERARCHY*);
// A name that is legal on disk and different for every different triple.
std::string sutil_get_rtl_mif_file_name(const std::string& name, int counter, int netlist_number);

// Writes a file that `cdb_set_ram_content` reads back into the same bits. False when it can't be written.
bool sutil_write_mif(const std::string& path, unsigned width, unsigned depth, const KTL_BOOL_VECTOR& bits);

// A file as it stands: bit b of word w at w * width + b.
struct SUTIL_MIF {
    unsigned width = 0;
    unsigned depth = 0;
    std::vector<bool> bits;
    int width_line = 0;  // where the file gives the width, for complaints
};

// False when the file can't be used, with "file:line: reason" in `error`.
bool sutil_read_mif(const std::string& path, SUTIL_MIF* mif, std::string* error);
