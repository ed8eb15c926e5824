/*
 * Checks the LAB manager's bookkeeping: which atom sits in which slot or waits in which LAB, where
 * LABs are, and what is remembered per atom. The largest test applies the same random edits to the
 * manager and to a simple MODEL and compares the two at intervals. The others look at deletion,
 * locations, ALEs and rotation modes. A slot number stands for ALE and fragment as 6 * ale + frag,
 * and the database must be created before atoms are added.
 */
#include "host/fitter/fitter_labmgr.h"

#include <gtest/gtest.h>

#include <random>

#include "host/atoms/cdb_atom_netlist.h"
#include "host/samples/atom_design.h"

namespace {

// LABs in the plainest way: each atom's place, and each LAB's waiting members.
struct MODEL {
    struct PLACE {
        int lab = -1;
        int slot = -1;
    };

    // Also works for an atom without a LAB: its lab is -1, and the list under that key stays
    // empty.
    void leave(CDB_ATOM_NODE* atom) {
        std::erase(waiting[places[atom].lab], atom);
        places[atom] = {};
    }
    void add(CDB_ATOM_NODE* atom, int lab, int slot) {
        // Leaving first keeps the atom from displacing itself when it is put into its own slot
        // again, and moves it to the end of the list when it goes on waiting.
        leave(atom);
        for (auto& [other, place] : places) {
            if (slot == -1 || place.lab != lab || place.slot != slot) continue;
            // The previous holder of the slot isn't thrown out of the LAB; it goes to the end of
            // the waiting list there.
            place.slot = -1;
            waiting[lab].push_back(other);
        }
        places[atom] = {lab, slot};
        if (slot == -1) waiting[lab].push_back(atom);
    }

