export { cloudErrorMessage, ipcPrefix, runtime } from './cloud-error-message.ts';
export { help, pendingSignIn, unknownFailure } from './help.ts';
export { userErrorMessage } from './user-error-message.ts';
