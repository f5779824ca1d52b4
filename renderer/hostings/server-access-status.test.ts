/*
 * Checks which label serverAccessStatus picks for a server, from the hosting's own ssh access or
 * from the accesses kept per server. Each row gives a connection and the part of the label key
 * that must appear.
 */
import { expect, test } from 'vitest';
import type { Hosting } from '../../shared/cloud/index.ts';
import { serverAccessStatus } from './server-access-status.ts';

const verifiedAt = '2026-01-01T00:00:00Z';
const key = { publicKey: 'ssh-ed25519 AAAA' };
/**
 * The access is filed under 's', the same id the test asks about.
 */
const godaddy = (access: object) => ({ godaddy: { servers: { s: access } } });

test.each([
  ['that a person has set up by hand', true, { ssh: { verifiedAt } }, 'ServerAccessVerified'],
  ['beside one by hand', false, { ssh: { verifiedAt }, ...godaddy(key) }, 'KeyPrepared'],
  ['with an access of its own', false, godaddy({ ...key, verifiedAt }), 'ConnectionEstablished'],
  ['that shows another identity', true, { ssh: { hasChanged: true } }, 'OtherIdentity'],
  ['seen for the first time', true, { ssh: { pendingFingerprint: 'x' } }, 'AccessNotVerified'],
])('a GoDaddy server %s is called what it is', (_, legacy, connection, label) => {
  const hosting = { provider: 'godaddy', connection } as unknown as Hosting;
  expect(serverAccessStatus(hosting, { id: 's', legacy }, false).label).toContain(label);
});
