# Read by the scripts beside it. Each prints a line for all that it tries, and ends with 1 when one
# of them begins with "WRONG".
wrong=$(mktemp -u)  # A file, for the sake of subshells.
trap '[ ! -e "$wrong" ] || exit 1' EXIT

tell() { # right|WRONG TEXT
  printf '%4.0f s  %s: %s\n' "$SECONDS" "$1" "$2"
  [ "$1" = right ] || { touch "$wrong"; return 1; }
}

# within SECONDS COMMAND...: tells whether it succeeds in that time.
within() {
  local most=$1 start=$EPOCHREALTIME status=0 seconds verdict=right
  shift
  "$@" > /dev/null || status=$?
  seconds=$(awk "BEGIN { printf \"%.1f\", $EPOCHREALTIME - $start }")
  [ $status = 0 ] && awk "BEGIN { exit !($seconds <= $most) }" || verdict=WRONG
  tell $verdict "${*//"$DRIVE"\//} took $seconds s of $most, status $status"
}

# arrives SECONDS FILE NAME: tells whether the server has that content under the name by then.
arrives() {
  local end=$((SECONDS + $1))
  until cmp -s "$2" "$SERVED/$3"; do
    if [ $SECONDS -ge $end ]; then
      tell WRONG "$3 is not there as it was saved, only: $(ls -m "$SERVED/$(dirname "$3")")"
      return
    fi
    sleep 0.2
  done
  tell right "$3 is on the server"
}

# same FILE NAME: tells whether a copy is what the server has under the name.
same() {
  if cmp "$1" "$SERVED/$2"; then tell right "$2 is copied whole"; else tell WRONG "$2 differs"; fi
}

random() { head -c "$2" /dev/urandom > "$1"; } # FILE BYTES

# serve BYTES NAME...: puts files on the server, and waits until the drive shows them.
serve() {
  local size=$1 name
  shift
  for name; do random "$SERVED/$name" "$size"; done
  for name; do until [ -e "$DRIVE/$name" ]; do sleep 0.5; done; done
}

freeze() { kill -STOP $(processes "$SERVER_PID"); }
wake() { kill -CONT $(processes "$SERVER_PID"); }
processes() {
  local child
  echo "$1"
  for child in $(pgrep -P "$1"); do processes "$child"; done
}
