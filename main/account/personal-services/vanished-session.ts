import type { Account } from '../session/index.ts';
import type { IdentityState, PersonalServices } from './services.ts';

/** The session cookie is gone, which is found out in the middle of a request: nothing here waits. */
export function letGoOfVanishedPerson(
  state: IdentityState,
  account: Account,
  services: PersonalServices,
) {
  services.resetTerminals();
  state.repositoryUser = undefined;
  account.leave();
  services.clearServiceConnectors();
  services.clearRepositories();
  services.forgetWebsiteSources();
}
