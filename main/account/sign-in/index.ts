export { createAuthStorage } from './auth-storage.ts';
export { createIdentity } from './identity.ts';
export { askToMakeWay, tellFailedSignIn, tellRefusedSecrets } from './messages.ts';
export { createRegistration, registrationIntent } from './registration.ts';
export { keepsSecrets, keptInMemory, systemSecrets } from './secrets.ts';
export { createSignInClient } from './sign-in-client.ts';
