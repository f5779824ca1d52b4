<?php
// Fills the database of a new Harbor Bakery: what its owner and the studio have made of it over the years.
define( 'WP_INSTALLING', true );
$_SERVER['HTTP_HOST']   = 'harborbakery.example';
$_SERVER['HTTPS']       = 'on';
$_SERVER['REQUEST_URI'] = '/';
require getcwd() . '/wp-load.php';
require ABSPATH . 'wp-admin/includes/admin.php';
require ABSPATH . 'wp-admin/includes/upgrade.php';

wp_install( 'Harbor Bakery', 'robin', 'hello@harborbakery.example', true, '', getenv( 'EXAMPLE_PASSWORD' ) );
foreach (
	array(
		'siteurl'             => 'https://harborbakery.example',
		'home'                => 'https://harborbakery.example',
		'blogdescription'     => 'Bread and cake at the old harbor since 1987',
		'timezone_string'     => 'Europe/Kyiv',
		'permalink_structure' => '/%postname%/',
		'opening_hours'       => array(
			'Monday to Friday' => '7:00 – 18:00',
			'Saturday'         => '7:00 – 14:00',
			'Sunday'           => 'closed',
		),
		'stylesheet'          => 'harbor',
		'template'            => 'harbor',
		'active_plugins'      => array( 'opening-hours/opening-hours.php', 'simple-forms/simple-forms.php' ),
	) as $name => $value
) {
	update_option( $name, $value );
}
wp_update_user(
	array(
		'ID'           => 1,
		'display_name' => 'Robin Vale',
	)
);
wp_insert_user(
	array(
		'user_login'   => 'marta',
		'user_email'   => 'marta@harborbakery.example',
		'user_pass'    => wp_generate_password( 24 ),
		'display_name' => 'Marta Lind',
		'role'         => 'editor',
	)
);

$paragraph = fn( $text ) => "<!-- wp:paragraph --><p>$text</p><!-- /wp:paragraph -->";
$page      = fn( $title, $content, $type = 'page' ) => wp_insert_post(
	array(
		'post_type'    => $type,
		'post_status'  => 'publish',
		'post_author'  => 1,
		'post_title'   => $title,
		'post_content' => $content,
	)
);
wp_delete_post( 1, true );
wp_delete_post( 2, true );
$home = $page( 'Welcome', $paragraph( 'Fresh bread every morning from seven, and the best view of the boats.' ) . "<!-- wp:shortcode -->[opening_hours]<!-- /wp:shortcode -->" );
$page( 'Our bread', $paragraph( 'Rye, spelt and a sourdough that is older than the shop.' ) );
$page( 'Contact', $paragraph( 'Quay Street 4. Write to us:' ) . '<!-- wp:shortcode -->[simple_form]<!-- /wp:shortcode -->' );
$page( 'Plum cake is back', $paragraph( 'From Friday on, as long as there are plums.' ), 'post' );
$page( 'A new oven', $paragraph( 'It bakes forty loaves at once. Come and see it.' ), 'post' );
update_option( 'show_on_front', 'page' );
update_option( 'page_on_front', $home );

// The studio has edited a template in the editor, so that it lives in the database and not in the theme.
$template = wp_insert_post(
	array(
		'post_type'    => 'wp_template',
		'post_status'  => 'publish',
		'post_author'  => 1,
		'post_name'    => 'front-page',
		'post_title'   => 'Front Page',
		'post_content' => '<!-- wp:template-part {"slug":"header","theme":"harbor","tagName":"div"} /--><!-- wp:group {"tagName":"main","layout":{"type":"constrained"}} --><main class="wp-block-group"><!-- wp:paragraph {"className":"notice"} --><p class="notice">We bake for the harbor festival: order until Thursday.</p><!-- /wp:paragraph --><!-- wp:post-content /--></main><!-- /wp:group --><!-- wp:template-part {"slug":"footer","theme":"harbor","tagName":"div"} /-->',
	)
);
wp_set_post_terms( $template, 'harbor', 'wp_theme' );
flush_rewrite_rules();
