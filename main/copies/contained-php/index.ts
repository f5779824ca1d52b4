export { freePort } from './free-port.ts';
export {
  HOST_LOADERS,
  isolatedSettings,
  isolationFilters,
  phpLiteral,
} from './isolated-wordpress.ts';
export { localWordPressSandbox } from './local-website.ts';
export { containedPhpProfile } from './profile.ts';
export { inReplacingOrder, replaceAddress } from './replace-address.ts';
export { containedEnvironment, disabledPhpFunctions, phpSettings } from './surroundings.ts';
