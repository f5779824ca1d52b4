# Orders that a restore has replaced come back under their numbers, as they were then: with their items, payments and notes, their
# subscriptions, and customers who had registered. What they have used up of a coupon stays used. No plugin notices it, so nobody is
# written to or charged.
return_orders() {
  local orders items notes coupons people sold name prefix
  kept=$work/$undo
  login=$kept/login
  prefix=$(own_prefix)
  # What a table was called, and what it is called now.
  former() { sed -n "s/^$prefix$1	//p" "$kept/tables"; }
  # Not as an argument, and not cut off: there may be thousands of numbers.
  ask() { sql <<<"SET group_concat_max_len = 1000000000; $1"; }
  numbers() { ask "SELECT IFNULL(GROUP_CONCAT($1 ORDER BY $1), 0) FROM $2"; }
  # TABLE, COLUMN, NUMBERS
  rows() {
    local columns from
    from=$(former "$1")
    [ "$from" ] || return 0
    columns=$(ask "SELECT GROUP_CONCAT(\"\`\", column_name, \"\`\") FROM information_schema.columns one JOIN information_schema.columns other USING (table_schema, column_name)
      WHERE table_schema = DATABASE() AND one.table_name = \"$from\" AND other.table_name = \"$prefix$1\"")
    echo "DELETE FROM $prefix$1 WHERE $2 IN ($3); INSERT INTO $prefix$1 ($columns) SELECT $columns FROM $from WHERE $2 IN ($3);"
  }
  [ "$(former posts)" ] && [ "$(former woocommerce_order_items)" ] || stop "$kept has no orders."

  # A newer shop has a table for them, and in each one’s former place what stands for it. What was paid since the backup, the shop
  # may have cancelled as unpaid once it was back.
  paid() { echo "one.$1 = \"wc-cancelled\" AND was.ID IN (SELECT $2 FROM $(former "$3") WHERE $4) AND was.ID NOT IN (SELECT $2 FROM $prefix$3 WHERE $4)"; }
  orders=$(numbers id "(SELECT was.ID AS id FROM $(former posts) was LEFT JOIN ${prefix}posts one USING (ID) WHERE was.post_type REGEXP \"^shop_(order|subscription)\"
      AND (one.ID IS NULL OR one.post_type = was.post_type AND (one.post_modified_gmt < was.post_modified_gmt OR $(paid post_status post_id postmeta "meta_key = \"_date_paid\" AND meta_value")))
    $([ ! "$(former wc_orders)" ] || echo "UNION SELECT was.id FROM $(former wc_orders) was JOIN ${prefix}wc_orders one USING (id)
      WHERE one.date_updated_gmt < was.date_updated_gmt OR $(paid status order_id wc_order_operational_data date_paid_gmt)")) lost")
  [ "$orders" != 0 ] || { echo "No order is missing."; return; }
  items=$(numbers order_item_id "$(former woocommerce_order_items) WHERE order_id IN ($orders)")
  notes=$(numbers comment_ID "$(former comments) WHERE comment_post_ID IN ($orders)")
  coupons=$(numbers was.ID "$(former posts) was JOIN ${prefix}posts one USING (ID) WHERE one.post_type = \"shop_coupon\"
    AND BINARY LOWER(was.post_title) IN (SELECT BINARY LOWER(order_item_name) FROM $(former woocommerce_order_items) WHERE order_item_type = \"coupon\" AND order_id IN ($orders))")
  people=$(numbers was.ID "$(former users) was JOIN $(former usermeta) role ON role.user_id = was.ID AND role.meta_key = \"${prefix}capabilities\"
    WHERE role.meta_value REGEXP \"^a:1:.s:[0-9]+:.(customer|subscriber).;b:1;.\$\" AND was.ID NOT IN (SELECT ID FROM ${prefix}users) AND user_email NOT IN (SELECT user_email FROM ${prefix}users)")
  # Also by orders that were paid or cancelled since.
  sold=$(ask "SELECT GROUP_CONCAT(id, \" => \", pieces) FROM (
    SELECT IF(variation.meta_value > 0, variation.meta_value, product.meta_value) + 0 AS id, SUM(IFNULL(was.meta_value, 0) - IFNULL(one.meta_value, 0)) AS pieces FROM $(former woocommerce_order_itemmeta) product
      LEFT JOIN $(former woocommerce_order_itemmeta) variation ON variation.order_item_id = product.order_item_id AND variation.meta_key = \"_variation_id\"
      LEFT JOIN $(former woocommerce_order_itemmeta) was ON was.order_item_id = product.order_item_id AND was.meta_key = \"_reduced_stock\"
      LEFT JOIN ${prefix}woocommerce_order_itemmeta one ON one.order_item_id = product.order_item_id AND one.meta_key = \"_reduced_stock\"
      WHERE product.meta_key = \"_product_id\" AND product.order_item_id IN ($items) GROUP BY 1 HAVING pieces != 0) sold")
  # None of it happens where a part fails.
  {
    echo "START TRANSACTION;"
    rows posts ID "$orders"
    rows postmeta post_id "$orders"
    rows postmeta "meta_key IN (\"usage_count\", \"_used_by\") AND post_id" "$coupons"
    rows comments comment_post_ID "$orders"
    rows commentmeta comment_id "$notes"
    rows woocommerce_order_itemmeta order_item_id "$items"
    rows wc_orders id "$orders"
    for name in $(sql -e "SELECT table_name FROM information_schema.columns WHERE table_schema = DATABASE() AND column_name = \"order_id\"" | sed -n "s/^$prefix\(wc_\|woocommerce_\)/\1/p"); do
      rows "$name" order_id "$orders"
    done
    rows users ID "$people"
    rows usermeta user_id "$people"
    echo "COMMIT;"
  } >"$new/orders.sql"
  trap "" HUP INT TERM PIPE # what was sold leaves the stock, too
  sql <"$new/orders.sql" || stop "The orders could not be brought back."
  set +e
  touch "$kept/orders"
  wp cache flush >/dev/null
  [ "$sold" = NULL ] || wp eval "foreach ( array( $sold ) as \$id => \$pieces ) wc_update_product_stock( \$id, \$pieces, \"decrease\" );" ||
    echo "Take off the stock of these products what was sold: $sold."
  echo "These orders are as they were: ${orders//,/ }."
  name_unpaid || true
}
