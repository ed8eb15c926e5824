#pragma once

namespace KTL {

// Rectangle; all four sides belong to it.
template <typename NUMBER>
struct BBOX_2D {
    NUMBER x1, y1, x2, y2;
};

}  // namespace KTL
