import type { Member } from '../shared/bridge-members.ts';

/** What the objects need of the shell's messaging. */
interface Messaging {
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  send(channel: string, ...values: unknown[]): void;
  on(channel: string, listener: (event: unknown, payload?: unknown) => void): unknown;
  removeListener(channel: string, listener: (event: unknown, payload?: unknown) => void): unknown;
}

/** Builds one bridge object: a plain function for each member, none of which shows the messaging. */
export function bridgeObject(members: Record<string, Member>, messaging: Messaging) {
  return Object.fromEntries(
    Object.entries(members).map(([name, member]) => [name, memberFunction(member, messaging)]),
  );
}

function memberFunction({ kind, channel }: Member, messaging: Messaging) {
  switch (kind) {
    case 'message':
      return (value: unknown) => messaging.send(channel, value);
    case 'request':
      return (...values: unknown[]) => messaging.invoke(channel, ...values.slice(0, 1));
    case 'target-request':
      return (orgId: unknown, siteId: unknown) => messaging.invoke(channel, { orgId, siteId });
    case 'subscription':
      return (callback: (payload: unknown) => void) =>
        subscribe(messaging, channel, (_event, payload) => callback(payload));
    case 'signal':
      return (callback: () => void) => subscribe(messaging, channel, () => callback());
    default:
      return kind satisfies never;
  }
}

function subscribe(
  messaging: Messaging,
  channel: string,
  listener: (event: unknown, payload?: unknown) => void,
) {
  messaging.on(channel, listener);
  return () => {
    messaging.removeListener(channel, listener);
  };
}
