import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** What a provider remembers, also after a restart. `save` follows every change of it. */
export function kept<State extends object>(file: string, first: State) {
  mkdirSync(dirname(file), { recursive: true });
  const saved = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
  const state: State = { ...first, ...saved };
  return { state, save: () => writeFileSync(file, JSON.stringify(state), { mode: 0o600 }) };
}
