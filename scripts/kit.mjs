// `npm run kit`: serves the page that shows every part of the interface kit in every state.
import { fileURLToPath } from 'node:url';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { createServer } from 'vite';
import { plugins } from './plugins.mjs';

const server = await createServer({
  root: fileURLToPath(new URL('../renderer', import.meta.url)),
  configFile: false,
  logLevel: 'warn',
  plugins: [...plugins, react(), tailwind()],
  server: { host: '127.0.0.1', port: Number(process.env.PORT ?? 5173) },
});
await server.listen();
console.log(new URL('kit.html', server.resolvedUrls.local[0]).href);
