import {
  type HostingProvider,
  offeredProviders,
  providerOf,
} from '../../shared/hosting-providers.ts';
import { thisComputer } from './this-computer.ts';

/** How a hosting is connected from here. Without our extension, the person's browser helps with none. */
export const wayToConnect = (provider: HostingProvider) =>
  thisComputer().hasExtension ? providerOf(provider).connects : 'by-hand';

/** An AI finds its way through the account, in the person's own browser. */
export function isLedByAi(provider: HostingProvider): boolean {
  const way = wayToConnect(provider);
  return way === 'browser' || way === 'conversation';
}

/** The app connects it from the hosting's own conversation. An account that lists its websites has a button for that. */
export function startsInConversation(provider: HostingProvider): boolean {
  const way = wayToConnect(provider);
  return way === 'browser' || (way === 'token' && !isListedByAccount(provider));
}

const isListedByAccount = (provider: HostingProvider) =>
  providerOf(provider).listsWebsites === 'account';

/** Nobody but the extension gets into an account that lists its websites. Its server is connected like any other. */
export const isConnectable = (provider: HostingProvider) =>
  thisComputer().hasExtension || !isListedByAccount(provider);

export const connectableProviders = () => offeredProviders.filter(isConnectable);
