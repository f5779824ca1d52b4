<?php
/*
Plugin Name: Opening Hours
Description: Shows the opening hours wherever [opening_hours] stands.
Version: 1.9.3
*/

add_shortcode(
	'opening_hours',
	function () {
		$rows = '';
		foreach ( get_option( 'opening_hours', array() ) as $day => $hours ) {
			$rows .= '<tr><th scope="row">' . esc_html( $day ) . '</th><td>' . esc_html( $hours ) . '</td></tr>';
		}
		return "<table class=\"opening-hours\">$rows</table>";
	}
);
