for folder in "$destination"/transfer/attempt-*.unstarted; do
  [ -f "$folder/pid" ] && [ ! -f "$folder/exit" ] && ps -o command= -p "$(cat "$folder/pid")" &&
    echo "still running: $folder"
done
attempt=$(cat "$destination/transfer/download.attempt")
if [ -f "$attempt/exit" ]; then
  echo "ended with $(cat "$attempt/exit")"
  head -c 2000 "$attempt/err"
elif [ -f "$attempt/pid" ]; then
  ps -o command= -p "$(cat "$attempt/pid")" || {
    sleep 2 # its end is written a moment after the process has gone
    [ -f "$attempt/exit" ] && echo "ended with $(cat "$attempt/exit")" || echo interrupted
  }
else
  echo starting
fi
