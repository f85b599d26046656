/*
 * Looks up palettes by theme name, remembers the chosen name in a property list and hands the
 * palette to Theme::current(). Both applyStoredTheme() and changeTheme() check the name first and
 * end in apply(), which keeps current_ and the painted colours in step.
 */
#include "app/shell/theme_manager.h"

#include "app/data/library_files.h"
#include "app/data/settings_store.h"
#include "platform/foundation/property_list.h"

namespace {

PropertyList& choice() {
    return PropertyList::at(LibraryFiles::storeFile(".ThemeConfig.plist"));
}

struct NamedPalette {
    const char* name;
    Palette palette;
};

// The accent at an opacity of 36 in 255, about 14 percent.
QColor faint(const QColor& accent) {
    return {accent.red(), accent.green(), accent.blue(), 36};
}

// Null for an unknown name. "Black" must stay in the table, with the defaults of Palette as its
// colours, because paletteOf() falls back on it without a check.
const NamedPalette* paletteNamed(const QString& name) {
    static const NamedPalette themes[] = {
        {"Blue(Flat)", {"#0b1220", "#111a2b", "#1a2538", "#24314a", "#f0f4fa", "#97a6bf", "#5aa9ff", faint("#5aa9ff")}},
        {"Black", {}},
        {"Black(Flat)",
         {"#0e0f12", "#000000", "#16181c", "#24272d", "#f4f5f7", "#9aa1ad", "#ff7a59", faint("#ff7a59")}},
        {"Orange", {"#14100c", "#1c1712", "#27201a", "#352c24", "#f7f3ee", "#b3a699", "#ff9f1c", faint("#ff9f1c")}},
    };
    for (const NamedPalette& theme : themes) {
        if (name == QLatin1StringView(theme.name)) return &theme;
    }
    return nullptr;
}

}  // namespace

ThemeManager& ThemeManager::shared() {
    static ThemeManager manager;
    return manager;
}

const QStringList& ThemeManager::themeNames() {
    // Must name the same themes as the table in paletteNamed(); changeTheme() refuses a name that
    // is listed only here.
    static const QStringList names{"Blue(Flat)", "Black", "Black(Flat)", "Orange"};
    return names;
}

void ThemeManager::applyStoredTheme() {
    QString name = choice().value("themeStyle").toString();
    // An absent or unknown choice gives way to the older setting, and that to "Black" if it is
    // unknown too.
    if (!paletteNamed(name)) name = SettingsStore::text("ThemeNewStyleColor");
    apply(paletteNamed(name) ? name : QStringLiteral("Black"));
}

bool ThemeManager::changeTheme(const QString& name) {
    // Storing comes before applying, so a failed write leaves the screen as it was.
    if (!paletteNamed(name) || !choice().setValue("themeStyle", name)) return false;
    apply(name);
    return true;
}

void ThemeManager::apply(const QString& name) {
    current_ = name;
    Theme::current().setPalette(paletteOf(name));
}

const Palette& ThemeManager::paletteOf(const QString& name) {
    const NamedPalette* theme = paletteNamed(name);
    return (theme ? theme : paletteNamed("Black"))->palette;
}
