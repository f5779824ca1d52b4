import { register } from 'node:module';

// Loaded with `node --import`, before the main process: from then on `electron` is the module beside this one.
const standIn = new URL('./electron.js', import.meta.url).href;
const hook = `export const resolve = (specifier, context, next) =>
  specifier === 'electron'
    ? { url: ${JSON.stringify(standIn)}, format: 'module', shortCircuit: true }
    : next(specifier, context);`;
register(`data:text/javascript,${encodeURIComponent(hook)}`);
