<?php
/*
Plugin Name: Opening Hours
Description: Shows the opening hours wherever [opening_hours] stands.
Version: 2.0.0
*/

// It counts on a library that this version forgot to bring along.
opening_hours_register_calendar();

add_shortcode( 'opening_hours', 'opening_hours_table' );
