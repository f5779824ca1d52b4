export { freePort } from './free-port.ts';
export {
  disabledPhpFunctions,
  localWordPressSandbox,
  type PreparedWebsite,
} from './local-website.ts';
export { type ContainedPhp, containedPhpProfile } from './profile.ts';
export { containedEnvironment, phpSettings } from './surroundings.ts';
