import { readFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';
import { atomicFileSync } from '../../base/files/index.ts';
import type { RunningProcess } from '../../platform/index.ts';

/** Systems round the time of a start, and take it a moment after the app does. */
const TOLERANCE = 3_000;
const GRACE = 2_000;

const program = z.object({ pid: z.int().min(2), started: z.number() });
type Program = z.infer<typeof program>;

export type ProcessRecord = ReturnType<typeof createProcessRecord>;

/**
 * Writes down which programs run, for the case that the app is killed: then nobody ends them, and the next start
 * has to.
 */
export function createProcessRecord(file: string, listProcesses: () => Promise<RunningProcess[]>) {
  let programs: readonly Program[] = [];
  function change(next: readonly Program[]) {
    programs = next;
    try {
      // A power cut that takes this away ends the programs, too.
      atomicFileSync(file, JSON.stringify(programs), { flush: false });
    } catch (error) {
      console.error('The running AI tools cannot be written down.', error);
    }
  }
  const without = (ended: readonly Program[]) => programs.filter((one) => !ended.includes(one));

  return {
    /** Answers what strikes the program out again, once nothing of it runs. */
    add(pid: number) {
      const added = { pid, started: Date.now() };
      change([...programs, added]);
      return () => change(without([added]));
    },

    /** Ends what an earlier start of the app has left. To be called before the first program starts. */
    async endLeftBehind() {
      const left = readPrograms(file);
      if (!left.length) return;
      programs = left;
      for (const signal of ['SIGTERM', 'SIGKILL'] as const) {
        const running = processesOf(left, await listProcesses());
        for (const pid of running) end(pid, signal);
        if (!running.length) break;
        if (signal === 'SIGTERM') await pause(GRACE);
      }
      change(without(left));
    },
  };
}

function readPrograms(file: string): Program[] {
  try {
    return z.array(program).parse(parsedJson(readFileSync(file, 'utf8')));
  } catch {
    return [];
  }
}

function end(pid: number, signal: NodeJS.Signals) {
  try {
    process.kill(pid, signal);
  } catch {
    // It has just ended.
  }
}

/**
 * The processes of these programs that still run, with all that they started. A number that another program has by
 * now stands for nothing: the system gives none away while a process of its group lives.
 */
export function processesOf(programs: readonly Program[], running: readonly RunningProcess[]) {
  const found = new Set<RunningProcess>();
  for (const { pid, started } of programs) {
    const holder = running.find((one) => one.pid === pid);
    if (holder && Math.abs(holder.started - started) > TOLERANCE) continue;
    for (const one of running)
      if ([one.pid, one.group, one.parent].includes(pid) && one.started > started - TOLERANCE)
        found.add(one);
  }
  // Children follow their parents here, whatever their order in the list. Windows lets them keep the number of a parent
  // that is gone, and gives that number to somebody else.
  for (const parent of found)
    for (const one of running)
      if (one.parent === parent.pid && one.started > parent.started - TOLERANCE) found.add(one);
  return [...found].map(({ pid }) => pid);
}
