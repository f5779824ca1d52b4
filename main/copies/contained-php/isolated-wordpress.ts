/** A text as PHP's own literal. */
export const phpLiteral = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`;

/** What a host puts into a website's "wp-content" for its own servers. WordPress loads them by itself. */
export const HOST_LOADERS = ['db.php', 'object-cache.php', 'advanced-cache.php', 'sunrise.php'];

interface IsolatedWordPress {
  database: { name: string; user: string; password: string; socket: string };
  prefix: string;
  /** Without a slash at its end. */
  url: string;
  /** The keys and salts are made of it. */
  secret: string;
}

const SECRETS = ['AUTH', 'SECURE_AUTH', 'LOGGED_IN', 'NONCE'].flatMap((name) => [
  `${name}_KEY`,
  `${name}_SALT`,
]);

/** A copied website's settings, with everything switched off that would reach the world outside. */
export function isolatedSettings({ database, prefix, url, secret }: IsolatedWordPress): string {
  const texts = {
    DB_NAME: database.name,
    DB_USER: database.user,
    DB_PASSWORD: database.password,
    DB_HOST: `localhost:${database.socket}`,
    DB_CHARSET: 'utf8mb4',
    DB_COLLATE: '',
    WP_HOME: url,
    WP_SITEURL: url,
    WP_ENVIRONMENT_TYPE: 'local',
  };
  const switches = {
    DISABLE_WP_CRON: true,
    WP_HTTP_BLOCK_EXTERNAL: true,
    AUTOMATIC_UPDATER_DISABLED: true,
    DISALLOW_FILE_MODS: true,
    WP_DEBUG_DISPLAY: false,
  };
  return `<?php
${Object.entries(texts)
  .map(([name, text]) => `define( '${name}', ${phpLiteral(text)} );`)
  .join('\n')}
${Object.entries(switches)
  .map(([name, value]) => `define( '${name}', ${value} );`)
  .join('\n')}
foreach ( array( ${SECRETS.map(phpLiteral).join(', ')} ) as $name ) {
	define( $name, hash( 'sha256', ${phpLiteral(secret)} . $name ) );
}
$table_prefix = ${phpLiteral(prefix)};
if ( ! defined( 'ABSPATH' ) ) {
	define( 'ABSPATH', __DIR__ . '/' );
}
require_once ABSPATH . 'wp-settings.php';
`;
}

/**
 * What a plugin does before all others, so that the website works here, at this address, and sends nothing away; the sentence is
 * for whatever would send a request.
 */
export function isolationFilters(url: string, sentence: string): string {
  const { hostname: host } = new URL(url);
  const served = `#https(?=(\\W{3,9}|%3A%2F%2F)${host.replaceAll('.', '\\.')}(?![\\w-]|\\.\\w))#`;
  return `add_filter( 'pre_http_request', static function ( $answer, $request, $address ) {
	// Many themes keep their fonts by themselves, and ask without end until they get a style.
	return 'fonts.googleapis.com' === parse_url( $address, PHP_URL_HOST )
		? array( 'headers' => array(), 'body' => '/* no fonts */', 'response' => array( 'code' => 200, 'message' => 'OK' ), 'cookies' => array() )
		: new WP_Error( 'trellane_local', ${phpLiteral(sentence)} );
}, PHP_INT_MIN, 3 );
// Themes write their styles while a page is made. Where they may not, the page is still whole, and nobody is asked for FTP.
add_filter( 'filesystem_method', static function () {
	return 'direct';
} );
// Forms thank whoever tries them, those too that send by PHP itself, where it has no function for that.
add_filter( 'pre_wp_mail', '__return_true', PHP_INT_MIN );
if ( PHP_VERSION_ID >= 80000 && ! function_exists( 'mail' ) ) {
	function mail() {
		return true;
	}
}
add_filter( 'automatic_updater_disabled', '__return_true' );
// Many websites lead everybody to https, where nobody answers here, and plugins compare a page's address with the website's. This
// one is at https in its own eyes, and only what a browser gets and sends is not.
function trellane_served( $text ) {
	return preg_replace( ${phpLiteral(served)}, 'http', $text ) ?? $text;
}
function trellane_believed( $url ) {
	return str_replace( ${phpLiteral(`http://${host}`)}, ${phpLiteral(`https://${host}`)}, $url );
}
if ( 'cli' !== PHP_SAPI ) {
	$_SERVER['HTTPS'] = 'on';
	foreach ( array( 'HTTP_ORIGIN', 'HTTP_REFERER' ) as $name ) {
		if ( isset( $_SERVER[ $name ] ) ) {
			$_SERVER[ $name ] = trellane_believed( $_SERVER[ $name ] );
		}
	}
	add_filter( 'option_home', 'trellane_believed', 11 );
	add_filter( 'option_siteurl', 'trellane_believed', 11 );
	ob_start( 'trellane_served' );
	header_register_callback( static function () {
		$headers = preg_grep( '/^Content-Length:/i', headers_list(), PREG_GREP_INVERT );
		header_remove();
		foreach ( $headers as $header ) {
			header( preg_replace( '/^Set-Cookie:.*\\K; *secure\\b/i', '', trellane_served( $header ) ), false );
		}
	} );
}`;
}
