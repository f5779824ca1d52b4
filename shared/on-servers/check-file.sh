name=trellane-connection-check.txt

. quiet.sh

stop() { echo "$*" >&2; exit 1; }
check() {
  set -euo pipefail
  trap "rm -rf -- \"\$quiet\" \"\${file-}\"" EXIT
  folder=$(wp eval "echo WP_CONTENT_DIR;" --skip-plugins --skip-themes | tail -n 1)
  address=$(wp eval "echo WP_CONTENT_URL;" --skip-plugins --skip-themes | tail -n 1)
  file=$folder/$name
  mark="Trellane $(date +%s)"
  (umask 022 && echo "$mark" >"$file") || stop "This login may not write in $folder."
  seen=$(curl -sSL "$address/$name?$(date +%s)") || stop "$address does not answer."
  [ "$seen" = "$mark" ] || stop "The file was written to $folder, but $address does not show it."
  rm -f -- "$file"
  [ ! -e "$file" ] || stop "$file could not be removed."
  echo "A file was written, seen at its address and removed."
}

check </dev/null
