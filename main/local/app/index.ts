export { LOCAL_QUERIES, type LocalPayload, type LocalProvider, localApi } from './interface.ts';
export { plainPreparationDirectory } from './plain-folder.ts';
export {
  type Admit,
  type LocalCandidate,
  type LocalDiscovery,
  type LocalPagesCheck,
  type LocalPreparationAction,
  LocalPreparationError,
  type LocalPreparationRequest,
  type LocalPreparationResult,
  LocalRuntimeAccessLost,
  type LocalSitePlace,
  type LocalWordPress,
  localAuthority,
} from './preparation.ts';
export { localPrograms, localResources } from './programs.ts';
export { isLocalRouterHostname, isLocalRouterUrl } from './router-address.ts';
export {
  type LocalRuntimeEnvironment,
  type LocalSite,
  localRuntime,
  localSite,
  localSitePath,
  preparedFolder,
} from './runtime.ts';
export { boundedJson } from './small-json.ts';
export {
  isNamedLike,
  isTrellaneCopyFolder,
  markedWebsite,
  trellaneCopyPrefix,
} from './website-match.ts';
