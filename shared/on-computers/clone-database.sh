umask 077
part="$destination/transfer/database.sql"
errors="$destination/transfer/database.err"
site() { ssh -F .trellane/ssh-config trellane-site -- "$1" 2>"$errors"; }
site "bash <<\"END\"
. trellane/other-tables.sh
END
" >"$destination/source-other-tables.txt"
# For the shell there, which would run what stands in a name.
others=$(sed "s/[\\\"\$\`]/\\\\&/g" "$destination/source-other-tables.txt")
site "wp db query \"SHOW TABLES\" --skip-column-names --table 2>/dev/null ||
  wp db tables --all-tables --skip-plugins --skip-themes" >"$destination/source-tables.txt" &&
  site "others=\"$others\" bash <<\"END\"
. trellane/export-database.sh
END
" >"$part" &&
  sed -n "s/^\([0-9a-f]\{64\}\)  -\$/\1/p" "$errors" >"$destination/source-database.sha256" &&
  [ -s "$part" ] && ! grep -qv "^[0-9a-f]\{64\}  -\$" "$errors" && mv "$part" "$destination/database.sql" &&
  echo "The database is here." || head -c 2000 "$errors"
