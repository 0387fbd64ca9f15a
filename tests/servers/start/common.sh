# Read by every start script: NAME PORT FOLDER STATE serves FOLDER on 127.0.0.1:PORT, in the
# foreground, until it is killed. STATE takes configuration, keys and logs; keys and certificate
# outlive a restart. Options are environment variables. The account is peer / peerpass.
#   USER_ID=N  its rights on the disk are that user's, and not root's; for the FTP servers
set -euo pipefail

# Namespaces of its own: the machine's files stay as they are, and killing the first process
# inside ends every other one.
if [[ $$ != 1 ]]; then exec unshare --mount --pid --fork --kill-child "$0" "$@"; fi

port=$1 folder=$(realpath "$2") state=$(realpath "$3")
user=peer password=peerpass
installed=/var/cache/tessara-tests

make_certificate() { # [rsa]: an elliptic key is made faster
  local key=(ec -pkeyopt ec_paramgen_curve:prime256v1)
  [[ ${1:-} != rsa ]] || key=(rsa:2048)
  [[ -e $state/cert.pem ]] ||
    openssl req -x509 -newkey "${key[@]}" -nodes -days 30 \
      -subj /CN=localhost -addext subjectAltName=DNS:localhost,IP:127.0.0.1 \
      -keyout "$state/key.pem" -out "$state/cert.pem" 2>/dev/null
}

# Makes the account a user of the system, for this server alone.
add_system_user() { # HOME
  { grep -v "^$user:" /etc/passwd && echo "$user:x:${USER_ID:-0}:${USER_ID:-0}::$1:/bin/sh"; } >"$state/passwd"
  (umask 077 && echo "$user:$(openssl passwd -6 $password):19000:0:99999:7:::" >"$state/shadow")
  mount --bind "$state/passwd" /etc/passwd
  mount --bind "$state/shadow" /etc/shadow
}
