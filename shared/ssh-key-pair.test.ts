import ssh2 from 'ssh2';
import { expect, test, vi } from 'vitest';
import { newSshKeyPair } from './ssh-key-pair.ts';

test('a key that cannot be read back is never handed out', () => {
  const { utils } = ssh2;
  const good = newSshKeyPair('website');
  const cut = { ...good, private: good.private.replace(/\n.{20}/, '\n') };
  expect(utils.parseKey(cut.private)).toBeInstanceOf(Error);
  const generate = vi.spyOn(utils, 'generateKeyPairSync').mockReturnValueOnce(cut);
  const { private: made, public: line } = newSshKeyPair('website');
  generate.mockRestore();
  expect(utils.parseKey(made)).not.toBeInstanceOf(Error);
  expect(line).toMatch(/^ssh-ed25519 \S+ website$/);
});
