// For functions that no export reaches.
#pragma once

#include "frame.h"
#include "level/internals.h"

namespace zelto {

// Calls expect(layout, function) for each layout that a table's member has:
//     forEachLayout(thresholdKernels, &ThresholdsOf<T>::gtVal, [](Layout layout, auto function) { ... })
template <class Table, class Group, class Function>
void forEachLayout(const Table* (*table)(), EveryLayout<Function> Group::*member, auto expect) {
    using Functions = EveryLayout<Function>;
    const std::pair<Layout, Function Functions::*> layouts[] = {
        {C1, &Functions::c1}, {C3, &Functions::c3}, {C4, &Functions::c4}, {AC4, &Functions::ac4}};
    for (const auto& [layout, function] : layouts) {
        SCOPED_TRACE(testing::PrintToString(layout.channels) + " elements a pixel");
        expect(layout, kernelOf(table, [=, function = function](const Group& group) {
                   return group.*member.*function;
               }));
    }
}

} // namespace zelto
