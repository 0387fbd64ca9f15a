# What ./run and ./test share: becoming root, installing packages, building. Sourced by bash in the
# checkout's top folder.

die() { echo "tessara: $*" >&2; exit 1; }

# Ctrl+C ends the whole script, also when the program that it reaches ends in good order.
trap 'exit 130' INT

as_root() {
  local status=0
  # With its status: a bare `return` within a trap gives the one that sprang it.
  if [ "$(id -u)" = 0 ]; then "$@"; return $?; fi
  command -v sudo > /dev/null || die "'$1' needs root, and sudo is not installed: install it, or run this as root"
  sudo "$@" || status=$?
  [ $status != 130 ] || kill -INT $$  # It has the terminal for itself, so this shell knows nothing yet.
  [ -n "${keeps_root:-}" ] || keep_root
  return $status
}

# sudo forgets the password after some minutes, and gives up when nobody types it again: a build takes
# longer. So the script asks once, at its start, and this goes on until its end.
keep_root() {
  local script=$BASHPID
  keeps_root=yes
  # The script may have ended before its death could tell.
  setpriv --pdeathsig KILL bash -c '[ $PPID = $0 ] || exit
    while sudo -n -v; do read -rt 50 <> <(:) || true; done' "$script" < /dev/null &> /dev/null 9<&- &
}

# with_dots COMMAND...: runs it, and shows on standard error that it goes on.
with_dots() {
  local status=0 dots
  setpriv --pdeathsig KILL bash -c 'while ! read -rt 2 <> <(:); do printf .; done' >&2 9<&- &
  dots=$!
  disown
  "$@" || status=$?
  kill $dots
  echo >&2
  return $status
}

# take_turn FOLDER WHAT: has it for this script alone until its end, and tells when it must wait for
# another one's WHAT. Programs that outlive the script must be started with 9<&-
take_turn() {
  exec 9< "$1"
  flock --nonblock 9 || { echo "Waiting for another $2 to end ..."; flock 9 || true; }
}

# take_machine WHAT: the same for what changes the whole machine, among all its users.
take_machine() {
  coproc turn { as_root "${BASH_SOURCE[0]%/*}/hold_turn" "$1"; }
  read -ru "${turn[0]}" || die "the $1 could not get its turn"
}

# await_drives COMMAND...: until the command tells that no drive is at work, for as long as one may be.
await_drives() {
  local start=$SECONDS waited told=
  until "$@"; do
    waited=$((SECONDS - start))
    if [ $waited -lt 2 ]; then sleep 0.2; continue; fi
    [ -n "$told" ] ||
      printf 'Uploads are running; they get up to 4 minutes, and what is not sent by then is saved ..'
    told=1
    printf .
    if [ $waited -ge 320 ]; then echo; return 1; fi
    sleep 2
  done
  [ -z "$told" ] || echo
}

need_fuse() {
  [ -c /dev/fuse ] || die "/dev/fuse is missing: load the kernel's fuse module (modprobe fuse)," \
                          "or start the container with --device /dev/fuse --cap-add SYS_ADMIN"
}

# Of those who mount as themselves.
need_own_fuse() {
  need_fuse
  [ ! -w /dev/fuse ] || return 0
  echo "You may not use /dev/fuse. Opening it to all users, as on most systems: chmod 666 /dev/fuse"
  as_root chmod 666 /dev/fuse && [ -w /dev/fuse ] || die "/dev/fuse could not be opened to you; run this as root"
}

# What mounting as a plain user needs. Without the link, which a minimal Debian lacks, fusermount
# mounts for a user but won't unmount.
prepare_mounts() {
  [ -d /Volumes ] || as_root install -d -m 0755 /Volumes
  [ -e /etc/mtab ] || as_root ln -s ../proc/self/mounts /etc/mtab
}

# install_packages SECTION...: what packages.txt lists there and the machine lacks.
install_packages() {
  local package missing=()
  command -v dpkg-query > /dev/null || die "this needs Debian 12; packages.txt lists what to install"
  for package in $(awk -v wanted=" $* " '/^#/ { next }
                   /^\[/ { on = index(wanted, " " substr($0, 2, length($0) - 2) " "); next } on' packages.txt); do
    [ "$(dpkg-query -Wf '${db:Status-Status}' "$package" 2> /dev/null)" = installed ] || missing+=("$package")
  done
  [ ${#missing[@]} -gt 0 ] || return 0
  echo "Installing ${#missing[@]} packages, as root; this may take some minutes: ${missing[*]}"
  as_root tools/install_packages "${missing[@]}" ||
    die "the packages could not be installed. Try again once 'sudo apt-get update' works;" \
        "apt's log is /var/log/apt/term.log"
}

# The bundle carries a libssh2 of its own where the system's is too old; cmake/ looks for it here.
provide_libssh2() {
  local version
  version=$(dpkg-query -Wf '${Version}\n' libssh2-1 libssh2-1t64 2> /dev/null | sort -V | tail -n 1) || true
  [ ! -e .cache/libssh2.so.1 ] && dpkg --compare-versions "$version" lt 1.11 || return 0
  echo "Building a newer libssh2 ..."
  with_dots tools/newer_libssh2 .cache || echo "tessara: going on with the system's libssh2: SFTP won't work" \
    "with RSA keys, nor with servers that allow only ETM, GCM or ChaCha20" >&2
}

# build PRESET TARGET [CMAKE-OPTION...]
build() {
  local preset=$1 target=$2 folder=build-$1 place
  local -x LC_ALL=C.UTF-8  # Qt's tools read the paths of the files by it.
  shift 2
  [ "$preset" != default ] || folder=build
  for place in . .cache "$folder"; do
    [ ! -e $place ] || [ -w $place ] ||
      die "you may not write into $(realpath $place), as after 'sudo ./run' or 'sudo git clone'." \
          "To make all of it yours: sudo chown -R $(id -un) '$PWD'"
  done
  take_turn . "build in this folder"
  provide_libssh2
  if [ -e "$folder/.ninja_log" ]; then
    echo "Building what has changed ..."
  else
    echo "Building in $folder/; the first time takes a while, and the count below tells how far it is ..."
  fi
  cmake --preset "$preset" --log-level=WARNING "$@" > /dev/null ||
    die "the build could not be configured, for the reason above. To start afresh: rm -r $folder"
  # ninja itself, so that it ends with this script, also when that is killed.
  (cd "$folder" && exec setpriv --pdeathsig TERM ninja \
    ${CMAKE_BUILD_PARALLEL_LEVEL:+-j "$CMAKE_BUILD_PARALLEL_LEVEL"} "$target") ||
    die "the build failed, with the errors above. If the compiler was killed, memory is short:" \
        "try again with CMAKE_BUILD_PARALLEL_LEVEL=2 in front"
  exec 9<&-
}
