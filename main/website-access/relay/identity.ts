import ssh2 from 'ssh2';
import { readableKeyPair, type SshKeyPair } from '../../../shared/ssh-key-pair.ts';

/** Makes a key pair that stays on this computer, and ends with what it was made for. */
export function createLocalSshIdentity(
  generate = () => ssh2.utils.generateKeyPairSync('ed25519'),
): SshKeyPair {
  const pair = readableKeyPair(generate);
  if (!pair) throw new Error('Could not prepare the local SSH identity.');
  return pair;
}
