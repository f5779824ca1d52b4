// `npm run instructions -- MODE` prints what an agent is told in a runtime mode ("conversation" by default).
import { fileURLToPath } from 'node:url';
import { runnerImport } from 'vite';
import { plugins } from './plugins.mjs';

const { module } = await runnerImport(
  fileURLToPath(new URL('../main/context/runtime-content/index.ts', import.meta.url)),
  { configFile: false, logLevel: 'error', plugins },
);
try {
  process.stdout.write(`${module.composeBrightfenInstructions(process.argv[2])}\n`);
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
