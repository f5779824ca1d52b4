# Reads the paths of PHP files, and names those that can do something. Translations are lists of texts, and the pages and settings
# that plugins keep in such files end at once.
that_run() {
  # shellcheck disable=SC2016 # PHP’s own variables
  php -r '
$texts = "(?:\x27(?:[^\x27\\\\]++|\\\\.)*+\x27|\"\\\\0\"|=>|[][,.\\s\\d])*+";
while ( false !== ( $file = fgets( STDIN ) ) ) {
	$file = rtrim( $file, "\n" );
	if ( ! preg_match( "~^[^<]*<[?]php\\s+(exit|die)\\s*([(](\x27[^\x27]*\x27)?[)])?\\s*;~", (string) @file_get_contents( $file, false, null, 0, 99 ) )
		&& ! preg_match( "~^\\s*(<[?]php\\b)?\\s*(// Silence is golden[.]?|return\\b{$texts};)?\\s*([?]>)?\\s*\$~sD", (string) @file_get_contents( $file ) ) ) {
		echo $file, "\n";
	}
}'
}
