import { StringDecoder } from 'node:string_decoder';
import { isObject, type JsonObject, parsedJson } from '../../../shared/parsed.ts';

/**
 * Cuts a program's output into lines. Pieces may end anywhere, also within a character; what stands
 * behind the last line feed waits for the next piece.
 */
function lineReader(onLine: (line: string) => void): (piece: Uint8Array) => void {
  const decoder = new StringDecoder('utf8');
  let begun: string[] = [];
  return (piece) => {
    const [first = '', ...lines] = decoder.write(Buffer.from(piece)).split('\n');
    begun.push(first);
    for (const next of lines) {
      const line = begun.join('');
      begun = [next];
      onLine(line);
    }
  };
}

/**
 * Hands out each line that is a JSON object; everything else that a tool prints is passed over. A line
 * whose handling fails costs none of the others.
 */
export const jsonLineReader = (onObject: (value: JsonObject) => void) =>
  lineReader((line) => {
    const value = parsedJson(line);
    if (!isObject(value)) return;
    try {
      onObject(value);
    } catch (error) {
      console.error('A line of an AI tool could not be handled.', error);
    }
  });
