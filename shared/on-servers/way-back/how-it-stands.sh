# Says how the website in this folder stands that a command was to bring back from its backup: "back" or as "before", where it
# may have been closed already ("shut"), and "untouched" where nothing was changed yet. While the command keeps it closed that
# is "underWay". What it has left half done is put back now: "puttingBack" goes on by itself, and "closed" has failed, for want
# of room on a "full" disk. COMMAND
shopt -s nullglob
work=~/trellane-restore
kept=$work/$(cat "$work/under-way" 2>/dev/null)
is_closed() { grep -qs "// ${kept##*/}\$" .maintenance; }
is_under_way() { [ -f "$work/under-way" ] && [ "$(cat "$kept/website" 2>/dev/null)" = "$(pwd -P)" ]; }
is_half_done() { is_under_way && { [ ! -f "$kept/done" ] || is_closed; }; }
has_room() { head -c 65536 /dev/zero 2>/dev/null >"$1/.trellane-room"; }

if is_under_way && flock -n "$work/lock" true; then
  # The end of this command must not end it.
  env -u TRELLANE_CHANNEL setsid bash "$work/put-back" </dev/null >/dev/null 2>&1 &
  for _ in {1..40}; do is_half_done && kill -0 $! 2>/dev/null || break; sleep 0.5; done
  if is_half_done && flock -n "$work/lock" true; then
    state=closed
    for place in "$work" .; do
      has_room "$place" || state=full
      rm -f "$place/.trellane-room"
    done
    echo "$state"
    exit
  fi
  if is_half_done; then echo puttingBack; exit; fi
elif is_half_done; then
  is_closed && echo underWay || echo open
  exit
fi
if [ "$1" ] && grep -qsxF "$1" "$work"/replaced-*/done; then echo back; elif [ -f .maintenance ]; then echo shut; elif grep -qsxF "$1" "$work/begun"; then echo before; else echo untouched; fi
