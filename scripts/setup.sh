# Sourced by the other scripts: installs what is missing, configures and builds.

set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

packages=(g++ cmake ninja-build ccache mold git
  llvm-14-dev libfmt-dev libcxxopts-dev nlohmann-json3-dev libfarmhash-dev zlib1g-dev
  libxnnpack-dev libpthreadpool-dev libgtest-dev libgmock-dev libbenchmark-dev)

install_packages() {
  local missing=() package
  for package in "$@"; do
    dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' ||
      missing+=("$package")
  done
  [ ${#missing[@]} -eq 0 ] && return
  echo "Installing ${missing[*]}"
  local sudo=()
  [ "$(id -u)" -eq 0 ] || sudo=(sudo)
  "${sudo[@]}" apt-get update -q
  DEBIAN_FRONTEND=noninteractive "${sudo[@]}" apt-get install -y -q --no-install-recommends \
    "${missing[@]}"
}

# build <folder> <target> [cmake argument...]
build() {
  local folder=$1 target=$2
  shift 2
  install_packages "${packages[@]}"
  cmake -S . -B "$folder" -G Ninja -Wno-dev "$@" >"$folder.log" 2>&1 || {
    cat "$folder.log"
    return 1
  }
  cmake --build "$folder" --target "$target"
}
mkdir -p build
