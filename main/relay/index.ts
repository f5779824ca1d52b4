export type { ChannelState } from './channel.ts';
export { SSH_HOST } from './client-files.ts';
export { type SshRelay, type SshRelayOptions, startNativeSsh } from './relay.ts';
