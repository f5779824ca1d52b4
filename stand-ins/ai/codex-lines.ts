import { createInterface } from 'node:readline';
import { inputEnded } from './input.ts';

export type Json = Record<string, unknown>;

export interface CodexLines {
  notify(method: string, params: Json): void;
  /** Asks the app. A refusal gives an empty answer. */
  ask(method: string, params: Json): Promise<Json>;
}

/** Speaks Codex's protocol on standard input and output: one JSON message a line, in both directions. */
export function serveCodex(
  answerWith: (lines: CodexLines) => (method: string, params: Json) => unknown,
) {
  const waiting = new Map<unknown, (answer: Json) => void>();
  let lastId = 0;
  const lines: CodexLines = {
    notify: (method, params) => send({ method, params }),
    ask(method, params) {
      lastId += 1;
      const id = `ask-${lastId}`;
      send({ id, method, params });
      return new Promise((resolve) => waiting.set(id, resolve));
    },
  };
  const answer = answerWith(lines);

  createInterface({ input: process.stdin })
    .on('line', async (line) => {
      const { id, method, params, result } = JSON.parse(line);
      if (method === undefined) {
        waiting.get(id)?.(result ?? {});
        waiting.delete(id);
        return;
      }
      try {
        const result = await answer(method, params ?? {});
        if (id !== undefined) send({ id, result: result ?? {} });
      } catch (error) {
        if (id !== undefined) send({ id, error: { code: -32600, message: String(error) } });
      }
    })
    .on('close', inputEnded);
}

/** In two pieces, as long lines arrive: who takes every piece for a line is found out here. */
function send(message: Json) {
  const line = Buffer.from(`${JSON.stringify(message)}\n`);
  const middle = Math.floor(line.length / 2);
  process.stdout.write(line.subarray(0, middle));
  process.stdout.write(line.subarray(middle));
}
