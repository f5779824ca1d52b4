import type { IpcMain, WebContents } from 'electron';
import {
  type AnswerOf,
  type ArgumentOf,
  type MembersOfKind,
  type Pushes,
  REQUESTS,
  type RequestRow,
  STUDY_MEMBERS,
  STUDY_REQUESTS,
  TRELLANE_MEMBERS,
} from '../../../shared/bridge/index.ts';
import { parsed } from '../../../shared/parsed.ts';
import type { BridgeEvent } from './sender-check.ts';

type Serve<Row> = (argument: ArgumentOf<Row>) => AnswerOf<Row> | Promise<AnswerOf<Row>>;

/** A request's handler; `guard` refuses before the argument is looked at. */
type RequestHandler<Row> = Serve<Row> | { guard: () => void; serve: Serve<Row> };

type HandlersOf<Rows> = { [Name in keyof Rows]: RequestHandler<Rows[Name]> };
export type RequestHandlers = HandlersOf<typeof REQUESTS>;
export type StudyHandlers = HandlersOf<typeof STUDY_REQUESTS>;

/** Registers every request of the window; each first passes the sender check. */
export function registerRequests(
  ipcMain: Pick<IpcMain, 'handle'>,
  trusted: (event: BridgeEvent) => void,
  handlers: RequestHandlers,
  study: StudyHandlers,
) {
  const register = (
    channel: string,
    row: RequestRow<unknown, unknown>,
    handler: RequestHandler<RequestRow<unknown, unknown>>,
  ) => {
    const { guard, serve } = typeof handler === 'function' ? { serve: handler } : handler;
    ipcMain.handle(channel, async (event, argument) => {
      trusted(event);
      guard?.();
      return serve(parsed(row.argument, argument));
    });
  };
  for (const name of Object.keys(REQUESTS) as (keyof typeof REQUESTS)[])
    register(TRELLANE_MEMBERS[name].channel, REQUESTS[name], handlers[name] as never);
  for (const name of Object.keys(STUDY_REQUESTS) as (keyof typeof STUDY_REQUESTS)[])
    register(STUDY_MEMBERS[name].channel, STUDY_REQUESTS[name], study[name] as never);
}

/** Hears a message of the window that wants no answer; one from elsewhere is ignored. */
export function hear(
  ipcMain: Pick<IpcMain, 'on'>,
  trusted: (event: BridgeEvent) => void,
  name: MembersOfKind<typeof TRELLANE_MEMBERS, 'message'>,
  onMessage: (phase: string) => void,
) {
  ipcMain.on(TRELLANE_MEMBERS[name].channel, (event, phase) => {
    try {
      trusted(event);
    } catch {
      return;
    }
    onMessage(phase);
  });
}

/** Sends a push to a page; a page that is gone misses it. */
export function push<Name extends MembersOfKind<typeof TRELLANE_MEMBERS, 'subscription'>>(
  page: WebContents | undefined,
  name: Name,
  payload: Pushes[Name],
) {
  if (page && !page.isDestroyed()) page.send(TRELLANE_MEMBERS[name].channel, payload);
}

/** Sends a push that carries nothing. */
export function signal(
  page: WebContents | undefined,
  name: MembersOfKind<typeof TRELLANE_MEMBERS, 'signal'>,
) {
  if (page && !page.isDestroyed()) page.send(TRELLANE_MEMBERS[name].channel);
}
