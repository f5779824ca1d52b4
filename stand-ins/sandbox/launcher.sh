#!/bin/sh
# Stands in on Linux for the sandbox launcher of macOS: launcher.sh -p POLICY PROGRAM [ARGUMENT...]
# What the policy denies reading is covered for the program and all it starts. Where the system does not
# allow that, the program is not run.
set -eu
policy=$2
shift 2

denied=$(
  printf '%s\n' "$policy" |
    sed -n 's/^(deny file-read-data (subpath "\(.*\)"))$/\1/p' |
    while IFS= read -r path; do
      if [ -e "$path" ]; then printf '%s\n' "$path"; fi
    done
)
[ -n "$denied" ] || exec "$@"

exec unshare --user --map-root-user --mount sh -euc '
  while IFS= read -r path; do
    if [ -d "$path" ]; then mount -t tmpfs tmpfs "$path"; else mount --bind /dev/null "$path"; fi
  done <<END
$0
END
  exec "$@"
' "$denied" "$@"
