/*
 * Keeps the handlers of requests in one map and passes one-way messages on as events of one
 * emitter. `invoke` awaits a channel's handler and gives back a copy of its result; `deliver`
 * calls whatever listeners the channel has.
 */
import { EventEmitter } from 'node:events';
import type { IpcMain, IpcMainEvent, IpcMainInvokeEvent } from 'electron';
import { messageCopy } from './copies.ts';

type Handler = Parameters<IpcMain['handle']>[1];

const handlers = new Map<string, Handler>();

class IpcMainStandIn extends EventEmitter implements Pick<IpcMain, 'handle'> {
  handle(channel: string, handler: Handler) {
    if (handlers.has(channel))
      throw new Error(`Attempted to register a second handler for '${channel}'`);
    handlers.set(channel, handler);
  }
}

export const ipcMain = new IpcMainStandIn();

/** Runs a request's handler; a failure carries the text that the page gets to see. */
export async function invoke(channel: string, event: IpcMainInvokeEvent, values: unknown[]) {
  try {
    const handler = handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for '${channel}'`);
    return messageCopy(await handler(event, ...values));
  } catch (error) {
    // A handler that throws `new Error('full')` on channel 'save' yields "Error invoking remote
    // method 'save': Error: full".
    throw new Error(`Error invoking remote method '${channel}': ${error}`);
  }
}

export const deliver = (channel: string, event: IpcMainEvent, values: unknown[]) =>
  ipcMain.emit(channel, event, ...values);
