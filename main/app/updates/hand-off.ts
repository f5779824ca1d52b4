import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';

const HANDOFF_FILE = 'update-installing.json';
const HANDOFF_WINDOW_MS = 90_000;

const version = z.string().regex(/^\d{1,4}\.\d{1,4}\.\d{1,6}$/);
/** Written when the app quits while the system installs its next version. */
const updateHandoff = z.object({
  version,
  from: version,
  at: z.int().positive(),
});
export type UpdateHandoff = z.infer<typeof updateHandoff>;

/** None of these ever fails: without its record the next start simply goes on. */
export function readHandoff(folder: string): UpdateHandoff | undefined {
  try {
    const text = readFileSync(join(folder, HANDOFF_FILE), 'utf8');
    return updateHandoff.safeParse(parsedJson(text)).data;
  } catch {
    return undefined;
  }
}

export function writeHandoff(folder: string, { version, from, at }: UpdateHandoff) {
  try {
    const text = `${JSON.stringify({ version, from, at })}\n`;
    writeFileSync(join(folder, HANDOFF_FILE), text, { mode: 0o600 });
  } catch {}
}

export function clearHandoff(folder: string) {
  try {
    rmSync(join(folder, HANDOFF_FILE), { force: true });
  } catch {}
}

type Decision =
  { kind: 'none' | 'finished' | 'stale' } | { kind: 'wait'; version: string; remainingMs: number };

/** What a start owes an installation that the last quit has begun. */
export async function decideHandoff(
  record: UpdateHandoff | undefined,
  running: string,
  now: number,
  installerRunning: () => Promise<boolean>,
): Promise<Decision> {
  if (!record) return { kind: 'none' };
  if (record.version === running) return { kind: 'finished' };
  const age = now - record.at;
  if (record.from !== running || age < 0 || age >= HANDOFF_WINDOW_MS) return { kind: 'stale' };
  if (!(await installerRunning())) return { kind: 'stale' };
  return { kind: 'wait', version: record.version, remainingMs: HANDOFF_WINDOW_MS - age };
}

interface StepAside {
  packaged: boolean;
  folder: string;
  appVersion: string;
  afterQuitInstall?: {
    installerRunning(): Promise<boolean>;
    reopenWhenInstalled(version: string, remainingMs: number): Promise<void>;
  };
}

/**
 * The system's installer needs the former version to stay closed. A start that comes meanwhile has the app opened once
 * it is done, and answers true: it must end without touching anything.
 */
export async function stepAsideForUpdate(options: StepAside): Promise<boolean> {
  const { packaged, folder, appVersion, afterQuitInstall } = options;
  if (!packaged || !afterQuitInstall) return false;
  const decision = await decideHandoff(
    readHandoff(folder),
    appVersion,
    Date.now(),
    afterQuitInstall.installerRunning,
  );
  if (decision.kind === 'wait') {
    await afterQuitInstall.reopenWhenInstalled(decision.version, decision.remainingMs);
    return true;
  }
  if (decision.kind !== 'none') clearHandoff(folder);
  return false;
}
