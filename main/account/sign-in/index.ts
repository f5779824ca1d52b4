export { createAuthStorage } from './auth-storage.ts';
export { tellFailedSignIn } from './failed-sign-in.ts';
export { createIdentity } from './identity.ts';
export { createRegistration, registrationIntent } from './registration.ts';
export { keepsSecrets, keptInMemory, systemSecrets } from './secrets.ts';
export { createSignInClient } from './sign-in-client.ts';
