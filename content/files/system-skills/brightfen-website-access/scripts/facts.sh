#!/bin/sh
# Looks at what a login of the website’s own could reach on this server, and changes nothing.
# Usage: sh -s -- FOLDER [OTHER_FOLDER ...]
#   FOLDER is the website’s, the others are folders of websites that are known to be here.
# As root it looks with the eyes of the account that owns the website’s files: that is the reach its login would have.
set -eu
export LC_ALL=C

refuse() {
  echo "facts.sh: $1" >&2
  exit 1
}

folder=${1:-}
case $folder in
  /*) ;;
  *) refuse "Give the whole path of the website's folder." ;;
esac
[ -f "$folder/wp-includes/version.php" ] || refuse "There is no WordPress in $folder."
folder=$(cd "$folder" && pwd -P)
shift

look='
folder=$1
shift
if [ "$(id -u)" = 0 ] || sudo -n true 2>/dev/null; then echo "administrator: yes"; else echo "administrator: no"; fi
if [ -w "$folder" ]; then echo "writes: yes"; else echo "writes: no"; fi
{
  for other in "$@"; do
    if ls "$other/." >/dev/null 2>&1; then (cd "$other" && pwd -P); fi
  done
  for place in "${HOME:-/home}" /home /var/www /srv /opt /www /data; do
    if [ "$place" != / ] && [ -d "$place" ]; then
      find "$place/." -maxdepth 6 \
        \( -name node_modules -o -name vendor -o -name wp-content -o -name wp-includes -o -name wp-admin \) -prune \
        -o \( -name wp-config.php -o -name wp-load.php -o -path "*/public_html/index.php" -o -path "*/htdocs/index.php" \
        -o -path "*/httpdocs/index.php" -o -path "*/public/index.php" \) -exec dirname {} \; 2>/dev/null |
        while IFS= read -r found; do (cd "$found" 2>/dev/null && pwd -P) || true; done
    fi
  done
} | sort -u | while IFS= read -r other; do
  # The settings of WordPress may lie one folder above it.
  if [ "$other" != "$folder" ] && { [ "$other" != "${folder%/*}" ] || [ -f "$other/wp-load.php" ]; }; then
    printf "other: %s\n" "$other"
  fi
done
'

echo "system: $(uname -s) $(. /etc/os-release 2>/dev/null && echo "${PRETTY_NAME:-}")"
echo "account: ${LOGNAME:-$(id -un)}"
owner=$(ls -ld "$folder" | awk '{ print $3; exit }')
echo "owner: $owner"
if [ "$(id -u)" = 0 ]; then echo "root: yes"; else echo "root: no"; fi
if [ "$(id -u)" = 0 ] && [ "$owner" != root ]; then
  su -s /bin/sh -c "$look" "$owner" look "$folder" "$@"
else
  sh -c "$look" look "$folder" "$@"
fi
