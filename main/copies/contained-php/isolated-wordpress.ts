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
export const isolationFilters = (
  url: string,
  sentence: string,
) => `add_filter( 'pre_http_request', static function ( $answer, $request, $address ) {
	// Many themes keep their fonts by themselves, and ask without end until they get a style.
	return 'fonts.googleapis.com' === parse_url( $address, PHP_URL_HOST )
		? array( 'headers' => array(), 'body' => '/* no fonts */', 'response' => array( 'code' => 200, 'message' => 'OK' ), 'cookies' => array() )
		: new WP_Error( 'trellane_local', ${phpLiteral(sentence)} );
}, PHP_INT_MIN, 3 );
// Themes write their styles while a page is made. Where they may not, the page is still whole, and nobody is asked for FTP.
add_filter( 'filesystem_method', static function () {
	return 'direct';
} );
// Forms thank whoever tries them.
add_filter( 'pre_wp_mail', '__return_true', PHP_INT_MIN );
add_filter( 'automatic_updater_disabled', '__return_true' );
// Many websites lead everybody to https, where nobody answers here. This one believes that they are there already, while its
// own addresses and the cookies of whoever signs in stay as they are without it.
$_SERVER['HTTPS'] = 'on';
function trellane_served( $url ) {
	return str_replace( ${phpLiteral(url.replace('http:', 'https:'))}, ${phpLiteral(url)}, $url );
}
add_filter( 'set_url_scheme', 'trellane_served' );
add_filter( 'redirect_canonical', static function ( $to, $asked ) {
	return trellane_served( $asked ) === $to ? false : $to;
}, PHP_INT_MAX, 2 ); // after plugins for languages, which name the front page anew
add_filter( 'secure_auth_cookie', '__return_false' );
add_filter( 'auth_redirect_scheme', static function () {
	return 'auth';
} );
add_filter( 'determine_current_user', static function ( $user ) {
	return $user ? $user : wp_validate_auth_cookie( '', 'auth' );
}, 11 );`;
