/*
 * Fills an empty design with pseudo-random logic of a requested size, the same for the same seed.
 * The atoms are divided among square tiles, made one after the other. Each tile starts with
 * signals from the tile before or from pins, then units of logic draw inputs from a pool and give
 * their registers back to it. What stays unused is folded into one output, behind a register chain
 * that fills the tile up to its size. All choices come from one generator, so an added, dropped or
 * reordered draw changes everything made after it.
 */
#include "host/samples/atom_sample.h"

#include <algorithm>
#include <cmath>
#include <random>

#include "host/atoms/cut.h"
#include "host/samples/atom_design.h"

namespace {

constexpr int TILE_SIDE = 8;        // grid points
constexpr int MAX_REGION_SIDE = 3;  // tiles
constexpr int MIN_TILE_ATOMS = 300;
constexpr int MAX_TILE_ATOMS = 1500;
constexpr int MIN_GRID = 20;
constexpr int WATCHED = 4;  // one signal of so many is seen outside soon

// The registered stages of DSP blocks, in turn: bit 0 for the inputs, then two inner ones, then the output.
constexpr int DSP_OUTPUT_STAGE = 3;
// Selects bits 1 and 2: 0b0101 has an inner stage, 0b1000 has none.
constexpr unsigned INNER_DSP_STAGES = 0b0110;
constexpr unsigned DSP_STAGES[] = {0b0110, 0b1000, 0b1111, 0b0000, 0b1010, 0b0101};

// In a large design, one register has loads in all tiles of its clock in one corner.
constexpr int BROADCAST_MIN_ATOMS = 50000;
constexpr int BROADCAST_SIDE = 9;  // tiles

// Functions of their inputs in order, as a synthesis leaves them. Most are 1 as often as 0, or after a few
// levels nothing would move any more.
const std::vector<std::vector<const char*>> EQUATIONS = {
    {},
    {"!A"},
    {"A & B", "A | !B", "(A & !B) | (!A & B)", "(A & B) | (!A & !B)"},
    {"(A & B) | (!A & C)", "(A & B) | (A & C) | (B & C)", "A | (B & !C)", "(A & !(B & C)) | (!A & B & C)"},
    {"(A & B) | (C & D)", "(A | B) & (C | !D)", "(A & (B | C)) | (!A & !D)", "A & (B | C | D)",
     "(A & !(B & (C | D))) | (!A & B & (C | D))"},
    {"(A & B & C) | (!A & (D | E))", "(A & ((B & C) | (!B & D))) | (!A & E)", "(A | (B & C)) & (D | !E)",
     "A | (B & C & D & E)"},
};

// 1 when an odd number of the first inputs is 1.
unsigned long long make_parity_mask(int inputs) {
    unsigned long long mask = 0;
    for (int i = 0; i < 64; ++i) {
        int ones = 0;
        // Bit i of a mask belongs to the inputs that are 0, hence the ~i. For two inputs, i = 1
        // means A is 0 and B is 1, which is odd, and i = 0 means both are 1, which is even; the
        // mask is 0x6666666666666666.
        for (int k = 0; k < inputs; ++k) ones += ~i >> k & 1;
        mask |= (unsigned long long)(ones & 1) << i;
    }
    return mask;
}

class SAMPLE_MAKER {
public:
    SAMPLE_MAKER(ATOM_DESIGN& design, int atoms, unsigned seed)
        : m_design(design), m_atoms(atoms), m_random(seed) {}

