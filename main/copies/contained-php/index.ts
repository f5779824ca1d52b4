export { freePort } from './free-port.ts';
export { isolatedSettings, isolationFilters, phpLiteral } from './isolated-wordpress.ts';
export { localWordPressSandbox } from './local-website.ts';
export { containedPhpProfile } from './profile.ts';
export { inReplacingOrder, replaceAddress } from './replace-address.ts';
export { containedEnvironment, disabledPhpFunctions, phpSettings } from './surroundings.ts';
