import { place } from './place.ts';
import { start } from './start.ts';

// All of it runs without a wait, so that link events are in place before the shell is ready. Only what the window itself
// needs may be imported from here: the rest is `program.ts`, which is loaded behind it.

/** Where the app runs: its profile folder, the cloud's address. */
const here = place();
/** From the start to the quit: links, a second start, the window, the order of the start itself. */
start(here);
