// Builds the program into dist/: one folder for each side, all from the same sources.
// `node scripts/build.mjs main renderer` builds only the sides named. With `--keep-old`, programs that
// still run go on finding the files of their own build.
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build } from 'vite';
import { writeExtension } from './browser-extension.mjs';
import { plugins } from './plugins.mjs';
import { root } from './set-up.mjs';
import { sshPackets } from './ssh-packets.mjs';

/** A program for Node: its packages stay outside but for those named, its own code becomes one module an entry. */
const nodeProgram = (side, input, noExternal = []) => ({
  ssr: { target: 'node', external: ['electron'], noExternal },
  build: {
    ssr: true,
    target: 'node20',
    outDir: join(root, 'dist', side),
    minify: false,
    sourcemap: true,
    rolldownOptions: { input, output: { format: 'es', entryFileNames: '[name].js' } },
  },
});

const packageFile = {
  name: 'package-file',
  generateBundle() {
    const source = '{ "type": "module", "exports": "./index.js" }';
    this.emitFile({ type: 'asset', fileName: 'package.json', source });
  },
};

/** A service that still runs would miss those of its files that it loads later: an update puts others in their place. */
const oneFile = {
  name: 'one-file',
  outputOptions: (options) => ({ ...options, codeSplitting: false }),
};

const sides = {
  // As hundreds of files of their own, these packages would delay the window.
  main: {
    ...nodeProgram('main', { index: join(root, 'main/index.ts') }, [
      'zod',
      'isomorphic-git',
      'pako',
      // From inside, it finds the shell that the app has.
      'electron-updater',
      'ssh2',
    ]),
    plugins: [sshPackets()],
  },
  // Loading their hundreds of files would take more of the start than anything else.
  cloud: {
    ...nodeProgram('cloud', { index: join(root, 'cloud/index.ts') }, [
      /^(?!@electric-sql|pg|ssh2)/,
    ]),
    plugins: [oneFile],
  },
  // The AI tools are asked for their version at every turn.
  'stand-ins': {
    ...nodeProgram(
      'stand-ins',
      {
        claude: join(root, 'stand-ins/ai/claude.ts'),
        codex: join(root, 'stand-ins/ai/codex.ts'),
        'example-servers': join(root, 'stand-ins/website-server/program.ts'),
        'example-names': join(root, 'stand-ins/example-names.ts'),
        'local-app': join(root, 'stand-ins/local-app/program.ts'),
        wp: join(root, 'stand-ins/website-server/wp.ts'),
      },
      ['zod', 'ssh2'],
    ),
    // The providers' servers take commands as long as others do.
    plugins: [sshPackets()],
  },
  // Stands alone where it is put.
  'mac-app': nodeProgram('mac-app', { 'ship-it': join(root, 'stand-ins/mac-app/ship-it.ts') }),
  // Node alone finds it as the package `electron` of the main process; Electron itself brings its own.
  shell: {
    ...nodeProgram('node_modules/electron', { index: join(root, 'stand-ins/shell/index.ts') }),
    plugins: [packageFile],
  },
  // The window's sandbox loads a single plain script and no packages.
  bridge: {
    build: {
      target: 'chrome140',
      outDir: join(root, 'dist/bridge'),
      minify: false,
      lib: { entry: join(root, 'bridge/index.ts'), formats: ['cjs'], fileName: () => 'index.cjs' },
      rolldownOptions: { external: ['electron'] },
    },
  },
  renderer: {
    root: join(root, 'renderer'),
    base: './',
    plugins: [react(), tailwind()],
    build: {
      target: 'chrome140',
      outDir: join(root, 'dist/renderer'),
      chunkSizeWarningLimit: 4096,
    },
  },
};

/** Builds one side. With `keepOld`, a program that still runs goes on finding the files of its own build. */
export const buildSide = (name, { keepOld = false } = {}) => {
  const side = sides[name];
  return build({
    root,
    configFile: false,
    logLevel: 'warn',
    ...side,
    plugins: [...plugins, ...(side.plugins ?? [])],
    build: { emptyOutDir: !keepOld, reportCompressedSize: false, ...side.build },
  });
};

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const keepOld = process.argv.includes('--keep-old');
  const wanted = process.argv.slice(2).filter((name) => name !== '--keep-old');
  // As people have it, whoever builds: React is several times slower where its developers look for faults.
  process.env.NODE_ENV = 'production';
  // First: the other sides carry its description.
  await writeExtension(join(root, 'dist/browser-extension'));
  await Promise.all(
    (wanted.length ? wanted : Object.keys(sides)).map((name) => buildSide(name, { keepOld })),
  );
}
