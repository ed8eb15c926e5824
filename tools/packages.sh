#!/usr/bin/env bash
# Installs the Debian packages that the build needs and the machine lacks.
set -euo pipefail

needed=(g++ cmake ninja-build ccache libtbb-dev libboost-dev libboost-filesystem-dev
        nlohmann-json3-dev libgtest-dev libgmock-dev libbenchmark-dev iverilog)

missing=()
for package in "${needed[@]}"; do
    status=$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null || true)
    [ "$status" = installed ] || missing+=("$package")
done
[ ${#missing[@]} -gt 0 ] || exit 0

give_up() {
    echo "$1 Please install these Debian packages, then try again: ${missing[*]}" >&2
    exit 1
}

root=()
if [ "$(id -u)" -ne 0 ]; then
    sudo -n true 2>/dev/null || give_up "Packages are missing, and this user may not install them."
    root=(sudo -n)
fi
command -v apt-get >/dev/null || give_up "Packages are missing, and there is no apt-get here."

echo "Installing missing packages: ${missing[*]}"
log=$(mktemp)
trap 'rm -f "$log"' EXIT
export DEBIAN_FRONTEND=noninteractive
# One broken package source fails the update, but the packages may come from another.
if ! { "${root[@]}" apt-get update || true; "${root[@]}" apt-get install -y "${missing[@]}"; } >"$log" 2>&1; then
    tail -n 5 "$log" >&2
    give_up "Installing them failed."
fi
