# Sourced by ./run and ./test: installs what packages.txt names and is missing, and builds.
# Usage: need_packages KIND; build_in FOLDER "TARGET..." CMAKE-FLAGS...

need_packages() {
    local wanted installed missing has="" sudo="" without=build/without-$1
    wanted=$(sed -nE "s/^($1: )?([a-z0-9][a-z0-9.+-]*)$/\2/p" packages.txt)
    if ! command -v apt-get >/dev/null; then
        [ -d build ] || echo "Vesmira needs what Debian has in these packages; trying with what is here:" $wanted >&2
        return 0
    fi
    installed=$(dpkg-query -W -f '${db:Status-Abbrev} ${Package}\n' 2>/dev/null | sed -n 's/^ii  *//p')
    missing=$(comm -23 <(sort -u <<<"$wanted") <(sort -u <<<"$installed"))
    # Each release lacks a few of them, which were asked for once.
    if [ -z "$missing" ] || [ "$missing" = "$(cat "$without" 2>/dev/null)" ]; then return 0; fi
    [ "$(id -u)" = 0 ] || sudo=sudo
    echo "Vesmira needs $(wc -w <<<"$missing") packages more, which packages.txt names. Installing them takes some minutes." >&2
    # shellcheck disable=SC2086  # one word a package
    if $sudo apt-get update -qq >&2 && has=$(apt-cache show $missing 2>/dev/null | sed -n 's/^Package: //p' | sort -u) &&
        (set -o pipefail; $sudo env DEBIAN_FRONTEND=noninteractive sh -c 'exec apt-get install -y -qq \
            --no-install-recommends -o DPkg::Lock::Timeout=60 -o APT::Status-Fd=3 "$@" 3>&1 >/dev/null' sh $has |
            show_progress); then
        mkdir -p build
        comm -23 <(echo "$missing") <(echo "$has") >"$without"
    else
        echo "These packages are missing and couldn't be installed; trying without them:" $missing >&2
    fi
}

# Reads what APT and Ninja print, and tells how far they are: a terminal on one line, others at each tenth. With Ninja,
# ccache writes a log: show_progress [LOG]
show_progress() {
    local line text what="" percent passed began told
    local -A doing=([dlstatus]="Fetching packages" [pmstatus]="Installing packages" [build]="Building Vesmira")
    while IFS= read -r line; do
        # Ninja looks for new files first, also when there is nothing to build.
        [[ $line =~ ^(dlstatus|pmstatus|build):[^:]*:\ *([0-9]+) && $line != *"%: Re-"* ]] || continue
        percent=${BASH_REMATCH[2]}
        [ "$what" = "${BASH_REMATCH[1]}" ] || { what=${BASH_REMATCH[1]} began=$SECONDS told=""; }
        text="${doing[$what]}: $percent %"
        passed=$((SECONDS - began))
        # The first files are larger than most, and those that ccache knows take no time: neither tells of the others.
        if ((passed >= 60 && percent >= 20 && percent < 100)) && ! grep -qs cache_hit "${1:-}"; then
            text+=", about $((passed * (100 - percent) / percent / 60 + 1)) min left"
        fi
        if [ -t 2 ]; then
            printf '\r\033[K%s' "$text" >&2
        elif [ "$told" != $((percent / 10)) ]; then
            told=$((percent / 10))
            echo "$text" >&2
        fi
    done
    [ ! -t 2 ] || printf '\r\033[K' >&2
}

# As many compilers as keep the processor busy, but no more than there is memory for: some need 600 MB.
compilers() {
    local cores room
    cores=$(($(nproc) + 2))
    room=$(awk '/^MemAvailable:/ { print int($2 / 600000) }' /proc/meminfo)
    echo $((room < 1 ? 1 : room < cores ? room : cores))
}

build_in() {
    local folder=$1 targets=$2 log=$1/last-build.log
    shift 2
    if [ ! -f "$folder/build.ninja" ] || [ "$(cat "$folder/flags" 2>/dev/null)" != "$*" ]; then
        cmake -S . -B "$folder" -G Ninja "$@" >/dev/null
        echo "$*" >"$folder/flags"
        ln -sf "${folder#build/}/compile_commands.json" build/  # where editors look
    fi
    rm -f "$folder/ccache.log"
    NINJA_STATUS='build::%p: ' CCACHE_STATSLOG=$PWD/$folder/ccache.log \
        cmake --build "$folder" --parallel "$(compilers)" --target $targets 2>&1 | tee "$log" |
        show_progress "$folder/ccache.log"
    if [ "${PIPESTATUS[0]}" != 0 ]; then
        { grep -E -A 12 'error|Error|FAILED' "$log" || tail -n 40 "$log"; } | head -n 80 >&2
        return 1
    fi
}
