export { appDownload, learnThisComputer, thisComputer } from './this-computer.ts';
export {
  connectableProviders,
  isConnectable,
  isLedByAi,
  startsInConversation,
  wayToConnect,
} from './ways.ts';
