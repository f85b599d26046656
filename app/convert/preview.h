#pragma once

#include <QString>
#include <functional>

// The first minutes of a film, converted to be watched while the rest is. Whoever plays the file or converts the rest
// shares this; with the last of them the file goes, unless the settings say otherwise. Main thread only.
class Preview {
  public:
    explicit Preview(const QString& path, bool holdsAll = false);  // of a film that isn't longer
    ~Preview();
    // When some have moved. Whoever moves or names the file itself keeps it.
    static void followFolders(const std::function<QString(const QString& path)>& now);
    static void removeLeftover();  // of a process that was killed. Any thread
    Preview(const Preview&) = delete;

    const QString& path() const { return path_; }
    bool holdsAll() const { return holdsAll_; }

  private:
    QString path_;
    const bool holdsAll_;
};
