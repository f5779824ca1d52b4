<?php
/*
Plugin Name: Simple Forms
Description: A contact form, with every message kept in a list.
Version: 2.4.0
*/

add_shortcode(
	'simple_form',
	function () {
		return '<form method="post" class="simple-form"><label>Your message <textarea name="simple_form"></textarea></label> <button>Send</button></form>';
	}
);

add_action(
	'init',
	function () {
		if ( ! isset( $_POST['simple_form'] ) ) {
			return;
		}
		$entries   = get_option( 'simple_forms_entries', array() );
		$entries[] = array(
			'text' => sanitize_textarea_field( wp_unslash( $_POST['simple_form'] ) ),
			'time' => time(),
		);
		update_option( 'simple_forms_entries', $entries, false );
	}
);
