#include "core/processor.h"
#include "level/level.h"

#define TEXT_OF(tag) #tag
#define TEXT(tag) TEXT_OF(tag)

namespace zelto::LEVEL {

// Hosts compare these records with what they know, so numbers, names and dates stay as they are.
static constexpr LibVersionRecord record(int32_t build, const char* libraryName, const char* buildDate) {
    return {6, 1, 137, build, TEXT(LEVEL), libraryName, "6.1 build 137.36", buildDate};
}

// Level y8 has a record of its own for processors with SSE4.2.
static const LibVersionRecord* choose(const LibVersionRecord (&records)[2]) {
    return &records[targetLevel == levelY8 && hasCpuFeature(featureSse42)];
}

static const LibVersionRecord* imageLibVersion() {
    constexpr const char* date = "Sep 29 2009";
    static constexpr LibVersionRecord records[] = {record(825, "veki" TEXT(LEVEL) "l.lib", date),
                                                   record(825, "veki" TEXT(LEVEL) "l.lib+", date)};
    return choose(records);
}

static const LibVersionRecord* signalLibVersion() {
    constexpr const char* date =
        targetLevel == levelMx || targetLevel == levelY8 ? "Sep 28 2009" : "Sep 29 2009";
    static constexpr LibVersionRecord records[] = {record(827, "veks" TEXT(LEVEL) "l.lib", date),
                                                   record(827, "veks" TEXT(LEVEL) "l.lib+", date)};
    return choose(records);
}

EXPORT(vekiGetLibVersion) = imageLibVersion;
EXPORT(veksGetLibVersion) = signalLibVersion;

} // namespace zelto::LEVEL