    void make() {
        std::vector<int> sizes;  // of tiles
        // At least MIN_TILE_ATOMS + 1, so that pick below never gets 0. For 2000 atoms it is 500,
        // and sizes are drawn from 300 to 499.
        const int most = std::clamp(m_atoms / 4, MIN_TILE_ATOMS + 1, MAX_TILE_ATOMS);
        for (int left = m_atoms; left > 0; left -= sizes.back()) {
            const int size = MIN_TILE_ATOMS + pick(most - MIN_TILE_ATOMS);
            // A rest too small for a tile joins the last one: with 700 left and a size of 450, 250
            // would remain, so this tile takes all 700.
            sizes.push_back(left - size < MIN_TILE_ATOMS ? left : size);
        }
        m_side = int(std::ceil(std::sqrt(sizes.size())));
        m_region_side = std::clamp(m_side / 2, 1, MAX_REGION_SIDE);
        // Tiles start at 1, and the 2 keeps a free line on both sides: 5 tiles make a side of 3,
        // so tiles cover 1 to 24 on a grid of 26.
        const int grid = std::max(MIN_GRID, m_side * TILE_SIDE + 2);
        m_design.set_grid(grid, grid);

        m_clocks = {m_design.clock("clk_fast", 2500), m_design.clock("clk", 2700),
                    m_design.clock("clk_slow", 3000)};
        m_reset = m_design.input("reset");
        // More entries than there are regions, so any region size fits. It must not grow later, as
        // m_region points into it.
        m_regions.resize(size_t(m_side) * m_side);
        m_exports.resize(sizes.size());
        int target = 0;
        // Targets are running totals of the design, with the clock and reset pins counted in the
        // first. A tile that runs over leaves less for the next.
        for (size_t i = 0; i < sizes.size(); ++i) make_tile(int(i), target += sizes[i]);
    }

private:
    // Tiles with one clock, and the registers that control them.
    struct REGION {
        ATOM_SIGNAL clock;
        ATOM_SIGNAL enable;  // drives clock enables
        ATOM_SIGNAL mode;    // drives logic
    };

    // From 0 to count - 1; count must be above 0. A plain remainder gives the same numbers with
    // every standard library, which a standard distribution wouldn't.
    int pick(int count) { return int(m_random() % unsigned(count)); }
    bool chance(int percent) { return pick(100) < percent; }
    int get_left() const { return m_target - m_design.atom_count(); }
    // The number runs on through all tiles: "l" in tile 2 may become "t2_l57".
    std::string name(const char* what) { return m_prefix + what + std::to_string(m_count++); }

    // Needs the enable of the region, so it can be used only once make_tile has set that.
    ATOM_CONTROLS controls() {
        ATOM_CONTROLS controls = {m_region->clock};
        if (chance(30)) controls.enable = m_region->enable;
        if (chance(20)) controls.clear = m_reset;
        return controls;
    }

    // Signals. What a unit of logic makes is used at least once.

    void give(ATOM_SIGNAL signal) {
        m_unused.push_back(signal);
        m_signals.push_back(signal);
    }

    void give(const ATOM_BUS& bus) {
        for (const ATOM_SIGNAL& signal : bus) give(signal);
    }

    ATOM_SIGNAL take() {
        // Some draws go to any signal of the tile, which gives signals more than one load.
        // m_signals must not be empty; bring_signals sees to that before the first draw.
        if (m_unused.empty() || chance(30)) return m_signals[pick(int(m_signals.size()))];
        // Swapping with the last one makes removal cheap; order in m_unused doesn't matter.
        std::swap(m_unused[pick(int(m_unused.size()))], m_unused.back());
        const ATOM_SIGNAL signal = m_unused.back();
        m_unused.pop_back();
        return signal;
    }

    ATOM_BUS take(int width) {
        ATOM_BUS bus;
        for (int i = 0; i < width; ++i) bus.push_back(take());
        return bus;
    }

    // Places. A unit sits around one point of its tile; a few cells were left further away.

    void move_to_new_point() {
        m_x = m_tile_x + pick(TILE_SIDE);
        m_y = m_tile_y + pick(TILE_SIDE);
    }

    void place(CDB_ATOM_NODE* atom) {
        // One atom in twenty strays up to 4 points from the unit, the others at most 1; the clamp
        // keeps both inside the tile.
        const int spread = chance(5) ? TILE_SIDE / 2 : 1;
        const auto near = [this, spread](int at, int first) {
            return std::clamp(at + pick(2 * spread + 1) - spread, first, first + TILE_SIDE - 1);
        };
        const int x = near(m_x, m_tile_x), y = near(m_y, m_tile_y);
        m_design.place(atom, float(x), float(y));
    }

