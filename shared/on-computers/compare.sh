# shellcheck disable=SC2154 # the values are set before these commands
compare() {
  # A shop’s payments that are due wait in a table of this name.
  queue=$(LC_ALL=C grep -saom 1 "^CREATE TABLE \`[A-Za-z0-9_]*actionscheduler_actions\`" "$backup/database.sql" | cut -d "\`" -f 2)
  {
    # A full disk here keeps the commands back, and the server would take what follows for them.
    cat <<"SERVER" || { echo "exit 1"; exit; }
. way-back/changed-since.sh
SERVER
    shopt -s nullglob
    cd "$backup" && COPYFILE_DISABLE=1 tar -cf - .trellane-copy-receipt.json website/{,*/}wp-confi[g].php
  } | $server "cd $to && queue=$queue bash -s"
}

compare
