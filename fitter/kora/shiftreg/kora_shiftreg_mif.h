#pragma once

#include <string>
#include <vector>

#include "host/common/khd.h"
#include "ktl/ktl_bool_vector.h"

// The contents with which a shift register in LUTRAM starts, and the file that holds them.

// Columns of 2^a bits. At address A the first a hold A + depth, the next write address, and the next a hold
// A + 1, the next read address; the rest hold the data, all 0.
void create_content(int width, int depth, int a, std::vector<KTL_BOOL_VECTOR>& columns);

// False when the file could not be written whole.
bool create_mif_file(const FIO_PATH& path, int a, const std::vector<KTL_BOOL_VECTOR>& columns);

// The partition's folder for such files, made when it is missing; "" when it can't be.
std::string sutil_get_mif_directory_path(const KHD_PARTITION& partition);
std::string get_mif_directory_for_state(KDB_STATE& state, KDB_MODEL_TRAIT trait);
