login=~/trellane-move/database
export PHP_INI_SCAN_DIR=:$HOME/trellane-move/php
# Whoever broke in may know this server already, and still knows what opens the data. Until all is clean, nobody can sign in
# here, send anything or set WordPress up.
cd "$to" && mkdir -p wp-content/mu-plugins && cat ~/trellane-move/rehearsal.php - >wp-content/mu-plugins/rehearsal.php <<"PHP" || exit 1
if ( "cli" !== PHP_SAPI && ( "GET" !== $_SERVER["REQUEST_METHOD"] || isset( $_GET["_method"] ) ) ) {
	http_response_code( 503 );
	exit;
}
PHP
# WP-CLI repeats the whole command with the password in it, which nobody may read.
wp core download --version="$version" --skip-content &&
  sed -n 3p "$login" | wp config create --dbname="$(sed -n 1p "$login")" --dbuser="$(sed -n 2p "$login")" \
    --dbhost="$(sed -n 4p "$login")" --dbprefix="$prefix" --prompt=dbpass >/dev/null &&
  [ -z "$(wp db query "SHOW TABLES" --skip-column-names)" ] &&
  [ "$(wp db query "SELECT COUNT(*) FROM information_schema.schemata
    WHERE schema_name NOT IN (\"information_schema\", \"performance_schema\")" --skip-column-names)" = 1 ] ||
  { echo "No clean website is ready. Its database must be empty, and the only one that its login reaches: name another, and remove wp-config.php." >&2; exit 1; }
