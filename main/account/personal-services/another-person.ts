import type { PersonalServices } from './services.ts';

/** A session check has found another person than before, or nobody: one service after the other. */
export async function letGoForAnotherPerson(services: PersonalServices) {
  services.resetTerminals();
  await services.stopLocalWordPress();
  await services.stopWebsiteCopies();
  await services.stopWebsiteClones();
  services.clearRepositories();
  services.forgetWebsiteSources();
  services.clearServiceConnectors();
}
