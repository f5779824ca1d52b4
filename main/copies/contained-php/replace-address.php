<?php
// PHP's serialised values count the bytes of their texts, and within JSON the bytes that it stands for. The count is
// written anew around every text that changes.
function trellane_moved($value, $pairs) {
  $moved = '';
  $from = 0;
  for ($at = 0; preg_match('/s:(\d+):(\\\\?)"/', $value, $found, PREG_OFFSET_CAPTURE, $at); ) {
    [[$token, $start], [$length], [$slash]] = $found;
    $at = $start + strlen($token);
    $text = trellane_counted($value, $at, (int) $length, $slash);
    if ($text === null) continue;
    $new = trellane_moved($text, $pairs);
    $length = strlen($slash ? json_decode("\"$new\"") : $new);
    $moved .= strtr(substr($value, $from, $start - $from), $pairs) . "s:$length:$slash\"$new";
    $at = $from = $at + strlen($text);
  }
  return $moved . strtr(substr($value, $from), $pairs);
}

// The text of so many bytes that begins there, as it is written; nothing where only its beginning looks like one.
function trellane_counted($value, $begin, $length, $slash) {
  if (!$slash)
    return substr($value, $begin + $length, 2) === '";' ? substr($value, $begin, $length) : null;
  for ($end = $begin; ($end = strpos($value, '\\";', $end)) !== false; $end++) {
    $written = substr($value, $begin, $end - $begin);
    $text = json_decode("\"$written\"");
    if (!is_string($text) || strlen($text) < $length) continue;
    return strlen($text) === $length ? $written : null;
  }
  return null;
}

// Every text of the database, but the lasting names of posts, and what the database works out by itself. WordPress's own
// queries refuse foreign letters where one column of a table can't hold them, so these go past them.
function trellane_move_all($host, $pairs) {
  global $wpdb;
  $database = $wpdb->dbh;
  $quoted = fn($value) => "'" . $database->real_escape_string($value) . "'";
  $ask = function ($query) use ($database) {
    $answer = $database->query($query) ?: exit(1);
    return $answer === true ? [] : $answer->fetch_all(MYSQLI_ASSOC);
  };
  foreach ($ask("SHOW FULL TABLES WHERE Table_type = 'BASE TABLE'") as $listed) {
    $table = current($listed);
    $columns = $ask("SHOW COLUMNS FROM `$table`");
    $keys = array_column(array_filter($columns, fn($column) => $column['Key'] === 'PRI'), 'Field');
    foreach ($columns as $column) {
      $name = $column['Field'];
      if ($name === 'guid' || !preg_match('/char|text|json/i', $column['Type'])) continue;
      if (preg_match('/VIRTUAL|STORED|PERSISTENT/', $column['Extra'])) continue;
      $text = "CONVERT(`$table`.`$name` USING utf8mb4)";
      $holds = 'LOCATE(' . $quoted($host) . ", $text)";
      if (!$keys) {
        trellane_move_unkeyed($ask, $quoted, $pairs, $table, $name, $text, $holds);
        continue;
      }
      $known = '`' . implode('`,`', $keys) . '`';
      foreach ($ask("SELECT $known FROM `$table` WHERE $holds") as $row) {
        $is = fn($key, $value) => "`$key` = " . $quoted($value);
        $where = implode(' AND ', array_map($is, array_keys($row), $row));
        $old = $ask("SELECT `$name` FROM `$table` WHERE $where LIMIT 1")[0][$name] ?? '';
        $new = trellane_moved($old, $pairs);
        // A list of addresses may hold the new one already, by the other protocol.
        if ($new !== $old)
          $ask("UPDATE IGNORE `$table` SET `$name` = " . $quoted($new) . " WHERE $where");
      }
    }
  }
}

// Without a key the text itself tells the rows apart. All texts move at one go: the table would be read once for each of
// them otherwise.
function trellane_move_unkeyed($ask, $quoted, $pairs, $table, $name, $text, $holds) {
  $hash = "SHA2($text, 256)";
  $ask('CREATE TEMPORARY TABLE trellane_moved (hash CHAR(64) CHARACTER SET ascii PRIMARY KEY, moved LONGTEXT CHARACTER SET utf8mb4)');
  $old = "$text COLLATE utf8mb4_bin";
  foreach ($ask("SELECT DISTINCT $hash AS hash, $old AS old FROM `$table` WHERE $holds") as $row) {
    $new = trellane_moved($row['old'], $pairs);
    if ($new !== $row['old'])
      $ask("INSERT INTO trellane_moved VALUES ('$row[hash]', " . $quoted($new) . ')');
  }
  $ask("UPDATE IGNORE `$table` JOIN trellane_moved ON hash = CONVERT($hash USING ascii) SET `$table`.`$name` = moved");
  $ask('DROP TEMPORARY TABLE trellane_moved');
}
