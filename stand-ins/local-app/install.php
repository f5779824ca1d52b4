<?php
// Makes a blank website of the WordPress in the current folder. What it is told comes through the standard input.
$told = json_decode( stream_get_contents( STDIN ), true );

define( 'WP_INSTALLING', true );
$_SERVER['HTTP_HOST']   = $told['domain'];
$_SERVER['REQUEST_URI'] = '/';

/** Nobody is written to about a new website. */
function wp_new_blog_notification() {}

require getcwd() . '/wp-load.php';
require ABSPATH . 'wp-admin/includes/upgrade.php';

$made = wp_install( $told['name'], $told['user'], $told['email'], true, '', $told['password'] );
switch_theme( 'blank' );
update_option( 'permalink_structure', '/%postname%/' );
flush_rewrite_rules();
exit( empty( $made['user_id'] ) ? 1 : 0 );
