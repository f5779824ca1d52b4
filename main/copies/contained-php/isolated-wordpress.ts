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

/** What a plugin does to end mails and requests; the sentence is for whoever sends one. */
export const isolationFilters = (
  sentence: string,
) => `add_filter( 'pre_http_request', static function () {
	return new WP_Error( 'trellane_local', ${phpLiteral(sentence)} );
}, PHP_INT_MIN );
add_filter( 'pre_wp_mail', '__return_false', PHP_INT_MIN );
add_filter( 'automatic_updater_disabled', '__return_true' );`;
