# PHP’s messages would stand among the answers of "wp", and once more after each command. What plugins and themes only warn of is
# left out, and every error told.
quiet=$(mktemp -d) && trap "rm -rf -- \"\$quiet\"" EXIT
printf "display_errors = stderr\nlog_errors = 0\n" >"$quiet/messages.ini" && export PHP_INI_SCAN_DIR="${PHP_INI_SCAN_DIR-}:$quiet"
wp() (
  set -o pipefail
  { command wp "$@" 2>&1 >&3 3>&- | { sed -E "/^(PHP )?(Warning|Notice|Deprecated): .* on line [0-9]+\$/d" >&2 || :; }; } 3>&1
)
