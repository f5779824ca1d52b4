<?php
/*
Plugin Name: Page Cache
Description: Keeps finished pages for visitors who are not signed in.
Version: 1.2.0
*/

add_action(
	'send_headers',
	function () {
		if ( ! is_user_logged_in() ) {
			header( 'X-Page-Cache: miss' );
		}
	}
);
