import { z } from 'zod';
import { isObject, parsedJson } from '../parsed.ts';
import { id } from './request.ts';

// Each SSH channel of a website access has a WebSocket of its own. Its id decides whether something runs:
// an id that the service knows is resumed, and never run again.

export const sshChannelPath = (part: { org: string; run: string; channel: string }) =>
  `/api/workspaces/${part.org}/project-runs/${part.run}/ssh/${part.channel}`;

const SSH_CHANNEL = /^\/api\/workspaces\/([^/]+)\/project-runs\/([^/]+)\/ssh\/([^/]+)$/;

/** The parts of such a path, or nothing for any other. */
export function sshChannelParts(path: string) {
  const [, org, run, channel] = SSH_CHANNEL.exec(path) ?? [];
  return z.object({ org: id, run: id, channel: id }).safeParse({ org, run, channel }).data;
}

const size = z.object({
  cols: z.number(),
  rows: z.number(),
  width: z.number(),
  height: z.number(),
});
export type TerminalSize = z.infer<typeof size>;

const pseudoTerminal = size.extend({ term: z.string() });
export type PseudoTerminal = z.infer<typeof pseudoTerminal>;

/** The bytes in Base64. */
const data = z.string();

const open = {
  type: z.literal('open'),
  pty: pseudoTerminal.optional(),
  /** The last output that the caller has; all after it is sent again. */
  after: z.number().optional(),
};
const toServer = z.union([
  z.object({ ...open, kind: z.literal('exec'), command: z.string() }),
  z.object({ ...open, kind: z.enum(['shell', 'sftp']) }),
  z.object({ type: z.literal('input'), data }),
  z.object({ type: z.literal('eof') }),
  /** Nobody reads the output any more; only the end is still told. */
  z.object({ type: z.literal('detach') }),
  size.extend({ type: z.literal('resize') }),
  z.object({ type: z.literal('signal'), signal: z.string() }),
]);
export type ToSshServer = z.infer<typeof toServer>;
export type OpenSshChannel = Extract<ToSshServer, { type: 'open' }>;
/** A command, a shell or a file transfer. */
export type SshChannelRequest = OpenSshChannel extends infer Open
  ? Open extends OpenSshChannel
    ? Omit<Open, 'type' | 'after'>
    : never
  : never;

const fromServer = z.discriminatedUnion('type', [
  /**
   * Sent at every connection; input may flow from here on. `received` counts the bytes of input that have
   * arrived since the channel was opened: what was sent beyond them was lost with the last connection.
   */
  z.object({ type: z.literal('started'), received: z.number().optional() }),
  z.object({
    type: z.enum(['stdout', 'stderr']),
    data,
    /** Rises over both kinds of output together. */
    sequence: z.number().optional(),
  }),
  z.object({ type: z.literal('exit'), state: z.string(), code: z.number().nullish() }),
  /** Nothing ran. */
  z.object({ type: z.literal('refused'), reason: z.string().optional().catch(undefined) }),
  /** A notice; the channel goes on. */
  z.object({ type: z.literal('error') }),
]);
export type FromSshServer = z.infer<typeof fromServer>;

// Whole files go this way, so Base64 is not looked through for what JSON can't hold, neither here nor there, nor for
// letters of more than one byte. It stands last, behind everything that is.
const DATA = ',"data":"';
const END = '"}';
const QUOTE = '"'.charCodeAt(0);
const ESCAPE = '\\'.charCodeAt(0);

/** A message as it is sent. */
export function sshBytes(message: ToSshServer | FromSshServer): Buffer {
  if (!('data' in message)) return Buffer.from(JSON.stringify(message));
  const { data, ...others } = message;
  return Buffer.from(JSON.stringify(others).slice(0, -1) + DATA + data + END, 'latin1');
}

/** What a message holds that is written as `sshBytes` does, and any other one. */
function contentOf(message: unknown): unknown {
  if (!Buffer.isBuffer(message)) return undefined;
  const start = message.indexOf(DATA) + DATA.length;
  const end = message.length - END.length;
  const isLast = start >= DATA.length && message.indexOf(QUOTE, start) === end;
  if (!isLast || message.includes(ESCAPE)) return parsedJson(message.toString());
  const others = parsedJson(message.toString('utf8', 0, start) + message.toString('utf8', end));
  return isObject(others) ? { ...others, data: message.toString('latin1', start, end) } : undefined;
}

/** What a connection has brought from the other side, or nothing when it is nothing that this version knows. */
export const readToSshServer = (message: unknown) => toServer.safeParse(contentOf(message)).data;
export const readFromSshServer = (message: unknown) =>
  fromServer.safeParse(contentOf(message)).data;
