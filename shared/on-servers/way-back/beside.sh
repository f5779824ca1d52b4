# What is exchanged waits on the disk of its place, from where a move copies nothing, and where no visitor finds it: what is
# to come ("new"), and what was there ("former"). PLACE WHICH
beside() { echo "${1%/*}/$hidden/$2/${1##*/}"; }
hide() {
  local folder=${1%/*}/$hidden
  [ -d "$folder" ] || (umask 077 && mkdir "$folder" "$folder/new" "$folder/former" && echo "Require all denied" >"$folder/.htaccess")
}

# Nothing of that stays, wherever it was cut off.
unhide() {
  local folder
  { cat "$kept/aside"; cut -f 2 "$kept/come"; echo "$to/"; } | sed "s|/[^/]*\$||" | sort -u | while IFS= read -r folder; do
    [ ! -d "$folder/$hidden" ] || remove "$folder/$hidden"
  done
}

# Whether each disk has room for what comes while it still holds what was there, and some to spare.
has_room_beside() {
  local from place
  while IFS="	" read -r from place; do
    [ ! -d "${place%/*}/" ] || same_disk "$from" "${place%/*}/" || echo "$(df -Pk "${place%/*}/" | awk "END { print \$1 \"\t\" \$4 }")	$(du -sk -- "$from" | cut -f 1)"
  done <"$kept/come" | awk -F "\t" "
    { free[\$1] = \$2; needs[\$1] += \$3 }
    END { for (disk in needs) if (free[disk] < needs[disk] * 1.05 + 51200) exit 1 }
  "
}

# From another disk everything is copied before the website is closed. Without room for that it comes afterwards.
lay_beside() {
  local from place
  hidden=.trellane-$(od -An -N 16 -tx1 /dev/urandom | tr -d " \n")
  echo "$hidden" >"$kept/hidden"
  has_room_beside || return 0
  while IFS="	" read -r from place; do
    if [ -d "${place%/*}/" ] && ! same_disk "$from" "${place%/*}/"; then
      hide "$place"
      cp -aT -- "$from" "$(beside "$place" new)" || { unhide; return 0; }
      from=$(beside "$place" new)
    fi
    printf "%s\t%s\n" "$from" "$place"
  done <"$kept/come" >"$kept/near"
  mv "$kept/near" "$kept/come"
  touch "$kept/is-near"
}

# What the website had lies with the rest of what is replaced, once it is open again.
carry_away() {
  local place
  while IFS= read -r place; do
    [ ! -d "${place%/*}/$hidden" ] || ! there "$(beside "$place" former)" || put "$(beside "$place" former)" "$kept$place" || return
  done <"$kept/aside"
  settle || return
  unhide
}
