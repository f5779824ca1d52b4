# But for what somebody else has closed. A lasting cache would show, and write, what the other database held.
open_again() {
  local place
  [ "$only" ] || (cd "$to" && wp cache flush --skip-plugins --skip-themes) >/dev/null 2>&1 ||
    echo "No cache could be emptied: visitors may still see what was there before." >&2
  if grep -qs "// ${kept##*/}\$" "$to/.maintenance"; then
    [ -f "$kept/closed" ] && [ ! -f "$kept/done" ] && mv "$kept/closed" "$to/.maintenance" || rm "$to/.maintenance"
  fi
  for place in "$to"/{*,*/*}/.maintenance; do [ -e "$place" ] || rm "$place"; done # a link to it
}

# From wherever it was cut off. On a full disk, too: what was uploaded goes first, and then nothing has to be written. What
# an undo brings back was not uploaded, and is the only copy.
put_back() {
  local from place came=()
  waiting=()
  kept=$work/$(cat "$work/under-way")
  login=$kept/login
  to=$(cat "$kept/website")
  only=$(cat "$kept/only")
  hidden=$(cat "$kept/hidden" 2>/dev/null || echo .trellane-nothing)
  if [ -f "$kept/done" ]; then
    open_again
    echo "$to is back, and open." >&2
    carry_away && rm "$work/under-way"
    return
  fi
  remove "$work/new"
  if [ -f "$kept/arriving" ]; then
    while IFS="	" read -r from place; do
      ! is_door "$place" || continue
      ! there "$place$half" || remove "$place$half"
      there "$place" || continue
      case $from in
        "$work/new/"* | *"/$hidden/new/"*) came+=("$place") ;;
        *) put "$place" "$from" || return ;;
      esac
      [ ${#came[@]} -lt 200 ] || { remove "${came[@]}" && came=(); }
    done <"$kept/come"
    [ ${#came[@]} = 0 ] || remove "${came[@]}"
    settle || return
    rm "$kept/arriving"
  fi
  while IFS= read -r place; do
    ! is_door "$place" || continue
    ! there "$place$half" || remove "$place$half"
    ! there "$kept$place" || put "$kept$place" "$place" || return
    [ ! -d "${place%/*}/$hidden" ] || ! there "$(beside "$place" former)" || put "$(beside "$place" former)" "$place" || return
  done < <(tac "$kept/aside")
  settle || return
  put_doors_back || return
  [ ! -f "$kept/replacing" ] || put_tables_back || return
  open_again
  unhide
  rm "$work/under-way"
  [ -d "$kept/meanwhile" ] || remove "$kept"
  echo "$to is as it was before, and open." >&2
}

# However it ends, the website is open.
finish() {
  set +e
  trap "" HUP INT TERM PIPE
  [ ! -f "$work/under-way" ] || put_back || [ -f "$kept/done" ] ||
    echo "$to is closed, since only a part of it is back. Mend what is said above and run: bash $work/put-back" >&2
  [ -f "$work/under-way" ] || remove "$new"
}
