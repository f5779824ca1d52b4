# Only the first page of a website says that a WordPress in a subfolder is its own, and that page may be broken. So does a backup
# that holds the settings there, as backups leave out other websites. RECEIPT
held_websites() {
  ! grep -qs "\"others\":" "$1" || { grep -o "\"website/[^\"]*/wp-config[.]php\"" "$1" || true; } | sed "s|\"website/\(.*\)/wp-config.php\"|\1|"
}

other_websites_beside() { other_websites | { grep -vxF -f <(held_websites "$1") || true; }; }

# In which folder below this one its own WordPress has its settings, if in any. RECEIPT
own_wordpress() {
  local place
  place=$(own_settings)
  place=${place%/wp-config.php}
  case $place in "$(pwd -P)"/*) echo "${place#"$(pwd -P)/"}" && return ;; esac
  [ ! -f wp-load.php ] || return 0
  while IFS= read -r place; do
    [ ! -f "$place/wp-load.php" ] || { echo "$place"; return; }
  done < <(held_websites "$1")
}

# Whether the website in $to has settings here: those of one above are found, too.
has_settings() {
  case $(own_settings) in "") return 1 ;; "$to"/*) ;; *) [ -f wp-load.php ] ;; esac
}

# Whatever the scheme, and with or without "www.". ADDRESS ADDRESS
is_same() {
  local one=${1#*//} other=${2#*//}
  one=${one#www.} other=${other#www.}
  [ "${one%/}" = "${other%/}" ]
}
