#include "app/network/servers/server_kinds.h"

#include "app/network/servers/server_settings_view_controller.h"
#include "platform/foundation/localization.h"

QList<ServerKind> serverKinds() {
    return {};
}

std::optional<ServerKind> serverKind(const QString& type) {
    for (const ServerKind& kind : serverKinds()) {
        if (type == QLatin1StringView(kind.type)) return kind;
    }
    return {};
}
