#include "app/network/fixed_sources.h"

#include "app/library/local_view_controller.h"

namespace {

template <class Screen>
ViewController* make() {
    return new Screen;
}

}  // namespace

QList<FixedSource> localSources() {
    return {
        {"My Documents", "folder", make<LocalViewController>},
    };
}

QList<FixedSource> remoteSources() {
    return {};
}
