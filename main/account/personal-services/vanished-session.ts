import type { IdentityState, PersonalServices } from './services.ts';

/** The session cookie is gone, which is found out in the middle of a request: nothing here waits. */
export function letGoOfVanishedPerson(state: IdentityState, services: PersonalServices) {
  services.resetTerminals();
  state.repositoryUser = undefined;
  services.clearServiceConnectors();
  services.clearRepositories();
  services.forgetWebsiteSources();
}
