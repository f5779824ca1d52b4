# But for what somebody else has closed.
open_again() {
  if grep -qs "// ${kept##*/}\$" "$to/.maintenance"; then
    [ -f "$kept/closed" ] && [ ! -f "$kept/done" ] && mv "$kept/closed" "$to/.maintenance" || rm "$to/.maintenance"
  fi
  rm "$work/under-way"
}

# From wherever it was cut off.
put_back() {
  local from place
  kept=$work/$(cat "$work/under-way")
  login=$kept/login
  to=$(cat "$kept/website")
  if [ -f "$kept/done" ]; then
    open_again
    echo "$to is back, and open." >&2
    return
  fi
  if [ -f "$kept/arriving" ]; then
    while IFS="	" read -r from place; do
      remove "$place$half"
      ! there "$place" || put "$place" "$from" || return
    done <"$kept/come"
    rm "$kept/arriving"
  fi
  while IFS= read -r place; do
    remove "$place$half"
    ! there "$kept$place" || put "$kept$place" "$place" || return
  done < <(tac "$kept/aside")
  [ ! -f "$kept/replacing" ] || put_tables_back || return
  open_again
  [ -d "$kept/meanwhile" ] || remove "$kept"
  echo "$to is as it was before, and open." >&2
}

# However it ends, the website is open.
finish() {
  set +e
  trap "" HUP INT TERM PIPE
  [ ! -f "$work/under-way" ] || put_back ||
    echo "$to is closed, since only a part of it is back. Mend what is said above and run: bash $work/put-back" >&2
  [ -f "$work/under-way" ] || remove "$new"
}
