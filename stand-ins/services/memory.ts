import { readFileSync, writeFileSync } from 'node:fs';
import type { Adapter, AdapterPayload } from 'oidc-provider';

/** Keeps who has signed in, and with what, so that a restart ends nobody's access. */
export function createMemory(file: string) {
  const kept = new Map(Object.entries(read(file)));
  const save = () => writeFileSync(file, JSON.stringify(Object.fromEntries(kept)), { mode: 0o600 });
  const forget = (isMeant: (payload: AdapterPayload) => boolean) => {
    for (const [key, payload] of kept) if (isMeant(payload)) kept.delete(key);
    save();
  };
  forget(({ exp = 0 }) => exp * 1000 < Date.now());

  return {
    adapter: (kind: string): Adapter => {
      const keyOf = (id: string) => `${kind} ${id}`;
      const change = (id: string, payload: AdapterPayload) => {
        kept.set(keyOf(id), payload);
        save();
      };
      return {
        upsert: async (id, payload) => change(id, payload),
        find: async (id) => kept.get(keyOf(id)),
        findByUid: async (uid) => [...kept.values()].find((payload) => payload.uid === uid),
        findByUserCode: async () => undefined,
        consume: async (id) =>
          change(id, { ...kept.get(keyOf(id)), consumed: Math.floor(Date.now() / 1000) }),
        destroy: async (id) => forget((payload) => payload === kept.get(keyOf(id))),
        revokeByGrantId: async (grantId) => forget((payload) => payload.grantId === grantId),
      };
    },
    /** The person takes every access back, as on the service's own page for that. */
    withdraw: (accountId: string) => forget((payload) => payload.accountId === accountId),
  };
}

function read(file: string): Record<string, AdapterPayload> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return {};
  }
}