    std::map<CDB_ATOM_NODE*, PLACE> places;
    std::map<int, std::vector<CDB_ATOM_NODE*>> waiting;
};

void expect_equal(FITTER_LABMGR& labs, MODEL& model) {
    std::vector<std::vector<CDB_ATOM_NODE*>> slots(labs.num_labs(), std::vector<CDB_ATOM_NODE*>(60));
    for (const auto& [atom, place] : model.places) {
        int ale, frag;
        ASSERT_EQ(labs.get_atom_lab(atom, &ale, &frag), place.lab);
        ASSERT_EQ(ale, place.slot == -1 ? -1 : place.slot / 6);
        ASSERT_EQ(frag, place.slot == -1 ? -1 : place.slot % 6);
        if (place.slot != -1) slots[place.lab][place.slot] = atom;
    }
    for (int lab = 0; lab < labs.num_labs(); ++lab) {
        ASSERT_EQ(labs.get_lab_slots(lab), slots[lab]);
        std::vector<CDB_ATOM_NODE*> waiting;
        labs.get_lab_new_atoms(lab, waiting);
        // Compares the order as well, so the manager must queue waiting atoms just as the model
        // does.
        ASSERT_EQ(waiting, model.waiting[lab]);
    }
}

TEST(FitterLabmgr, FollowsRandomEdits) {
    ATOM_DESIGN design;
    FITTER_LABMGR labs(design.utility());
    labs.create_lab_database(3);
    // Callers may hold on to this list while atoms come and go, so its address must be the same
    // after all edits.
    const std::vector<CDB_ATOM_NODE*>* live_slots = &labs.get_lab_slots(1);
    MODEL model;
    std::mt19937 random(3);
    std::vector<CDB_ATOM_NODE*> atoms;
    for (int i = 0; i < 5000; ++i) {
        const int action = int(random() % 20);
        // Of 20 actions, 0 creates an atom and then adds one, 1 to 13 add, 14 to 16 remove, 17
        // deletes and the last two pass bad numbers. Below 20 atoms every step creates one first.
        if (atoms.size() < 20 || action == 0) {
            atoms.push_back(design.reg("r" + std::to_string(i), {}, {}));
            model.places[atoms.back()] = {};
        }
        // A reference, because a deletion overwrites this entry with the last atom before it
        // shortens the list.
        CDB_ATOM_NODE*& atom = atoms[random() % atoms.size()];
        const int lab = int(random() % 3);
        // Gives -1 to 59, so that one addition in 61 leaves the atom waiting.
        const int slot = int(random() % 61) - 1;
        if (action < 14) {
            labs.add_atom_to_slot(atom, lab, slot == -1 ? -1 : slot / 6, slot == -1 ? -1 : slot % 6);
            model.add(atom, lab, slot);
        } else if (action < 17) {
            labs.remove_atom_from_lab(atom);
            model.leave(atom);
        } else if (action == 17) {
            // The model forgets the atom first, so that no later comparison asks the manager about
            // a deleted pointer.
            model.leave(atom);
            model.places.erase(atom);
            design.utility()->delete_atom(atom, true);
            atom = atoms.back();
            atoms.pop_back();
        } else {
            // Numbers outside the model change nothing.
            labs.add_atom_to_slot(atom, 3, 0, 0);
            labs.add_atom_to_slot(atom, 0, 10, 0);
            labs.add_atom_to_slot(atom, 0, 0, -1);
        }
        if (i % 10 != 0) continue;
        ASSERT_NO_FATAL_FAILURE(expect_equal(labs, model));
    }
    EXPECT_EQ(live_slots, &labs.get_lab_slots(1));
}

// Forgotten with the atom, before the notice of its deletion returns.
TEST(FitterLabmgr, ForgetsDeletedAtoms) {
    struct OBSERVER : AMM_CALLBACK_INTERFACE {
        // Runs inside the deletion, while the atom can still be asked for its terminals, and
        // expects the manager to have dropped everything about it by then.
        void delete_atom_callback(CDB_ATOM_NODE* atom) override {
            EXPECT_EQ(labs->get_atom_lab(atom, nullptr, nullptr), -1);
            EXPECT_FALSE(labs->is_locked_atom(atom));
            EXPECT_FALSE(labs->lut_is_slm(atom));
            EXPECT_FALSE(labs->has_a2c_metadata(atom->get_input_term_by_type(DB_DATAB)));
            ++notices;
        }
        FITTER_LABMGR* labs = nullptr;
        int notices = 0;
    };
    ATOM_DESIGN design;
    FITTER_LABMGR labs(design.utility());
    OBSERVER after;
    after.labs = &labs;
    design.utility()->attach_or_detach(AMM_ATOM_MOD_UTILITY::ATOM_DELETED, &after, true);
    labs.create_lab_database(1);

    CDB_ATOM_NODE* lut = design.lut("lut", "A", {});
    CDB_ATOM_NODE* kept = design.lut("kept", "A", {});
    for (CDB_ATOM_NODE* atom : {lut, kept}) {
        // Fragment 0 of ALE 2 is slot 12, and that of ALE 3 is slot 18, the two slots checked
        // below.
        labs.add_atom_to_slot(atom, 0, atom == lut ? 2 : 3, 0);
        labs.set_locked_atom(atom, true);
        labs.set_a2c_metadata(atom->get_input_term_by_type(DB_DATAB));
        labs.restore_slm_data(atom, {KSYM::use("data", 4)});
    }
    design.utility()->delete_atom(lut, true);
    // The checks inside the callback prove something only if it ran, hence the counter.
    EXPECT_EQ(after.notices, 1);
    EXPECT_EQ(labs.get_lab_slots(0)[12], nullptr);

    EXPECT_EQ(labs.get_lab_slots(0)[18], kept);
    EXPECT_TRUE(labs.is_locked_atom(kept));
    EXPECT_TRUE(labs.has_a2c_metadata(kept->get_input_term_by_type(DB_DATAB)));
    std::vector<KSYM> data;
    // Taking the data hands it over and removes it, so afterwards the LUT no longer counts as an
    // SLM.
    labs.take_slm_data(kept, &data);
    EXPECT_EQ(data, std::vector{KSYM::use("data", 4)});
    EXPECT_FALSE(labs.lut_is_slm(kept));
}

TEST(FitterLabmgr, Locations) {
    ATOM_DESIGN design;
    FITTER_LABMGR labs(design.utility());
    EXPECT_FALSE(labs.is_loaded());
    labs.create_lab_database(2);
    EXPECT_TRUE(labs.is_loaded());
    float x = -7, y = -7;
    EXPECT_FALSE(labs.get_lab_location(0, &x, &y, nullptr));
    EXPECT_EQ(x, -7);
    labs.set_lab_location(0, 3, 4, 0);
    labs.set_lab_location(1, 5.4f, 6.5f, 0);
    // Lookups round to the nearest place: (2.6, 4.2) finds the LAB at (3, 4), and the one stored
    // at (5.4, 6.5) is found at (5, 7). Reading its location still gives the exact numbers.
    EXPECT_EQ(labs.fetch_lab_id_at_location(2.6f, 4.2f, 0), 0);
    EXPECT_EQ(labs.fetch_lab_id_at_location(5, 7, 0), 1);
    labs.set_lab_location(0, 8, 4, 0);
    // Moving the LAB must also clear its entry at the old place, or two places would lead to it.
    EXPECT_EQ(labs.fetch_lab_id_at_location(3, 4, 0), -1);
    EXPECT_EQ(labs.fetch_lab_id_at_location(8, 4, 0), 0);
    EXPECT_TRUE(labs.get_lab_location(1, &x, &y, nullptr));
    EXPECT_EQ(std::pair(x, y), std::pair(5.4f, 6.5f));
}

TEST(FitterLabmgr, AlesAreBuiltOnRequest) {
    ATOM_DESIGN design;
    FITTER_LABMGR labs(design.utility());
    labs.create_lab_database(1);
    EXPECT_EQ(labs.get_ale(0, 4), nullptr);
    CDB_ATOM_NODE* lut = design.lut("lut", "A", {design.input("a")});
    CDB_ATOM_NODE* ff = design.reg("ff", lut, {design.input("clk")});
    labs.add_atom_to_slot(lut, 0, 4, 0);
    // Slot edits don't build the ALE by themselves. update_ale makes it from what the slots hold
    // at that moment, so it is called again once the register has joined.
    labs.update_ale(0, 4);
    EXPECT_TRUE(labs.get_ale(0, 4)->get_dedicated_connections().empty());
    labs.add_atom_to_slot(ff, 0, 4, 2);
    labs.update_ale(0, 4);
    EXPECT_EQ(labs.get_ale(0, 4)->get_dedicated_connections().size(), 1u);
}

TEST(FitterLabmgr, RotationModes) {
    ATOM_DESIGN design;
    FITTER_LABMGR labs(design.utility());
    labs.create_lab_database(2);
    // What rules out rotation differs per LUT below: fixed sits in a LAB that may not be changed,
    // while extended and chain are refused for their kind.
    labs.set_lab_modifiable(1, false);
    CDB_ATOM_NODE* plain = design.lut("plain", "A", {design.input("a")});
    CDB_ATOM_NODE* fixed = design.lut("fixed", "A", {design.input("b")});
    CDB_ATOM_NODE* extended = design.extended_lut("extended", 1, {});
    CDB_ATOM_NODE* chain = design.arith("chain", 0, {}, ATOM_SIGNAL::gnd());
    labs.add_atom_to_slot(plain, 0, 0, 0);
    labs.add_atom_to_slot(fixed, 1, 0, 0);
    for (CDB_ATOM_NODE* lut : {fixed, extended, chain}) {
        bool count_sources = false;
        EXPECT_EQ(labs.get_rotation_mode(lut, count_sources), -1);
    }
    bool count_sources = false;
    EXPECT_EQ(labs.get_rotation_mode(plain, count_sources), 0);
    EXPECT_TRUE(count_sources);
}

}  // namespace
