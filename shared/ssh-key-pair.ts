import ssh2, { type ParsedKey } from 'ssh2';

export interface SshKeyPair {
  /** In the form that the system's SSH client reads from a file. */
  private: string;
  /** One line: the key's type, the key and its comment. */
  public: string;
  key: ParsedKey;
}

type Generate = () => Pick<SshKeyPair, 'private' | 'public'>;

const ATTEMPTS = 4;

/** The library now and then writes a key that cannot be read back; that one is discarded. */
export function readableKeyPair(generate: Generate): SshKeyPair | undefined {
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    const pair = generate();
    const key = ssh2.utils.parseKey(pair.private);
    if (!(key instanceof Error) && !Array.isArray(key))
      return { private: pair.private, public: pair.public, key };
  }
  return undefined;
}

/** Makes a key pair for a website's server. */
export function newSshKeyPair(comment: string): SshKeyPair {
  const pair = readableKeyPair(() => ssh2.utils.generateKeyPairSync('ed25519', { comment }));
  if (!pair) throw new Error('Could not make a key for SSH.');
  return pair;
}
