#pragma once

#include <functional>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

#include "fitter/kora/retime/kora_rtm_context.h"
#include "fitter/kora/retime/kora_rtm_flop.h"
#include "ktl/ktl_id_table.h"

// Owns the records of a pass's registers and keeps them in step with the netlist; counts the atoms that
// come and go. A record expires with its atom, and can still be asked so until the next sweep.
class KORA_RTM_REGISTRY : public AMM_CALLBACK_INTERFACE {
public:
    explicit KORA_RTM_REGISTRY(KORA_RTM_CONTEXT& context);
    ~KORA_RTM_REGISTRY() override;

    void CollectFlops();  // those of the pass's pair of clocks, but none inside a box

    // Null when there is no valid record.
    KORA_RTM_FLOP* GetFlop(const CDB_ATOM_NODE* atom) const;
    KORA_RTM_FLOP* GetOrCreateFlop(CDB_ATOM_NODE* atom);
    std::vector<KORA_RTM_FLOP*> GetFlops() const;  // all valid ones
    size_t size() const { return m_flop_table.size() - m_free_slots.size(); }

    // Registers that were created or rewired. Their records are refreshed between two moves.
    void NoteModified(KORA_RTM_FLOP* flop);
    KORA_RTM_ATOM_SET TakeChangedAtoms() { return std::exchange(m_changed_atoms, {}); }
    KORA_RTM_FLOP* RefreshFlop(CDB_ATOM_NODE* atom);

    // A register on the driver's output that is like the model, and not among the excluded; or null.
    CDB_ATOM_NODE* FindExistingFlop(CDB_ATOM_OTERM* driver, const KORA_RTM_FLOP& model,
                                    const KORA_RTM_ITERMS& excluded_data_inputs);

    void SweepAndDeleteRTMFlops();  // frees the expired records, once there are enough of them

    void create_atom_callback(CDB_ATOM_NODE* atom) override;
    void delete_atom_callback(CDB_ATOM_NODE* atom) override;

    std::function<void(KORA_RTM_FLOP*)> m_on_expiry;  // may be empty

private:
    KORA_RTM_FLOP* FindRecord(const CDB_ATOM_NODE* atom) const;  // valid or not
    KORA_RTM_FLOP* CreateFlop(CDB_ATOM_NODE* atom);
    void attach_or_detach_observers(bool attach);

    KORA_RTM_CONTEXT& m_context;
    std::vector<std::unique_ptr<KORA_RTM_FLOP>> m_flop_table;  // null at the free slots
    std::vector<unsigned> m_free_slots;
    KTL_ID_TABLE<unsigned> m_flop_map;  // the slot of each live record, by atom id
    std::vector<std::unique_ptr<KORA_RTM_FLOP>> m_retired_flops;
    KORA_RTM_ATOM_SET m_changed_atoms;

    // Registers found on drivers with very many loads. They are known by their ids and tested at each use,
    // so nothing has to be told when they, or the drivers, are deleted or rewired.
    std::unordered_map<const CDB_ATOM_OTERM*, std::set<unsigned>> m_driver_flops;
};
