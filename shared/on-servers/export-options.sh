options=--default-character-set=utf8mb4
! wp db query "SELECT COUNT(*) FROM information_schema.routines WHERE routine_schema = DATABASE() AND routine_definition IS NULL" --skip-column-names 2>/dev/null | grep -x 0 >/dev/null || options="$options --routines"
! wp db query "SHOW EVENTS" >/dev/null 2>&1 || options="$options --events"
! mysqldump --help 2>/dev/null | grep gtid-purged >/dev/null || options="$options --set-gtid-purged=OFF"
