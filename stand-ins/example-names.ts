import { readFileSync } from 'node:fs';
import { leadNames, type Names } from './names.ts';

// `node --import` of the programs that `npm start` runs: the table may change while they do.
const file = process.env.TRELLANE_EXAMPLE_NAMES;
if (file) {
  const read = (): Names => {
    try {
      return JSON.parse(readFileSync(file, 'utf8'));
    } catch {
      return {};
    }
  };
  let names = read();
  let readAt = Date.now();
  leadNames(() => {
    if (Date.now() - readAt > 1000) {
      names = read();
      readAt = Date.now();
    }
    return names;
  });
}
