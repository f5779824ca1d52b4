import { z } from 'zod';

/** The most output of a terminal that is kept, in characters. */
export const maxOutput = 256 * 1024;
/** The most input that one request carries, in characters. */
export const maxInput = 64 * 1024;

/** Names a terminal: each belongs to one tab of the workbench. */
export const terminalScope = z.object({ orgId: z.uuid(), siteId: z.uuid(), tabId: z.uuid() });
export type TerminalScope = z.infer<typeof terminalScope>;

export const terminalProgram = z.enum(['shell', 'claude-code', 'codex']);
export type TerminalProgram = z.infer<typeof terminalProgram>;

export const terminalSize = z.object({
  cols: z.int().min(2).max(500),
  rows: z.int().min(2).max(300),
});
export type TerminalSize = z.infer<typeof terminalSize>;

export const terminalRequest = z.discriminatedUnion('action', [
  terminalScope.extend({ action: z.enum(['attach', 'stop', 'close']) }),
  terminalScope.extend({
    action: z.literal('start'),
    program: terminalProgram,
    size: terminalSize,
    resume: z.boolean(),
  }),
  terminalScope.extend({ action: z.literal('write'), data: z.string().max(maxInput) }),
  terminalScope.extend({ action: z.literal('resize'), size: terminalSize }),
]);
export type TerminalRequest = z.infer<typeof terminalRequest>;

export interface TerminalState {
  running: boolean;
  /** Null before anything ran. */
  program: TerminalProgram | null;
  /** Null while a program runs, and after one that was stopped. */
  exitCode: number | null;
  /** The output could not be saved on this computer, or not be read again. */
  historyError: boolean;
}

export interface TerminalSnapshot extends TerminalState {
  output: string;
  /** The number of the latest event that this snapshot contains. */
  sequence: number;
}

export type TerminalChange =
  | { type: 'output'; data: string }
  | { type: 'state'; state: TerminalState }
  /** The person may not work with the website any more, or has signed out. */
  | { type: 'access-lost' };

/** Events of a terminal are numbered without gaps. */
export type TerminalEvent = TerminalScope & { sequence: number } & TerminalChange;
