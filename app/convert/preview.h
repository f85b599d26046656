#pragma once

#include <QString>

// The first minutes of a film, converted to be watched while the rest is. Whoever plays the file or converts the rest
// shares this; with the last of them the file goes, unless the settings say otherwise.
class Preview {
  public:
    explicit Preview(const QString& path, bool holdsAll = false);  // of a film that isn't longer
    ~Preview();
    static void removeLeftover();  // of a process that was killed
    Preview(const Preview&) = delete;

    const QString& path() const { return path_; }
    bool holdsAll() const { return holdsAll_; }

  private:
    const QString path_;
    const bool holdsAll_;
};
