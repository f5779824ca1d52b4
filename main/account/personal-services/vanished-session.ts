import type { Account } from '../session/index.ts';
import type { PersonalServices } from './services.ts';

/** The session cookie is gone, which is found out in the middle of a request: nothing here waits. */
export function letGoOfVanishedPerson(account: Account, services: PersonalServices) {
  services.resetTerminals();
  account.leave();
  services.clearServiceConnectors();
  services.clearRepositories();
  services.forgetWebsiteSources();
}
