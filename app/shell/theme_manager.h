#pragma once

#include <QString>
#include <QStringList>

#include "platform/ui/theme.h"

// The themes that the user can choose. Each gives the eight colours that everything on screen is painted with, and a
// change shows at once; screens ask platform/ui/theme.h for colours, never this.
class ThemeManager {
  public:
    static ThemeManager& shared();

    static const QStringList& themeNames();  // as the settings store them; localize to show them

    static const Palette& paletteOf(const QString& name);  // the default one for an unknown name

    // At launch, before the first screen.
    void applyStoredTheme();
    // False, and nothing changes, for a name that isn't a theme's and for a choice that couldn't be kept.
    bool changeTheme(const QString& name);
    const QString& currentTheme() const { return current_; }

  private:
    ThemeManager() = default;
    void apply(const QString& name);

    QString current_;
};
