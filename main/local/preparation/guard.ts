import { locales, translate } from '../../../shared/texts/index.ts';
import { isolationFilters, phpLiteral } from '../../copies/contained-php/index.ts';
import { GUARD_SIGN } from '../runtime/index.ts';

const KEEPS_NO_FILES = locales
  .map(({ code }) => `'${code}' => ${phpLiteral(translate(code, 'native.copyKeepsNoFiles'))}`)
  .join(', ');

/**
 * What WordPress loads before every other plugin. The website can write nothing into its own folder: who adds a picture is told, and
 * whoever tries a form reads it beside the field, as each plugin has words of its own for it, or none.
 */
export const localGuard = (home: string) => `<?php
${GUARD_SIGN}
${isolationFilters(home, 'External requests are disabled locally.')}
function trellane_keeps_no_files() {
	$sentences = array( ${KEEPS_NO_FILES} );
	return $sentences[ substr( get_user_locale(), 0, 2 ) ] ?? $sentences['en'];
}
foreach ( array( 'upload', 'sideload' ) as $name ) {
	add_filter( "wp_handle_{$name}_prefilter", static function ( $file ) {
		return array( 'error' => trellane_keeps_no_files() ) + $file;
	} );
}
add_filter( 'wp_footer', static function () {
	echo '<script>document.querySelectorAll( "input[type=file]" ).forEach( ( field ) => field.after( Object.assign(
	document.createElement( "small" ), { textContent: ', wp_json_encode( trellane_keeps_no_files() ), ' } ) ) )</script>';
} );
`;
