#include "platform/foundation/other_applications.h"

// GIO uses Qt's word "signals" as a name.
#undef signals
#include <gio/gdesktopappinfo.h>
#define signals Q_SIGNALS

#include <QGuiApplication>
#include <QMimeDatabase>

#include "platform/foundation/disk_names.h"

QList<OtherApplication> otherApplicationsFor(const QString& path) {
    const QString own = QGuiApplication::desktopFileName() + ".desktop";
    GList* all = g_app_info_get_all_for_type(QMimeDatabase().mimeTypeForFile(path).name().toUtf8().constData());
    QList<OtherApplication> others;
    for (const GList* link = all; link; link = link->next) {
        GAppInfo* info = G_APP_INFO(link->data);
        const QString id = QString::fromUtf8(g_app_info_get_id(info));
        if (id != own) others.append({id, QString::fromUtf8(g_app_info_get_display_name(info))});
    }
    g_list_free_full(all, g_object_unref);
    return others;
}

bool openFileIn(const OtherApplication& application, const QString& path) {
    GDesktopAppInfo* info = g_desktop_app_info_new(application.id.toUtf8().constData());
    if (!info) return false;
    GFile* file = g_file_new_for_path(DiskNames::pathOnDisk(path).constData());
    GList files{.data = file};
    const bool started = g_app_info_launch(G_APP_INFO(info), &files, nullptr, nullptr);
    g_object_unref(file);
    g_object_unref(info);
    return started;
}
