export { type AuthStorage, createAuthStorage } from './auth-storage.ts';
export { createIdentity, type IdentityState, type PersonalServices } from './identity.ts';
export { createRegistration, registrationIntent } from './registration.ts';
export { keptInMemory, type Secrets, systemSecrets } from './secrets.ts';
export { createSignInClient, type SignInClient } from './sign-in-client.ts';
