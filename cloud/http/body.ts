import { Refusal } from './refusal.ts';

export const tooLarge = () => new Refusal(413, 'This request is larger than Trellane accepts.');

/** The JSON body of a request; nothing when it has none. Stops reading at the limit. */
export async function readJson(request: Request, maxBytes: number): Promise<unknown> {
  if (Number(request.headers.get('content-length')) > maxBytes) throw tooLarge();
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  for await (const chunk of request.body ?? []) {
    bytes += chunk.length;
    if (bytes > maxBytes) throw tooLarge();
    chunks.push(chunk);
  }
  if (!bytes) return undefined;
  try {
    return JSON.parse(Buffer.concat(chunks).toString('utf8'), storable);
  } catch {
    throw new Refusal(400, 'This request could not be read.');
  }
}

/** The database holds neither NUL nor half a surrogate pair, as a text cut after so many units may end in. */
export const storableText = (text: string) =>
  text.replace(/\0/g, '').replace(/\p{Surrogate}/gu, '\ufffd');

const storable = (_: string, value: unknown) =>
  typeof value === 'string' ? storableText(value) : value;
