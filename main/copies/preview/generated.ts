import { locales, translate } from '../../../shared/texts/index.ts';
import { isolationFilters, phpLiteral } from '../contained-php/index.ts';

/** Loaded before every other plugin: it keeps the website from the world outside, and says whether it works. */
export const previewPlugin = (url: string, nonce: string) => `<?php
${isolationFilters(url, 'External requests are disabled in this local preview.')}
add_action( 'wp_loaded', static function () {
	global $wpdb;
	if ( '/__trellane_${nonce}' !== parse_url( $_SERVER['REQUEST_URI'] ?? '', PHP_URL_PATH ) ) {
		return;
	}
	$verified = '1' === (string) $wpdb->get_var( 'SELECT 1' );
	status_header( $verified ? 200 : 503 );
	header( 'Content-Type: application/json' );
	echo wp_json_encode( array(
		'verified' => $verified,
		'nonce'    => '${nonce}',
		'url'      => trailingslashit( home_url() ),
	) );
	exit;
}, PHP_INT_MIN );
`;

/** In every language: the window knows only the website's own. */
const NOT_SHOWN = `<!doctype html>
<meta charset="utf-8">
<title>404</title>
<style>body { max-width: 32rem; margin: 4rem auto; padding: 0 1rem; font: 1rem/1.5 sans-serif }</style>
${locales
  .map(
    ({ code }) =>
      `<p lang="${code}">${translate(code, 'native.copyShowsPages')} <a href="/">${translate(code, 'native.copyBack')}</a></p>`,
  )
  .join('\n')}
`;

/** Leads each request of PHP's own web server to a file that may be sent, or to WordPress. */
export const router = (site: string) => `<?php
$site = ${phpLiteral(site)};
$path = rawurldecode( (string) ( parse_url( $_SERVER['REQUEST_URI'], PHP_URL_PATH ) ?: '/' ) );
if ( preg_match( '#/\\.|[\\x00-\\x1f\\\\\\\\]#', $path ) ) {
	http_response_code( 404 );
	return;
}
$file = realpath( $site . $path );
if ( $file && is_file( $file ) && 0 === strpos( $file, "$site/" )
	&& preg_match( '/\\.(css|js|png|jpe?g|gif|svg|webp|avif|ico|woff2?|ttf|eot|mp4|webm|pdf)$/i', $file ) ) {
	return false;
}
$program = $file && is_dir( $file ) ? realpath( "$file/index.php" ) : $file;
if ( $program && "$site/index.php" !== $program && preg_match( '/\\.php$/i', $program ) ) {
	http_response_code( 404 );
	echo ${phpLiteral(NOT_SHOWN)};
	return;
}
chdir( $site );
$_SERVER['SCRIPT_FILENAME'] = "$site/index.php";
$_SERVER['SCRIPT_NAME']     = '/index.php';
$_SERVER['PHP_SELF']        = '/index.php';
require "$site/index.php";
`;
