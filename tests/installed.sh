#!/usr/bin/env bash
# Installs a build into an empty folder, where the programs must find what lies beside them: tests/installed.sh BUILD
set -eu
to=$(mktemp -d)
trap 'rm -rf "$to"' EXIT
cmake --install "$1" --prefix "$to" >/dev/null
export LD_LIBRARY_PATH=$1
"$to/bin/vesmira" --version
ls "$to"/share/{applications,metainfo,icons/hicolor/scalable/apps}/org.vesmira.Vesmira.*
grep -q '^video/mp4=.*vesmira' "$to/share/applications/mimeinfo.cache"
"$to/bin/tovarin" smb://127.0.0.1:1/films/film.mkv 2>&1 | tee "$to/said"
grep -q "server can.t be reached" "$to/said"  # says the helper for SMB
cp "$1/test_app_network_web" "$to/bin"
"$to/bin/test_app_network_web" --gtest_filter=WebTest.PagesFillTheScreenAndWaitForTheirReader
cmake --install "$1" --prefix "$to" --component uninstall >/dev/null
! { find "$to" -name '*vesmira*' -type f; grep vesmira "$to/share/applications/mimeinfo.cache"; } | grep .
