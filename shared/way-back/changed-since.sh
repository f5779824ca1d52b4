. own-website.sh
. way-back/held.sh
. way-back/unread.sh

since=$(grep -o "\"capturedAt\": *\"[^.Z]*" "$RECEIPT" | head -n 1 | cut -d "\"" -f 4)
wordpress=$(own_wordpress "$RECEIPT")
{ unread; cat <<"PHP"; } | OTHERS=$(other_websites_beside "$RECEIPT") php
$receipt   = json_decode( file_get_contents( getenv( "RECEIPT" ) ), true );
unlink( getenv( "RECEIPT" ) );
$others    = array_fill_keys( array_filter( explode( "\n", getenv( "OTHERS" ) ) ), true );
$then      = array_filter(
	array_column( $receipt["files"], "sha256", "path" ),
	function ( $path ) use ( $others ) {
		while ( "." !== $path && ! isset( $others[ substr( $path, 8 ) ] ) ) {
			$path = dirname( $path );
		}
		return "." === $path;
	},
	ARRAY_FILTER_USE_KEY
);
$left_out  = array_column( $receipt["links"] ?? array(), "place", "path" );
$unread    = $receipt["unread"] ?? array();
$lacks     = array_fill_keys( array_map( $legible, $unread ), true );
$elsewhere = array_column( $receipt["places"]["elsewhere"] ?? array(), "place", "path" );
$now       = array();
$look      = function ( $place, $path, $within ) use ( &$look, &$now, $left_out, $lacks, $legible, $elsewhere, $others ) {
	$real = realpath( $place );
	if ( is_file( $place ) ) {
		$now[ "website$path" ] = @hash_file( "sha256", $place );
	} elseif ( is_dir( $place ) && ! in_array( $real, $within, true ) ) {
		foreach ( array_diff( @scandir( $place ) ?: array(), array( ".", ".." ) ) as $name ) {
			$at = substr( "$path/$name", 1 );
			isset( $left_out[ $at ] ) || isset( $lacks[ $legible( $at ) ] ) || isset( $elsewhere[ $at ] ) || isset( $others[ $at ] ) || $look( "$place/$name", "/$at", array_merge( $within, array( $real ) ) );
		}
	}
};
foreach ( array( "" => "." ) + $elsewhere as $path => $place ) {
	$look( $place, "" === $path ? "" : "/$path", array() );
}
$lines = array();
// What only the live website has may be its only copy, so it comes first.
foreach ( array_diff_key( $now, $then ) + $then as $path => $_ ) {
	if ( ( $then[ $path ] ?? "" ) !== ( $now[ $path ] ?? "" ) ) {
		$name    = "." . addcslashes( substr( $path, 7 ), "\0..\37" );
		$lines[] = ( isset( $then[ $path ] ) ? "then: $name\n" : "" ) . ( isset( $now[ $path ] ) ? "now:  $name\n" : "" );
	}
}
echo implode( "", array_slice( $lines, 0, 200 ) ), count( $lines ), " files differ.\n";
$unread && print "The backup lacks what nobody could read, and a restore leaves it as it is: " . $named( $unread );
PHP

wrote() { wp db query "SET time_zone = \"+00:00\", group_concat_max_len = 1000000; $1" --skip-column-names </dev/null 2>/dev/null | sed -n "/./p"; }
cd "./$wordpress" || exit
prefix=$(own_prefix)
wrote "SELECT CONCAT(\"now:  \", post_type, \" \", ID, \" “\", post_title, \"”\") FROM ${prefix}posts
  WHERE post_modified_gmt > \"$since\" AND post_type != \"revision\" AND post_status != \"auto-draft\" ORDER BY post_modified_gmt DESC LIMIT 200"
wrote "SELECT CONCAT(\"now:  comment \", comment_ID, \" of \", comment_author) FROM ${prefix}comments WHERE comment_date_gmt > \"$since\" ORDER BY comment_ID DESC LIMIT 200"
wrote "SELECT CONCAT(\"Written to since then: \", GROUP_CONCAT(table_name ORDER BY table_name SEPARATOR \", \"), \".\") FROM information_schema.tables
  WHERE table_schema = DATABASE() AND update_time > \"$since\" AND NOT FIND_IN_SET(BINARY table_name, BINARY \"$(other_tables)\") HAVING COUNT(*) > 0"