    ATOM_SIGNAL put(CDB_ATOM_NODE* atom) {
        place(atom);
        return atom;
    }

    ATOM_SIGNAL put_with(CDB_ATOM_NODE* atom, ATOM_SIGNAL partner) {
        // The partner must be driven by an atom that already has its place. A register thus shares
        // the point of the LUT in front of it.
        m_design.place(atom, partner.atom()->get_x(), partner.atom()->get_y());
        return atom;
    }

    const ATOM_BUS& put(const ATOM_BUS& bus) {
        // The bus that comes back is the argument itself, so callers copy it, or an element of it,
        // before a temporary ends.
        for (const ATOM_SIGNAL& signal : bus) place(signal.atom());
        return bus;
    }

    // A carry chain stands in a row.
    const ATOM_BUS& put_in_column(const ATOM_BUS& bus) {
        // All cells get the same point, without the scatter of place.
        for (const ATOM_SIGNAL& signal : bus) m_design.place(signal.atom(), float(m_x), float(m_y));
        return bus;
    }

    // Units of logic

    // Levels of logic between registers. The first signal passes through all of them.
    void make_cone() {
        // Some cones start at the mode register, which therefore gets loads in all tiles of its
        // region.
        const bool is_controlled = chance(15);
        ATOM_SIGNAL late = is_controlled ? m_region->mode : take();
        if (m_hears_broadcast && chance(50)) make_gate_for_broadcast();
        const ATOM_SIGNAL first = make_lut(late);
        late = first;
        // Up to 3 more levels, so 1 to 4 LUTs lie before the register.
        for (int level = pick(4); level > 0; --level) late = make_lut(late);
        give(put_with(m_design.reg(name("r"), late, controls()), late));
        if (!chance(25)) return;
        // A second, shorter path leaves the first LUT, which then drives two branches.
        late = make_lut(first);
        give(put_with(m_design.reg(name("r"), late, controls()), late));
    }

    void make_gate_for_broadcast() {
        // This equation is an exclusive or: any change of the broadcast gets through, whatever the
        // other input is.
        const ATOM_SIGNAL gate = put(m_design.lut(name("l"), EQUATIONS[2][2], {m_broadcast, take()}));
        give(put_with(m_design.reg(name("r"), gate, {m_region->clock}), gate));
    }

    ATOM_SIGNAL make_lut(ATOM_SIGNAL late) {
        const int inputs = 2 + pick(4);
        ATOM_BUS bus = take(inputs - 1);
        // The late signal lands on any of the inputs, from A to the last one.
        bus.insert(bus.begin() + pick(inputs), late);
        const auto& equations = EQUATIONS[inputs];
        return put(m_design.lut(name("l"), equations[pick(int(equations.size()))], bus));
    }

    void make_accumulator(int width) {
        // The registers start with open data, because the adder needs their outputs first; the
        // loop is closed below.
        const ATOM_BUS total = put(m_design.regs(name("acc"), ATOM_BUS(width), controls()));
        const ATOM_BUS sum = put_in_column(m_design.adder(name("sum"), total, take(width)));
        for (int i = 0; i < width; ++i) m_design.connect(total[i].atom(), DB_DATAIN, sum[i]);
        // Only the registers are given. Everything in the pool is a register output, so paths
        // between units start at a register.
        give(total);
    }

