/*
 * Checks the objects around the current compilation. A CMP_FACADE is the current one from its
 * construction to its destruction, and its namespace supplies the names by which partitions are
 * added and found. The partition model and the database are reached through KHD_ROOT, which the
 * tests ask only after making a facade. Each partition's state then leads to a directory of its
 * own in the project.
 */
#include "host/common/cmp.h"

#include <gtest/gtest.h>

#include "host/common/hdb.h"
#include "host/common/khd.h"
#include "tests/scratch_folder.h"

namespace {

TEST(CMP, current_compilation) {
    EXPECT_EQ(KCU_FRAMEWORK::get_kcu_instance()->get_facade(), nullptr);
    // Declared outside the block so that it outlives the facade, whose entry refers to this very
    // object.
    CDB_CHIP_DB_ENTRY chip(nullptr);
    {
        CMP_FACADE facade(DEV_FAMILY_TESKA, "AUTO");
        HDB_NAMESPACE* names = facade.get_namespace();
        EXPECT_EQ(KCU_FRAMEWORK::get_kcu_instance()->get_facade(), &facade);
        EXPECT_EQ(CDB_CMP_ENTRY::get_db_entries(names)->get_chip_db_entry(), nullptr);
        CDB_CMP_ENTRY::set_chip_db_entry(names, &chip);
        EXPECT_EQ(CDB_CMP_ENTRY::get_db_entries(names)->get_chip_db_entry(), &chip);
        EXPECT_EQ(CDB_CMP_ENTRY::get_db_entries(nullptr), nullptr);
        // A second facade while the first one lives ends the process.
        EXPECT_DEATH(CMP_FACADE(DEV_FAMILY_TESKA, "AUTO"), "one compilation");
    }
    EXPECT_EQ(KCU_FRAMEWORK::get_kcu_instance()->get_facade(), nullptr);
}

TEST(CMP, partitions) {
    CMP_FACADE facade(DEV_FAMILY_TESKA, "AUTO");
    HDB_NAMESPACE* names = facade.get_namespace();
    const HDB_INSTANCE_NAME* inside = names->get_name("a|b|c|r");
    KHD_PARTITION_MODEL* model = KHD_ROOT::get()->get_partition_model("");
    // The model starts with one partition, the top one, and it is the answer for any name that no
    // other partition covers.
    KHD_PARTITION* top = model->get_partitions().front();
    EXPECT_EQ(model->find_partition(*inside), top);

    // The inner one first: what lies around it is found all the same.
    KHD_PARTITION* inner = model->add_partition(names->get_name("a|b|c"), true);
    KHD_PARTITION* outer = model->add_partition(names->get_name("a"), false);
    EXPECT_EQ(model->find_partition(*inside), inner);
    EXPECT_EQ(model->find_partition(*names->get_name("a|b")), outer);
    EXPECT_EQ(model->find_partition(*names->get_name("z")), top);
    // The parent is the nearest partition around, not the next level of the name: a|b is no
    // partition, so a|b|c belongs to a.
    EXPECT_EQ(inner->get_parent(), outer);
    EXPECT_EQ(outer->get_parent(), top);
    EXPECT_EQ(top->get_parent(), nullptr);
    EXPECT_EQ(top->get_short_hpath(), "");
    EXPECT_EQ(inner->get_short_hpath(), "a|b|c");

    const IDU_PARTITION_MANAGER* manager = IDU_PARTITION_MANAGER::get_instance(1, false, false);
    // Lookup by text finds the enclosing partition as well, not only an exact match, and the empty
    // path means the top.
    EXPECT_EQ(manager->get_partition_by_short_hpath("a|b|c|r"), inner);
    EXPECT_EQ(manager->get_partition_by_short_hpath(""), top);
}

TEST(CMP, a_directory_for_each_partition) {
    const SCRATCH_FOLDER project;
    gen_set_project_dir_path(project.path());
    CMP_FACADE facade(DEV_FAMILY_TESKA, "AUTO");
    KHD_PARTITION_MODEL* model = KHD_ROOT::get()->get_partition_model("");
    // These names could easily end up in one directory: "a|b" and "a/b" differ only in the
    // separator, and "top" could meet the top partition.
    for (const char* instance : {"a", "top", "a|b", "a/b"}) {
        model->add_partition(facade.get_namespace()->get_name(instance), false);
    }
    std::set<std::string> directories;
    KDB_DATABASE* database = KHD_ROOT::get()->get_database();
    for (const KHD_PARTITION* partition : model->get_partitions()) {
        KDB_PATH path(partition->get_state("domains").get_components(KDB_TRAIT_DEFAULT));
        path.set(KDB_MODEL_NAME, "mifs");
        // Looking up a model must not create it.
        EXPECT_EQ(database->find_model(path), nullptr);
        KDB_MODEL* made = database->create_model(path, KDB_DIRECTORY_MODEL::MODEL_TYPE);
        ASSERT_NE(made, nullptr);
        EXPECT_EQ(database->find_model(path), made);
        const std::string directory = static_cast<KDB_DIRECTORY_MODEL*>(made)->get_fio_path().fullpath();
        EXPECT_TRUE(FIO_FILE_SYSTEM::exists(directory));
        directories.insert(directory);
    }
    // Four added partitions and the top one. The set drops duplicates, so a shared directory would
    // lower the count.
    EXPECT_EQ(directories.size(), 5u);

    // No directory can be made under /proc, and creation reports that with a null pointer.
    gen_set_project_dir_path("/proc");
    EXPECT_EQ(database->create_model(KDB_PATH({}), KDB_DIRECTORY_MODEL::MODEL_TYPE), nullptr);
    // A model name made up of digits is refused, and the process ends.
    EXPECT_DEATH(KDB_PATH({}).set(KDB_MODEL_NAME, "12"), "no number");
}

}  // namespace
