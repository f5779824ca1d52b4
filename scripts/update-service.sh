#!/usr/bin/env bash
# Updates the service that docs/service.md sets up. The next build is made beside the running one and takes its place
# once it is whole. Its instances are restarted one after another; where one does not work with it, the former build returns.
set -euo pipefail
umask 022

here=$(cd "$(dirname "$0")/.." && pwd -P)
next=$here-next
former=$here-former
# In a build that took its place and has not proved itself yet.
unproven="unproven-update"
# Some seconds: the first start of a new build may have much to change in the database.
patience=${TRELLANE_UPDATE_PATIENCE:-300}

exec 9> "$here.lock"
flock -n 9 || { echo 'Another update is under way.' >&2; exit 1; }

# Done again, it undoes itself.
swap() {
  mv --exchange -T "$next" "$here" 2> /dev/null && return
  # Older systems can't do it at once.
  mv -T "$here" "$next.swap" && mv -T "$next" "$here" && mv -T "$next.swap" "$next"
}

# Another program that has taken the port may answer there, too.
answers() {
  [[ $(ss -Hltnp "sport = :$2") == *"pid=$(told "$1" MainPID),"* ]] &&
    node -e 'fetch(`http://127.0.0.1:${process.argv[1]}/health`).then(({ ok }) => process.exit(ok ? 0 : 1), () => process.exit(1))' "$2"
}

told() { systemctl show --value -p "$2" "$1"; }

# Fails where the instance does not work afterwards.
restart() {
  local port=${1#*@} before end=$((SECONDS + patience))
  port=${port%.service}
  systemctl restart "$1" || return 1
  before=$(told "$1" NRestarts)
  until answers "$1" "$port"; do
    # One that ends at its start is started again and again.
    if [ "$(told "$1" NRestarts)" != "$before" ] || [ $SECONDS -ge $end ]; then return 1; fi
    sleep 1
  done
}

restarted=()
undo() {
  trap '' EXIT HUP INT TERM PIPE
  set +e
  if [ -e "$here/$unproven" ]; then
    echo 'The new build does not work here. The former one returns.' >&2
    swap
    for instance in "${restarted[@]}"; do restart "$instance"; done
  fi
  # On a full disk, the database could not go on beside it.
  if [ -d "$here" ] && [ ! -e "$here/$unproven" ]; then rm -rf "$next"; fi
  echo 'Not updated. The service goes on as before.' >&2
  exit 1
}
trap undo EXIT
trap 'exit 1' HUP INT TERM PIPE

# What a former try has left, whose machine or shell was ended.
if [ -d "$next.swap" ]; then rm -rf "$next" && mv -T "$next.swap" "$next"; fi
if [ -e "$here/$unproven" ] && [ -d "$next" ]; then swap; fi
rm -rf "$next"

mapfile -t instances < <(
  systemctl list-units --plain --no-legend --state=active,activating 'trellane@*' | cut -d' ' -f1
)
[ ${#instances[@]} -gt 0 ] || { echo 'No instance of the service runs here.' >&2; exit 1; }

cp -a "$here" "$next"
cd "$next"
# A team may have changed the program, too.
git pull --no-rebase --no-edit
npm ci
npm run build
touch "$unproven"

swap
for instance in "${instances[@]}"; do
  # The last one to be restarted is the first one to go back.
  restarted=("$instance" "${restarted[@]}")
  restart "$instance"
done

trap - EXIT
rm "$here/$unproven"
rm -rf "$former"
mv -T "$next" "$former"
echo 'The service runs the new build.'
