export { cloudErrorMessage } from './cloud-error-message.ts';
export {
  didNotAnswer,
  diskIsFull,
  help,
  notReached,
  pendingSignIn,
  unknownFailure,
} from './help.ts';
export { userErrorMessage } from './user-error-message.ts';
