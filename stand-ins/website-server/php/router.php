<?php
// Leads each request of PHP's own web server to the file that answers it, as the websites' .htaccess says.
require_once __DIR__ . '/internet.php';

$path = rawurldecode( (string) parse_url( $_SERVER['REQUEST_URI'], PHP_URL_PATH ) );
$file = realpath( $_SERVER['DOCUMENT_ROOT'] . $path );
if ( $file && is_dir( $file ) ) {
	$file = realpath( "$file/index.php" );
}
if ( ! $file || 0 !== strpos( $file, realpath( $_SERVER['DOCUMENT_ROOT'] ) . '/' ) || '.php' !== substr( $file, -4 ) ) {
	$file = $_SERVER['DOCUMENT_ROOT'] . '/index.php';
}
$script                     = substr( $file, strlen( realpath( $_SERVER['DOCUMENT_ROOT'] ) ) );
$_SERVER['SCRIPT_FILENAME'] = $file;
$_SERVER['SCRIPT_NAME']     = $script;
$_SERVER['PHP_SELF']        = $script;
chdir( dirname( $file ) );
require $file;
