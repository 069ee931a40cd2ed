# Sourced by the other scripts: installs what is missing, configures and builds.

set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/.."

tools=(g++ cmake ninja-build ccache mold git mlir-19-tools)
# For this machine and for 32-bit ARM alike.
libraries=(llvm-19-dev libmlir-19-dev libfmt-dev libcxxopts-dev nlohmann-json3-dev libfarmhash-dev
  zlib1g-dev libxnnpack-dev libpthreadpool-dev libgtest-dev libgmock-dev libbenchmark-dev)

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

# Once this is done, `build <folder> <target> "${arm_options[@]}"` builds for 32-bit ARM, and
# scripts/on-arm runs it. The libraries lie in a folder of their own, with all they depend on.
arm_options=(--toolchain cmake/armhf.cmake)
prepare_arm() {
  install_packages clang-19 qemu-user "${tools[@]}"
  local wanted=("${libraries[@]}" "libstdc++-$(g++ -dumpversion)-dev")  # g++ brings this machine's
  local sysroot=build/armhf-sysroot work=$PWD/build/armhf-download link package
  [ "$(cat "$sysroot/packages" 2>/dev/null)" = "${wanted[*]}" ] && return
  echo "Fetching libraries for 32-bit ARM"
  rm -rf "$sysroot" "$work"
  mkdir -p "$work"/{lists,archives}/partial "$work/root"
  touch "$work/status"  # nothing is installed there yet, so that every dependency comes along
  local apt=(apt-get -qq -o APT::Architecture=armhf -o APT::Architectures=armhf
    -o Dir::State::lists="$work/lists" -o Dir::State::status="$work/status"
    -o Dir::Cache::archives="$work/archives" -o Dir::Cache::pkgcache= -o Dir::Cache::srcpkgcache=)
  "${apt[@]}" update
  "${apt[@]}" install --download-only -y --no-install-recommends "${wanted[@]}"
  for package in "$work"/archives/*.deb; do
    dpkg -x "$package" "$work/root"
  done
  # Debian 13's packages have no /lib, where programs and libc.so look for these two. Were it a link
  # to /usr/lib, ninja would miss the headers that Clang names by way of `lib/..`, and build
  # everything anew each time.
  if [ ! -e "$work/root/lib" ]; then
    mkdir "$work/root/lib"
    ln -s ../usr/lib/{arm-linux-gnueabihf,ld-linux-armhf.so.3} "$work/root/lib"
  fi
  # Links to /lib would lead to this machine's libraries.
  find "$work/root" -type l -lname '/*' | while read -r link; do
    ln -sfr "$work/root$(readlink "$link")" "$link"
  done
  echo "${wanted[*]}" >"$work/root/packages"
  mv "$work/root" "$sysroot"
  rm -r "$work"
}

# build <folder> <target> [cmake argument...]
build() {
  local folder=$1 target=$2
  shift 2
  install_packages "${tools[@]}" "${libraries[@]}"
  cmake -S . -B "$folder" -G Ninja -Wno-dev "$@" >"$folder.log" 2>&1 || {
    cat "$folder.log"
    return 1
  }
  cmake --build "$folder" --target "$target"
}
mkdir -p build
