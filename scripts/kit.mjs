// `npm run kit`: serves the page that shows every part of the interface kit in every state.
import { servePage } from './live.mjs';

console.log((await servePage('kit.html', Number(process.env.PORT ?? 5173))).address);
