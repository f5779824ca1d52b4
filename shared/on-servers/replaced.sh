# In the folder $work of an account lies what its websites had before they were brought back from their backups: for a month,
# unless somebody wants it gone sooner.

# What the website or its host protects must not keep the next restore. FOLDERS
remove() {
  find "$@" -type d ! -perm -u+w -exec chmod u+w {} + 2>/dev/null || true
  rm -rf "$@" || echo "Not all of $* could be removed." >&2
}

# With a login of its own, as the website’s settings come and go. No name in a database may run a command here.
sql() {
  "$(command -v mariadb || command -v mysql)" --defaults-file="$login" --default-character-set=utf8mb4 --batch --raw \
    --binary-mode --local-infile=0 --skip-column-names --init-command="SET sql_mode = 0, foreign_key_checks = 0" "$@"
}

# Removes what was replaced, and its tables. FOLDER
forget() {
  login=$1/login
  [ ! -s "$1/tables" ] || cut -f 2 "$1/tables" | sed "s/.*/DROP VIEW IF EXISTS \`&\`; DROP TABLE IF EXISTS \`&\`;/" | sql --force 2>/dev/null || true
  remove "$1"
}

# What isn’t needed any more, while nobody brings a website back.
tidy() {
  local place
  for place in "$work"/replaced-*; do
    if [ -f "$place/done" ] || [ -d "$place/meanwhile" ]; then
      [ "$place" != "$work/${undo-}" ] && [ "$(find "$place" -maxdepth 0 -mtime +29)" ] || continue
    fi
    forget "$place"
  done
  remove "$work/new"
  rm -f "$work/room"
}
