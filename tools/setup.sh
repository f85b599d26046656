# Sourced by ./run and ./test: installs what packages.txt names and is missing, and builds.
# Usage: need_packages KIND; build_in FOLDER TARGET CMAKE-FLAGS...

need_packages() {
    local wanted missing="" sudo=""
    wanted=$(sed -nE "s/^($1: )?([a-z0-9][a-z0-9.+-]*)$/\2/p" packages.txt)
    local installed
    installed=$(dpkg-query -W -f '${db:Status-Abbrev} ${Package}\n' 2>/dev/null | sed -n 's/^ii  *//p')
    missing=$(comm -23 <(sort -u <<<"$wanted") <(sort -u <<<"$installed"))
    [ -n "$missing" ] || return 0
    [ "$(id -u)" = 0 ] || sudo=sudo
    echo "Installing:" $missing >&2
    $sudo apt-get update -qq >&2
    # shellcheck disable=SC2086  # one word a package
    $sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

build_in() {
    local folder=$1 target=$2
    shift 2
    [ -f "$folder/build.ninja" ] || cmake -S . -B "$folder" -G Ninja "$@" >&2
    local log="$folder/last-build.log"
    if ! cmake --build "$folder" --target "$target" >"$log" 2>&1; then
        { grep -E -A 12 'error|Error|FAILED' "$log" || tail -n 40 "$log"; } | head -n 80 >&2
        return 1
    fi
}
