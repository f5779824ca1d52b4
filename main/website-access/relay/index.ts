import type { SshRelay, SshRelayOptions } from './relay.ts';

export type { ChannelState } from './channel.ts';
export { OWN_CONFIG, SSH_HOST } from './client-files.ts';
export { COMMAND_FILE, commandsBehind } from './command-file.ts';
export { workplaceEnvironment, workplaceNames } from './proof.ts';
export type { SshRelay, SshRelayOptions };

/** The relay comes with its SSH library only when the first one starts: both would delay the window. */
export async function startNativeSsh(options: SshRelayOptions): Promise<SshRelay> {
  const relay = await import('./relay.ts');
  return relay.startNativeSsh(options);
}
