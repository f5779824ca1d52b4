import { join } from 'node:path';
import type { Turn } from './behaviour.ts';

/** Where a document for agents lies, when the app’s instructions tell it. */
export function documentAt({ instructions }: Turn, path: string): string | undefined {
  const [, core] = /skills and agents are under (.+\/cores\/\w+)\./.exec(instructions) ?? [];
  return core && join(core, path);
}
