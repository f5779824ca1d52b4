# What lies in this website’s folder and belongs to others: each WordPress with settings of its own, but for the one that
# this website runs from.
other_websites() {
  local settings place
  settings=$(wp config path 2>/dev/null | tail -n 1) || settings=
  { find . -mindepth 2 -name wp-load.php 2>/dev/null || true; } | while IFS= read -r place; do
    place=${place%/wp-load.php}
    if [ -f "$place/wp-config.php" ] && ! [ "$place/wp-config.php" -ef "$settings" ] &&
      ! grep -qsF "${place#.}/wp-blog-header.php" index.php; then
      echo "${place#./}"
    fi
  done
}

# Reads the names of a database’s tables, and says before each whose it is: "own", "other", "free" where no website’s prefix
# names it, or "aside" where it was replaced by a backup. A prefix is one that has usermeta and postmeta, and the longest
# counts. PREFIX
whose_tables() {
  awk -v own="$1" "
    { names[NR] = \$0; known[\$0] }
    END {
      prefixes[own]
      # Without users of its own it has those of another one.
      if ((own \"usermeta\") in known) for (name in known) {
        prefix = substr(name, 1, length(name) - 8)
        if (name == prefix \"usermeta\" && (prefix \"postmeta\") in known) prefixes[prefix]
      }
      for (at = 1; at <= NR; at++) {
        whose = \"free\"
        longest = -1
        for (prefix in prefixes)
          if (substr(names[at], 1, length(prefix)) == prefix && length(prefix) > longest) {
            longest = length(prefix)
            whose = prefix == own ? \"own\" : \"other\"
          }
        if (names[at] ~ /^replaced_[0-9]+_[0-9]+\$/) whose = \"aside\"
        print whose \"\\t\" names[at]
      }
    }"
}

# Of these names those that belong to others, with commas between them. PREFIX
tables_of_others() { whose_tables "$1" | sed -n "s/^\(other\|aside\)	//p" | paste -sd , -; }

# The same of the database that this website has.
other_tables() {
  local prefix
  prefix=$(wp config get table_prefix 2>/dev/null) || return 0
  wp db query "SHOW TABLES" --skip-column-names 2>/dev/null | tables_of_others "$prefix"
}

# As find does, without the places in $others. PLACE EXPRESSION
find_own() {
  local at place
  at=$1
  shift
  while IFS= read -r place; do
    [ -z "$place" ] || set -- -path "./$place" -prune -o "$@"
  done <<OTHERS
$others
OTHERS
  find -H "$at" "$@"
}
