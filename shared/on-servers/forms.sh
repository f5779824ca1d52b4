wp eval-file - --skip-plugins --skip-themes <<"PHP"
<?php
global $wpdb;
$own   = $wpdb->prefix;
$posts = "SELECT ID, post_title, meta_value FROM $wpdb->posts JOIN $wpdb->postmeta ON post_id = ID WHERE";
// Of each plugin: which of its settings say whom a form writes to, and where they are. What visitors have sent is in none of them.
$plugins = array(
	"Contact Form 7"   => array( "active|recipient|additional_headers", "$posts post_type = \"wpcf7_contact_form\" AND meta_key IN (\"_mail\", \"_mail_2\")" ),
	"Elementor"        => array( "form_name|email_to.*", "$posts post_type <> \"revision\" AND meta_key = \"_elementor_data\" AND meta_value LIKE \"%widgetType_:_form_%\"" ),
	"Fluent Forms"     => array( "enabled|email|b?cc", "SELECT form.id, title, value FROM {$own}fluentform_forms AS form JOIN {$own}fluentform_form_meta ON form_id = form.id WHERE meta_key = \"notifications\"" ),
	"Formidable Forms" => array( "post_status|default_email|email_to|b?cc", "SELECT menu_order, name, post_status, post_content, (SELECT option_value FROM $wpdb->options WHERE option_name = \"frm_options\") AS defaults FROM $wpdb->posts JOIN {$own}frm_forms AS form ON form.id = menu_order WHERE post_type = \"frm_form_actions\" AND post_excerpt = \"email\"" ),
	"Gravity Forms"    => array( "isActive|to|toType|b?cc|email", "SELECT id, title, notifications FROM {$own}gf_form JOIN {$own}gf_form_meta ON form_id = id" ),
	"Ninja Forms"      => array( "active|key|value", "SELECT form.id, form.title, active, setting.key, value FROM {$own}nf3_forms AS form JOIN {$own}nf3_actions AS mail ON mail.parent_id = form.id JOIN {$own}nf3_action_meta AS setting ON setting.parent_id = mail.id WHERE type = \"email\" AND setting.key IN (\"to\", \"cc\", \"bcc\") AND value > \"\"" ),
	"WPForms"          => array( "notification_enable|email|carboncopy", "SELECT ID, post_title, post_content FROM $wpdb->posts WHERE post_type = \"wpforms\"" ),
);
$flags = JSON_UNESCAPED_SLASHES | JSON_UNESCAPED_UNICODE | JSON_INVALID_UTF8_SUBSTITUTE | JSON_PARTIAL_OUTPUT_ON_ERROR;
$read  = function ( $text ) use ( $flags ) {
	// Serialized data can hold itself, and would have no end. JSON can't.
	$json = is_serialized( $text ) ? json_encode( unserialize( $text, array( "allowed_classes" => false ) ), $flags ) : "$text";
	return json_decode( $json, true ) ?: $text;
};
$told  = function ( $settings, $names ) use ( &$told ) {
	$found = array();
	foreach ( $settings as $name => $value ) {
		$value = is_array( $value ) ? $told( $value, $names ) : ( preg_match( "/^($names)\$/", $name ) ? $value : "" );
		if ( ! in_array( $value, array( "", null, array() ), true ) ) {
			$found[ $name ] = $value;
		}
	}
	return 1 === count( $found ) && is_array( reset( $found ) ) ? reset( $found ) : $found;
};
echo "\n# Whom the forms of ", get_option( "home" ), " write to: ", get_option( "admin_email" ), " where they name nobody or the admin. Only those of ", implode( ", ", array_keys( $plugins ) ), " are here.\n";
mysqli_report( MYSQLI_REPORT_OFF ); // else an old WordPress ends at the first plugin that a website lacks
foreach ( $plugins as $plugin => list( $names, $query ) ) {
	$forms = mysqli_query( $wpdb->dbh, $query, MYSQLI_USE_RESULT );
	if ( ! $forms && 1146 !== mysqli_errno( $wpdb->dbh ) ) { // there are such tables
		echo "$plugin: unknown. ", mysqli_error( $wpdb->dbh ), "\n";
	}
	$alike = array(); // hundreds of pages can have the same form
	foreach ( $forms ?: array() as $form ) {
		$title = mb_substr( preg_replace( "/\s+/", " ", implode( " ", array_splice( $form, 0, 2 ) ) ), 0, 80 );
		$alike[ json_encode( $told( array_map( $read, $form ), $names ), $flags ) ][] = $title;
	}
	foreach ( $alike as $settings => $titles ) {
		echo "$plugin ", implode( ", ", array_slice( $titles, 0, 30 ) ), count( $titles ) > 30 ? " … (" . count( $titles ) . "x)" : "", ": $settings\n";
	}
}
PHP
