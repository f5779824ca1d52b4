import * as loader from 'node:module';

// Loaded with `node --import`, before the main process: from then on `electron` is the module beside this one.

type Resolved = { url: string; format?: string; shortCircuit?: boolean };
type Resolve = (
  specifier: string,
  context: object,
  next: (specifier: string, context: object) => Resolved,
) => Resolved;

const url = new URL('./electron.js', import.meta.url).href;
const resolve: Resolve = (specifier, context, next) =>
  specifier === 'electron'
    ? { url, format: 'module', shortCircuit: true }
    : next(specifier, context);

// The first is newer than Node 20, which has to resolve in a thread of its own.
const { registerHooks } = loader as { registerHooks?: (hooks: { resolve: Resolve }) => void };
if (registerHooks) registerHooks({ resolve });
else {
  const source = `const url = ${JSON.stringify(url)}; export const resolve = ${resolve};`;
  loader.register(`data:text/javascript,${encodeURIComponent(source)}`);
}
