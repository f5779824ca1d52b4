# PHP that knows again what the backup lacks because nobody could read it. A name that is no text is told by the rest of it.
unread() {
  cat <<"PHP"
<?php
$legible = function ( $path ) {
	$is_text = preg_match( "//u", $path ) && false === strpos( $path, "\u{FFFD}" );
	return $is_text ? $path : preg_replace( "/[\\x80-\\xff]+/", "\u{FFFD}", $path );
};
$named   = function ( $paths ) {
	$more = count( $paths ) - 20;
	return implode( ", ", array_slice( $paths, 0, 20 ) ) . ( $more > 0 ? " and $more more" : "" ) . ".\n";
};
PHP
}
