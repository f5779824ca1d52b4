export { appDownload, learnThisComputer, thisComputer } from './this-computer.ts';
export {
  connectableProviders,
  isLedByAi,
  startsInConversation,
  wayToConnect,
} from './ways.ts';
