# A lasting cache keeps a website’s data beside its database, under names that a copy has taken along: whatever is switched
# off or renamed in the copy would be so on the live website. A copy goes without one, and has names of its own, as its
# host or a plugin may bring the cache back. Run in the copy’s folder, before any wp there.
own_cache() {
  local own settings=wp-config.php text
  if [ -e wp-content/object-cache.php ]; then
    touch wp-content/.shared-cache # until the live website’s cache was emptied
    rm wp-content/object-cache.php
  fi
  rm -f wp-content/advanced-cache.php
  own=copy-$(pwd -P | cksum | cut -d " " -f 1):
  [ -f "$settings" ] || [ -f ../wp-settings.php ] || settings=../wp-config.php
  ! grep -qF "$own" "$settings" || return 0
  # The live website’s names stay in their place, which may be a condition or several lines, and count no more.
  text=$(sed -e "s/^[[:space:]]*define([^A-Z]*\(WP_CACHE_KEY_SALT\|WP_REDIS_PREFIX\)[^A-Z]/defined( \"\1\" ) || &/" \
    -e "1s/^<[?]php/&\ndefine( \"WP_CACHE_KEY_SALT\", \"$own\" );\ndefine( \"WP_REDIS_PREFIX\", \"$own\" );\n/" "$settings") &&
    printf "%s\n" "$text" >"$settings" && grep -qF "$own" "$settings"
}
