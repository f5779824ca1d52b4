export { cloudErrorMessage } from './cloud-error-message.ts';
export { failureBehind } from './gateway.ts';
export {
  certificateNotTrusted,
  didNotAnswer,
  diskIsFull,
  help,
  notReached,
  obstacleOf,
  pendingSignIn,
  proxyInTheWay,
  unknownFailure,
} from './help.ts';
export { userErrorMessage } from './user-error-message.ts';
