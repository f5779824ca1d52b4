find "$destination/website" -type l -delete
umask 077
attempt=$(mktemp -d "$destination/transfer/attempt-XXXXXX") &&
  echo "$attempt" >"$destination/transfer/download.attempt" &&
  cp .trellane/ssh-config "$attempt/ssh-config" &&
  cat >"$attempt/run.sh" <<"END"
attempt=$1 destination=$2
# A worker that wakes up after its turn finds another connection, and does nothing.
cmp -s .trellane/ssh-config "$attempt/ssh-config" || exit
(
  sh -c "echo \$PPID" >"$attempt/pid.part" && mv "$attempt/pid.part" "$attempt/pid" &&
    cd "$attempt" &&
    exec rsync -aqr --no-links --partial --checksum --exclude-from="$destination/transfer/others.txt" \
      --files-from="$destination/transfer/folders.txt" \
      -e "ssh -F ssh-config" trellane-site:./ "$destination/website/" 2>err
)
echo $? >"$attempt/exit.part" && mv "$attempt/exit.part" "$attempt/exit"
END
set -m
sh "$attempt/run.sh" "$attempt" "$destination" </dev/null >/dev/null 2>&1 &