    void make_multiplier(int width) {
        const ATOM_CONTROLS clock = {m_region->clock};
        const unsigned stages = DSP_STAGES[m_dsp_count++ % std::size(DSP_STAGES)];
        // Logic stands only beside blocks that break the path themselves.
        const auto pass_logic = [&](ATOM_BUS bus) {
            if (stages & INNER_DSP_STAGES)
                for (ATOM_SIGNAL& bit : bus)
                    bit = put(m_design.lut(name("l"), EQUATIONS[2][2], {bit, take()}));
            return bus;
        };
        // Only x gets logic in front of the block; y goes straight from its registers.
        const ATOM_BUS x = pass_logic(put(m_design.regs(name("x"), take(width), clock)));
        const ATOM_BUS y = put(m_design.regs(name("y"), take(width), clock));
        CDB_ATOM_NODE* dsp = m_design.dsp(name("dsp"), x, y);
        place(dsp);
        register_stages(dsp, stages);
        const ATOM_BUS product = pass_logic(m_design.outputs_of(dsp, DB_RESULTA, 2 * width));
        give(put(m_design.regs(name("product"), product, clock)));
    }

    void register_stages(CDB_ATOM_NODE* dsp, unsigned stages) {
        CUT_MAC_UNIFIED_UTIL util;
        // A block without registered stages, 0b0000, gets no clock at all.
        if (stages) m_design.connect(dsp, DB_CLOCK, m_region->clock);
        for (int stage = 0; stage < DSP_OUTPUT_STAGE; ++stage)
            for (const DB_INPUT_PORT_TYPE port : {DB_AX, DB_AY})
                if (stages >> stage & 1) util.set_input_port_clock(dsp, port, CDB_MAC_CLK_0, stage);
        if (stages >> DSP_OUTPUT_STAGE & 1) util.set_output_port_clock(dsp, DB_RESULTA, CDB_MAC_CLK_0);
    }

    void make_ram(int address_width, int width) {
        const ATOM_CONTROLS clock = {m_region->clock};
        const ATOM_BUS address = put(m_design.regs(name("address"), take(address_width), clock));
        const ATOM_BUS data = put(m_design.regs(name("data"), take(width), clock));
        CDB_ATOM_NODE* ram = m_design.ram(name("ram"), m_region->clock, m_region->enable, address, data);
        place(ram);
        const ATOM_BUS word = m_design.outputs_of(ram, DB_PORT_B_DATA_OUT, width);
        give(put(m_design.regs(name("word"), word, clock)));
    }

    void make_lutram(int address_width, int width) {
        const ATOM_CONTROLS clock = {m_region->clock};
        const ATOM_BUS write = put(m_design.regs(name("write"), take(address_width), clock));
        const ATOM_BUS read = put(m_design.regs(name("read"), take(address_width), clock));
        // Drawn once, so that the bits share a name and differ in their index only.
        const std::string column = name("lutram");
        for (int i = 0; i < width; ++i) {
            const ATOM_SIGNAL data = put(m_design.reg(name("data"), take(), clock));
            const std::string bit = column + "[" + std::to_string(i) + "]";
            const ATOM_SIGNAL word = m_design.lutram(bit, m_region->clock, data, write, read);
            // All bits ask for the same point; they have the clock and both addresses in common.
            m_design.place(word.atom(), float(m_x), float(m_y));
            give(put(m_design.reg(name("word"), word, clock)));
        }
    }

    void make_shift_register(int width, int length) {
        for (int i = 0; i < width; ++i) {
            const ATOM_BUS chain = m_design.reg_chain(name("delay"), take(), length, {m_region->clock});
            // Only the end is given, so the registers before it have no load but the next one.
            give(put(chain).back());
        }
    }

    // Tiles

