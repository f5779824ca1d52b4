// What happens to everything that is held for a person when they leave. The four orders differ, and each
// stands in a file of its own.
export { letGoForAnotherPerson } from './another-person.ts';
export { createQuitSequence } from './quit.ts';
export { endRuns, type IdentityState, type PersonalServices } from './services.ts';
export { signOut } from './sign-out.ts';
export { letGoOfVanishedPerson } from './vanished-session.ts';
