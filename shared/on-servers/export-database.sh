# PHP’s messages would stand in the export, and so would what the settings print. They are kept away for this one command.
trap "exit 1" HUP INT TERM PIPE
{ helpers=$(mktemp -d) && trap "rm -r \"\$helpers\"" EXIT &&
  printf "display_errors = 0\nlog_errors = 0\n" >"$helpers/messages.ini"; } 2>/dev/null &&
  export PHP_INI_SCAN_DIR="${PHP_INI_SCAN_DIR-}:$helpers"
. export-options.sh
# The server’s own checksum comes beside the messages.
mkfifo "$helpers/sum"
{ sha256sum 2>/dev/null || cat >/dev/null; } <"$helpers/sum" >&2 &
# shellcheck disable=SC2086 # several options
wp db export - --single-transaction --quick $options ${others:+"--exclude_tables=$others"} |
  LC_ALL=C sed -n "/^[-/][-*]/,\$p" | tee "$helpers/sum"
ended=${PIPESTATUS[0]}
wait
exit "$ended"