    void make_tile(int index, int target) {
        m_target = target;
        const int row = index / m_side;
        // Odd rows run backwards: with a side of 3, tile 2 is in column 2 of row 0 and tile 3 in
        // column 2 of row 1, right next to it.
        const int column =
            row % 2 ? m_side - 1 - index % m_side : index % m_side;  // neighbours follow each other
        m_tile_x = 1 + column * TILE_SIDE;
        m_tile_y = 1 + row * TILE_SIDE;
        const bool is_box = index % 4 == 3;
        m_prefix = "t" + std::to_string(index) + (is_box ? "" : "_");
        if (is_box) m_design.enter(m_prefix);
        // Inside a box the names need no prefix, since the box already carries it.
        if (is_box) m_prefix.clear();
        m_signals.clear();
        m_unused.clear();
        move_to_new_point();
        m_region = &m_regions[size_t(row / m_region_side) * m_side + column / m_region_side];
        // An open clock marks a region that no tile has entered yet. This has to be read before
        // the clock is set.
        const bool is_new_region = m_region->clock.is_open();
        if (is_new_region) m_region->clock = m_clocks[m_region_count++ % m_clocks.size()];

        // The region's registers below already draw from the pool, so the signals must come first.
        bring_signals(index);
        if (is_new_region) {
            m_region->mode = put(m_design.reg(name("mode"), take(), {m_region->clock}));
            // 1 for 7 of the 8 input values, so the registers behind the enable keep moving.
            const ATOM_SIGNAL often = put(m_design.lut(name("often"), "A | B | C", take(3)));
            m_region->enable = put_with(m_design.reg(name("enable"), often, {m_region->clock}), often);
            give({m_region->mode, m_region->enable});
        }
        const bool has_broadcast = m_atoms >= BROADCAST_MIN_ATOMS;
        if (has_broadcast && index == 0)
            m_broadcast = put(m_design.reg(name("broadcast"), take(), {m_clocks[0]}));
        m_hears_broadcast = has_broadcast && row < BROADCAST_SIDE && column < BROADCAST_SIDE &&
                            m_region->clock.driver() == m_clocks[0].driver();
        fill_tile(index);
        finish_tile(index);
        if (index == 0) add_restrictions();
        if (is_box) m_design.leave();
    }

    // From the tile before, through two registers where the clock is another; and from pins.
    void bring_signals(int index) {
        if (index > 0)
            for (const ATOM_SIGNAL& signal : m_exports[index - 1].signals) {
                // Drivers are compared because a signal has no comparison of its own.
                const bool is_same_clock = m_exports[index - 1].clock == m_region->clock.driver();
                give(is_same_clock
                         ? signal
                         : put(m_design.reg_chain(name("sync"), signal, 2, {m_region->clock})).back());
            }
        // A multiple of 8 is never a box tile, so these pins are made at the top level.
        if (index % 8 == 0)
            for (int i = 0; i < 8; ++i) {
                const ATOM_SIGNAL pin = put(m_design.input(name("in")));
                give(put(m_design.reg(name("in_reg"), pin, {m_region->clock})));
            }
    }

    void fill_tile(int index) {
        const auto has_room_for = [this](int atoms) {
            // Keeps back what finish_tile will need. A fold replaces 6 signals by 1 at the cost of
            // a LUT and a register, so 2 atoms per 5 signals. With 60 unused and 40 in the pool
            // that is (60 + 10) * 2 / 5 = 28, and 8 to spare.
            return get_left() > atoms + int(m_unused.size() + m_signals.size() / WATCHED) * 2 / 5 + 8;
        };
        const auto add = [&](bool is_wanted, int atoms, auto make) {
            // Asks for twice the size, so that a large unit leaves room for cones.
            if (!is_wanted || !has_room_for(2 * atoms)) return;
            move_to_new_point();
            make();
        };
        // The sizes are upper bounds: with logic on x and product, this takes 16 + 1 + 16
        // registers and block, plus 24 LUTs, 57 in all. A unit that grows needs a larger number
        // here.
        add(index % 2 == 0, 65, [this] { make_multiplier(8); });
        add(index % 3 == 0, 30, [this] { make_ram(5, 8); });
        add(index % 10 == 0, 40, [this] { make_lutram(5, 8); });
        add(index % 5 == 0, 130, [this] { make_shift_register(4, 30); });
        for (int i = 0; i < 3; ++i) add(true, 40, [this] { make_accumulator(4 + pick(13)); });
        // A cone takes at most 9 atoms: 2 for the broadcast, 5 for the long path and 2 for the
        // branch.
        while (has_room_for(10)) {
            move_to_new_point();
            make_cone();
        }
    }

