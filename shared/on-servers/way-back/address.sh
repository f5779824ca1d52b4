# Its address now, also where only the login of its backup still opens the database, in which nothing has come yet.
address_now() {
  now own_address home | grep . || sql -e "SELECT option_value FROM \`$(own_prefix)options\` WHERE option_name = \"home\"" 2>/dev/null || true
}

# A website may have moved since its backup, or somebody has broken in: only a person can say which address is right. ADDRESS BEFORE
name_addresses() {
  local then siteurl name core= fixed=
  then=$(own_address home)
  case ${1%/} in "" | "${then%/}") return ;; esac
  siteurl=$(own_address siteurl)
  case $siteurl in "$then"/*) core=${siteurl#"$then"} ;; esac
  # What the settings say counts more than the database.
  for name in WP_HOME WP_SITEURL; do ! wp config get "$name" >/dev/null 2>&1 || fixed="$fixed $name"; done
  php -- "$1" "$then" "$core" "$fixed" "$kept/came" <<"PHP"
<?php
list( , $before, $then, $core, $fixed, $tables ) = $argv;
$before = rtrim( $before, "/" );
$host   = preg_replace( "~^https?://|/+$~", "", $then );
$word   = function ( $text ) {
	return "\x27" . str_replace( "\x27", "\x27\\\x27\x27", $text ) . "\x27";
};
// An address also stands in JSON, or without its scheme, and others may begin with it.
$former = "(?:https?:|(?<!:))(//|\\\\/\\\\/)" . str_replace( "/", "\\\\?/", preg_quote( $host ) ) . "(?![\\w-]|\\.\\w)";
$now    = str_replace( "://", ":\${1}", addcslashes( $before, "\\\$" ) );
$sets   = "";
foreach ( array_filter( explode( " ", $fixed ) ) as $name ) {
	$sets .= "wp config set $name {$word( "WP_HOME" === $name ? $before : $before . $core )} && ";
}
echo "Before, its address was $before, and now it is $then again, as in the backup. Only a person can say which is right. Run in its folder, this leads to $before:\n",
	$sets . "wp search-replace {$word( $former )} {$word( $now )} \$(cat {$word( $tables )}) --regex --skip-plugins --skip-themes && wp cache flush\n",
	false === strpos( stripslashes( (string) @file_get_contents( ".htaccess" ) ), $host ) ? "" : "First look into .htaccess, which names $host, too: otherwise visitors may be led to and fro for ever.\n";
PHP
}
