# Some servers show PHP’s messages to everybody. Among the answers they would spoil a copy and its name.
partial=
quiet=$(mktemp -d)
trap "rm -rf -- \"\$quiet\" \"\$partial\"" EXIT
echo "display_errors = stderr" >"$quiet/messages.ini"
export PHP_INI_SCAN_DIR="${PHP_INI_SCAN_DIR-}:$quiet"

# By what copies of this website’s database are known: where that lies, its name and the prefix of its tables. All of it is
# found here, as whoever runs these commands may take one website of an account for another.
copies_name() {
  local name="" part
  for part in DB_HOST DB_NAME table_prefix; do
    part=$(wp config get "$part" | tail -n 1) || return
    name=$name-$part
  done
  # WordPress takes no other prefix. This is a message then, and the same on each website.
  [[ $part =~ ^[A-Za-z0-9_]*$ ]] || return
  name=${name#-}
  echo "${name//[:\/]/-}"
}
