import ssh2, { type ParsedKey } from 'ssh2';

export interface SshKeyPair {
  /** In the form that the system's SSH client reads from a file. */
  private: string;
  /** One line: the key's type, the key and its comment. */
  public: string;
  key: ParsedKey;
}

const ATTEMPTS = 4;

/** Makes a key pair. The library now and then writes one that cannot be read back; that one is discarded. */
export function newSshKeyPair(comment = ''): SshKeyPair {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const pair = ssh2.utils.generateKeyPairSync('ed25519', { comment });
    const key = ssh2.utils.parseKey(pair.private);
    if (!(key instanceof Error) && !Array.isArray(key))
      return { private: pair.private, public: pair.public, key };
  }
  throw new Error('Could not make a key for SSH.');
}
