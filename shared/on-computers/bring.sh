# shellcheck disable=SC2154 # the values are set before these commands
bring() {
  only=${only#./}
  only=${only%/}
  parts="website${only:+/$only}"
  receipt="$backup/.trellane-copy-receipt.json"
  bytes=0
  of=
  database=
  if [ ! "$undo$forget" ]; then
    [ -f "$receipt" ] && [ -e "$backup/$parts" ] || { echo "The backup holds no $parts. Nothing was changed." >&2; exit 1; }
    bytes=$(($(wc -c <"$receipt")))
    noted() { grep -o "\"$1\": *\"[^\"]*\"" "$receipt" | head -n 1 | cut -d \" -f 4; }
    asked=${asked:-$(noted capturedAt)}
    # By this Trellane knows which work on the website itself is undone.
    [ "$to" != . ] || of="TRELLANE_BACKUP=\"$(noted siteId) $(noted capturedAt) $([ "$only" ] && echo part || echo whole)\"; "
    database=$(sed -n "1,20s/^-- Host: *\(.*[^ ]\)  *Database: *\(.*\)/\2@\1/p" "$backup/database.sql" 2>/dev/null)
  fi
  {
    # A full disk here keeps the commands back, and the server would take what follows for them.
    cat <<"SERVER" || { echo "exit 1"; exit; }
. way-back/restore.sh
SERVER
    [ "$only" ] || set -- database.sql
    [ "$undo$forget" ] || { cat "$receipt"; COPYFILE_DISABLE=1 tar -cf - -C "$backup" "$parts" "$@"; }
  } | $server "TRELLANE_PUTS_BACK=1$([ "$forget" ] || echo " TRELLANE_BRINGS_BACK=1"); ${of}cd $to && bytes=$bytes only=$(printf %q "$only") undo=$(printf %q "$undo") forget=$(printf %q "$forget") reason=$(printf %q "$reason") meanwhile=$(printf %q "$meanwhile") own=$(printf %q "$own") asked=$(printf %q "${asked%%[.Z]*}") database=$(printf %q "$database") bash -s"
}

bring
