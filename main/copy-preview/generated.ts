/** A text as PHP's own literal. */
const php = (text: string) => `'${text.replace(/[\\']/g, '\\$&')}'`;

/**
 * The site is a path without a slash at its end, since one is added when ABSPATH is written.
 */
interface Settings {
  database: string;
  socket: string;
  prefix: string;
  url: string;
  site: string;
  /**
   * Called once for each of the four keys, so they differ only if each call gives a new value.
   */
  secret: () => string;
}

/** The copied website's settings, with everything switched off that would reach the world outside. */
export function wordPressSettings(settings: Settings): string {
  const { database, socket, prefix, url, site, secret } = settings;
  // The values are escaped and quoted by php, so O'Neil in a path can't end the literal early. The
  // names are written as they stand and must be plain constant names. WordPress reads what follows
  // the colon in DB_HOST as the path of a socket.
  const texts = {
    DB_NAME: database,
    DB_USER: 'root',
    DB_PASSWORD: '',
    DB_HOST: `localhost:${socket}`,
    DB_CHARSET: 'utf8mb4',
    DB_COLLATE: '',
    WP_HOME: url,
    WP_SITEURL: url,
    WP_ENVIRONMENT_TYPE: 'local',
    AUTH_KEY: secret(),
    SECURE_AUTH_KEY: secret(),
    LOGGED_IN_KEY: secret(),
    NONCE_KEY: secret(),
  };
  // Kept apart from the texts because these must reach PHP without quotes: 'false' would be a
  // string that isn't empty, and so count as true.
  const switches = {
    DISABLE_WP_CRON: true,
    WP_HTTP_BLOCK_EXTERNAL: true,
    AUTOMATIC_UPDATER_DISABLED: true,
    DISALLOW_FILE_MODS: true,
    WP_DEBUG_DISPLAY: false,
  };
  // The constants and the table prefix have to stand before wp-settings.php is loaded, as that
  // starts WordPress with them. ABSPATH is defined only where it is absent, because wp-load.php
  // has usually set it and a PHP constant can't be defined twice.
  return `<?php
${Object.entries(texts)
  .map(([name, text]) => `define( '${name}', ${php(text)} );`)
  .join('\n')}
${Object.entries(switches)
  .map(([name, value]) => `define( '${name}', ${value} );`)
  .join('\n')}
$table_prefix = ${php(prefix)};
if ( ! defined( 'ABSPATH' ) ) {
	define( 'ABSPATH', ${php(`${site}/`)} );
}
require_once ABSPATH . 'wp-settings.php';
`;
}

/** Loaded before every other plugin: it ends mails and requests, and says whether the website works. */
export const isolationPlugin = (nonce: string) => `<?php
add_filter( 'pre_http_request', static function () {
	return new WP_Error( 'trellane_local', 'External requests are disabled in this local preview.' );
}, PHP_INT_MIN );
add_filter( 'pre_wp_mail', '__return_false', PHP_INT_MIN );
add_filter( 'automatic_updater_disabled', '__return_true' );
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

/** Leads each request of PHP's own web server to a file that may be sent, or to WordPress. */
export const router = (site: string) => `<?php
$site = ${php(site)};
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
chdir( $site );
$_SERVER['SCRIPT_FILENAME'] = "$site/index.php";
$_SERVER['SCRIPT_NAME']     = '/index.php';
$_SERVER['PHP_SELF']        = '/index.php';
require "$site/index.php";
`;
