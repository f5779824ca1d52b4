export { freePort } from './free-port.ts';
export { isolatedSettings, isolationFilters, phpLiteral } from './isolated-wordpress.ts';
export {
  disabledPhpFunctions,
  localWordPressSandbox,
  type PreparedWebsite,
} from './local-website.ts';
export { type ContainedPhp, containedPhpProfile } from './profile.ts';
export { inReplacingOrder, replaceAddress } from './replace-address.ts';
export { containedEnvironment, phpSettings } from './surroundings.ts';