    // Folds what nobody uses, and some of the rest, into one signal, which leaves the chip as late as the
    // tile still lacks atoms.
    void finish_tile(int index) {
        // Drawn before the folding, which would otherwise not change the pool but does change the
        // sequence of draws.
        for (int i = 0; i < 6; ++i)
            m_exports[index].signals.push_back(m_signals[pick(int(m_signals.size()))]);
        m_exports[index].clock = m_region->clock.driver();
        for (size_t i = pick(WATCHED); i < m_signals.size(); i += WATCHED) m_unused.push_back(m_signals[i]);
        size_t next = 0;
        // m_unused serves as a queue with its head at next. 10 signals take two folds: 6 become 1,
        // then the 5 that are left become 1.
        while (m_unused.size() - next > 1) {
            const size_t count = std::min<size_t>(6, m_unused.size() - next);
            // Copied, since the push_back below may move the storage.
            const ATOM_BUS inputs(m_unused.begin() + next, m_unused.begin() + next + count);
            next += count;
            move_to_new_point();
            // Parity lets every input through: if one changes alone, the output changes.
            const ATOM_SIGNAL parity = put(m_design.lut(name("fold"), make_parity_mask(int(count)), inputs));
            m_unused.push_back(put_with(m_design.reg(name("fold"), parity, {m_region->clock}), parity));
        }
        ATOM_SIGNAL last = next < m_unused.size() ? m_unused[next] : m_signals.back();
        // With 20 atoms left, 19 registers and the output pin bring the design exactly to its
        // target.
        if (get_left() > 1)
            last = put(m_design.reg_chain(name("end"), last, get_left() - 1, {m_region->clock})).back();
        place(m_design.output(name("out"), last));
    }

    // The first tile's last registers.
    void add_restrictions() {
        std::vector<CDB_ATOM_NODE*> registers;
        for (const ATOM_SIGNAL& signal : m_signals)
            if (signal.atom()->is_ff()) registers.push_back(signal.atom());
        // Each register is removed once it is used, so none gets two restrictions. Of 10, the
        // tenth has its LAB frozen, the ninth is locked, and the fourth to eighth are confined to
        // the tile. At least two must exist; the first tile has its 8 input registers.
        m_design.freeze_lab_of(registers.back());
        registers.pop_back();
        m_design.lock(registers.back());
        registers.pop_back();
        registers.erase(registers.begin(), registers.end() - std::min<size_t>(5, registers.size()));
        m_design.confine(registers, m_tile_x, m_tile_y, m_tile_x + TILE_SIDE - 1, m_tile_y + TILE_SIDE - 1);
    }

    struct EXPORT {
        CDB_ATOM_OTERM* clock = nullptr;
        ATOM_BUS signals;
    };

    ATOM_DESIGN& m_design;
    const int m_atoms;
    std::mt19937 m_random;
    std::vector<ATOM_SIGNAL> m_clocks;
    ATOM_SIGNAL m_reset;
    ATOM_SIGNAL m_broadcast;
    int m_dsp_count = 0;
    int m_side = 0;         // tiles in a row of the chip
    int m_region_side = 0;  // and of a region
    int m_region_count = 0;
    std::vector<REGION> m_regions;
    std::vector<EXPORT> m_exports;  // by tile

    // The tile being made
    REGION* m_region = nullptr;
    int m_target = 0;  // atoms of the design when it is finished
    bool m_hears_broadcast = false;
    std::string m_prefix;
    int m_count = 0;  // makes names unique
    int m_tile_x = 0, m_tile_y = 0;
    int m_x = 0, m_y = 0;
    // All that units of this tile may read; it only grows until the next tile clears it.
    ATOM_BUS m_signals;
    // Those not yet drawn from here; finish_tile folds the rest.
    ATOM_BUS m_unused;
};

}  // namespace

// Expects a design without atoms that has begun no stage: targets are compared with its atom
// count, and the grid is set here.
void make_atom_sample(ATOM_DESIGN& design, int atoms, unsigned seed) {
    SAMPLE_MAKER(design, atoms, seed).make();
}
