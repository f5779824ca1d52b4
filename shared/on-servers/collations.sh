# MariaDB has none of MySQL 8’s newest collations, and refuses an export that names one. Reads what the database answers to
# this question, and prints what sed has to change in the export.
# shellcheck disable=SC2089 # quotes of SQL
NEWEST_COLLATION="SHOW COLLATION LIKE \"utf8mb4_0900_ai_ci\""
known_collations() {
  grep -q 0900 ||
    echo "/^INSERT /!{s/utf8mb4_[a-z_]*0900_\(as_cs\|bin\)/utf8mb4_bin/g;s/utf8mb4_[a-z_]*0900_a[is]_ci/utf8mb4_unicode_520_ci/g}"
}
