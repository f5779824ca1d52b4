media="jpg jpeg jpe png gif webp avif heic bmp ico tif tiff mp3 m4a ogg oga wav flac aac mp4 m4v mov avi mkv webm ogv mpg mpeg wmv
  vtt srt pdf doc docx xls xlsx ppt pptx pps ppsx odt ods odp rtf txt csv woff woff2 ttf otf eot zip gz tar tgz rar 7z"
programs="php php3 php4 php5 php7 php8 phtml pht phps phar cgi pl py rb sh shtml asp aspx jsp htaccess"

# In small and capital letters alike: some servers run .PHP as well.
any_case() {
  for ((at = 0; at < ${#1}; at++)); do
    letter=${1:at:1}
    printf "[%s]" "$letter${letter^^}"
  done
}

. former-server.sh

. own-website.sh

. collations.sh

fetch() {
  set -euo pipefail
  cd ~/trellane-move
  [ ! -f target ] || [ "$(cat target)" = "$from to $to" ] ||
    { echo "$PWD belongs to another move, from $(cat target). Finish that one first. Nothing was changed." >&2; exit 1; }
  [ ! -f switched ] || { echo "The data was fetched for the last time on $(cat switched). Nothing was changed." >&2; exit 1; }
  eval "$quiet"
  echo "$identity" >identity
  ssh="ssh -F none -i key -p $port -o UserKnownHostsFile=identity -o HostKeyAlias=former-server -o BatchMode=yes"
  # Only folders that are there: a mistaken one would stand in the way of the right one.
  former "cd wp-content/uploads" >/dev/null
  prefix=$(cd "$to" && wp config get table_prefix | tail -n 1)
  echo "$from to $to" >target
  mkdir -p "$to/wp-content/uploads"
  # The list is kept to on this server, too: the former one may send what it was not asked for.
  {
    echo "- .*"
    for ending in $programs; do echo "- *.$(any_case "$ending").*"; done # photo.php.jpg runs on some servers
    echo "+ */"
    for ending in $media; do echo "+ *.$(any_case "$ending")"; done
    echo "- *"
  } >uploads
  rsync -rtzs --chmod=D755,F644 --prune-empty-dirs --filter="merge uploads" -e "$ssh" "$source:$from/wp-content/uploads/" received/
  rsync -rpt --prune-empty-dirs --filter="merge uploads" --link-dest="$PWD/received" received/ "$to/wp-content/uploads/"
  rsync -rns --ignore-existing --out-format="%n" -e "$ssh" "$source:$from/wp-content/uploads/" "$to/wp-content/uploads/" |
    grep -v "/\$" >left-behind || true
  others=$(former "wp db query \"SHOW TABLES\" --skip-column-names" | tables_of_others "$prefix")
  views=$(former "wp db query \"SHOW FULL TABLES\" --skip-column-names" | sed -n "s/	VIEW\$//p" | paste -sd , -)
  others=${others:+$others${views:+,}}$views
  ! former "mysqldump --help" 2>/dev/null | grep gtid-purged >/dev/null || options=--set-gtid-purged=OFF
  # By a file: whatever else the website prints there stays out of the data.
  (umask 077 && former "umask 077 && data=~/trellane-move/\$\$.sql && trap \"rm -f \$data\" EXIT &&
    wp db export \$data --single-transaction --quick --skip-triggers --default-character-set=utf8mb4 ${options-} ${others:+--exclude_tables=$(printf %q "$others")} >&2 && cat \$data" >new.sql)
  # As data alone: the client would also run commands that stand in it, and read files of this server.
  (cd "$to" && LC_ALL=C sed "$(wp db query "$NEWEST_COLLATION" | known_collations)" | wp db import - --binary-mode --local-infile=OFF) <new.sql
  # No plugin reads it before it is clean: some run the PHP that they find there. So nothing here loads WordPress.
  # Saved offers of updates can name a program of the attacker’s, which WordPress would install by itself.
  (cd "$to" && wp db query "UPDATE ${prefix}options SET option_value = \"a:0:{}\" WHERE option_name = \"active_plugins\";
    DELETE FROM ${prefix}options WHERE option_name REGEXP \"^_(site_)?transient_|^external_updates-\"")
  echo "$(wc -l <left-behind) files of the uploads were left behind. ~/trellane-move/left-behind names them."
  [ -z "$views" ] || echo "These are no tables, and were left behind, too: $views. One that WordPress misses showed another table, which needs its name."
}

fetch </dev/null
