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

// Every text of the database, but the lasting names of posts, and what the database works out by itself.
function trellane_move_all($host, $pairs) {
  global $wpdb;
  $like = '%' . $wpdb->esc_like($host) . '%';
  foreach ($wpdb->get_col("SHOW FULL TABLES WHERE Table_type = 'BASE TABLE'") as $table) {
    $columns = $wpdb->get_results("SHOW COLUMNS FROM `$table`");
    $keys = array_column(array_filter($columns, fn($column) => $column->Key === 'PRI'), 'Field');
    foreach ($columns as $column) {
      $name = $column->Field;
      if ($name === 'guid' || !preg_match('/char|text|json/i', $column->Type)) continue;
      if (preg_match('/VIRTUAL|STORED|PERSISTENT/', $column->Extra)) continue;
      $known = '`' . implode('`,`', $keys ?: [$name]) . '`';
      $rows = $wpdb->get_results(
        $wpdb->prepare("SELECT DISTINCT $known FROM `$table` WHERE `$name` LIKE %s", $like),
        ARRAY_A
      );
      foreach ($rows as $row) {
        $where = implode(' AND ', array_map(fn($key) => "`$key` = %s", array_keys($row)));
        $where = $wpdb->prepare($where, array_values($row));
        $old = (string) $wpdb->get_var("SELECT `$name` FROM `$table` WHERE $where LIMIT 1");
        $new = trellane_moved($old, $pairs);
        if ($new === $old) continue;
        $set = $wpdb->prepare("`$name` = %s", $new);
        // A list of addresses may hold the new one already, by the other protocol.
        if ($wpdb->query("UPDATE IGNORE `$table` SET $set WHERE $where") === false) exit(1);
      }
    }
  }
}
