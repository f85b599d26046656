# Sourced by ./run and ./test: installs what packages.txt names and is missing, and builds.
# Usage: need_packages KIND; build_in FOLDER TARGET CMAKE-FLAGS...

need_packages() {
    local wanted missing="" sudo=""
    wanted=$(sed -nE "s/^($1: )?([a-z0-9][a-z0-9.+-]*)$/\2/p" packages.txt)
    if ! command -v apt-get >/dev/null; then
        [ -d build ] || echo "Vesmira needs what Debian has in these packages; trying with what is here:" $wanted >&2
        return 0
    fi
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

# Reads what Ninja prints, and tells a terminal on one line how far it is.
show_progress() {
    local line
    while IFS= read -r line; do
        [[ -t 2 && $line =~ ^\[([0-9]+)/([0-9]+)\] ]] || continue
        printf '\r\033[KBuilding Vesmira: %d of %d' "${BASH_REMATCH[1]}" "${BASH_REMATCH[2]}" >&2
    done
    [ ! -t 2 ] || printf '\r\033[K' >&2
}

build_in() {
    local folder=$1 target=$2 log=$1/last-build.log
    shift 2
    if [ ! -f "$folder/build.ninja" ] || [ "$(cat "$folder/flags" 2>/dev/null)" != "$*" ]; then
        cmake -S . -B "$folder" -G Ninja "$@" >/dev/null
        echo "$*" >"$folder/flags"
    fi
    NINJA_STATUS='[%f/%t] ' cmake --build "$folder" --target "$target" 2>&1 | tee "$log" | show_progress
    if [ "${PIPESTATUS[0]}" != 0 ]; then
        { grep -E -A 12 'error|Error|FAILED' "$log" || tail -n 40 "$log"; } | head -n 80 >&2
        return 1
    fi
}
