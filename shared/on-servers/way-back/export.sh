# A login, as its settings have it, for the database’s own programs. LOGIN
for_client() {
  local name user password host
  { IFS= read -r name && IFS= read -r user && IFS= read -r password && IFS= read -r host; } <"$1" || return
  option() { set -- "$1" "${2//\\/\\\\}"; printf "%s=\"%s\"\n" "$1" "${2//\"/\\\"}"; }
  echo "[client]"
  option user "$user"
  option password "$password"
  option host "${host%%:*}"
  case $host in *:/*) option socket "${host#*:}" ;; *:*) option port "${host#*:}" ;; esac
  echo "[mysql]"
  option database "$name"
}

# What another account has made belongs to this one from now on, wherever its database lies. What MySQL notes for the
# copies of a server, only its administrator may import.
import() {
  LC_ALL=C sed -e "$(sql -e "$NEWEST_COLLATION" | known_collations)" -e "/^\(CREATE\|\/[*]!\)/s/DEFINER=\`[^\`]*\`@\`[^\`]*\`//" \
    -e "/^\(CREATE .*\|\/[*]![0-9]* \)VIEW /{s/\`${exported:- }\`[.]\(\`[^\`]*\`[.(]\)/\1/g;s/\(\(from\|join\) (*\)\`${exported:- }\`[.]/\1/gI}" \
    -e "s/^SET @@\(GLOBAL[.]GTID_PURGED\|SESSION[.]SQL_LOG_BIN\) *=/SET @unused =/" |
    sql "$@"
}

# The names of an export’s tables, or all of it but the tables in a list. [LIST]
export_without() {
  LC_ALL=C awk -v list="${1-}" "
    BEGIN { while (list && (getline name <list) > 0) left_out[name] }
    /^DELIMITER ;;/ { inside = 1 }
    /^DELIMITER ;\$/ { inside = 0 }
    /^-- Dumping (events|routines) / { skipped = 0 }
    !inside && /^(\/[*]![0-9]+ )?DROP [A-Z]+ IF EXISTS \`/ {
      split(\$0, part, \"\`\")
      is_table = part[1] ~ /DROP (TABLE|VIEW)/
      skipped = is_table && (part[2] in left_out)
      if (!list && is_table && !known[part[2]]++) print part[2]
    }
    list && !skipped
  " "$new/database.sql"
}
