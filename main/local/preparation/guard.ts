import { locales, translate } from '../../../shared/texts/index.ts';
import { isolationFilters, phpLiteral } from '../../copies/contained-php/index.ts';
import { GUARD_SIGN } from '../runtime/index.ts';

const KEEPS_NO_FILES = locales
  .map(({ code }) => `'${code}' => ${phpLiteral(translate(code, 'native.copyKeepsNoFiles'))}`)
  .join(', ');

/** What WordPress loads before every other plugin. The website can write nothing into its own folder, and says so. */
export const localGuard = (home: string) => `<?php
${GUARD_SIGN}
${isolationFilters(home, 'External requests are disabled locally.')}
foreach ( array( 'upload', 'sideload' ) as $name ) {
	add_filter( "wp_handle_{$name}_prefilter", static function ( $file ) {
		$reasons = array( ${KEEPS_NO_FILES} );
		$file['error'] = $reasons[ substr( get_user_locale(), 0, 2 ) ] ?? $reasons['en'];
		return $file;
	} );
}
// Forms have words of their own for it, which they say when PHP does. Whoever has signed in may send files that are only read.
add_filter( 'init', static function () {
	foreach ( is_user_logged_in() ? array() : $_FILES as $name => $sent ) {
		$errors = array( $sent['error'] );
		array_walk_recursive( $errors, static function ( &$error ) {
			$error = $error ? $error : UPLOAD_ERR_CANT_WRITE;
		} );
		$_FILES[ $name ]['error'] = $errors[0];
	}
}, PHP_INT_MIN );
`;
