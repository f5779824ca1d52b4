import { place } from './place.ts';
import { createServices } from './services.ts';
import { start } from './start.ts';
import { serveWindow } from './window-requests.ts';

// All of it runs without a wait, so that handlers and link events are in place before the shell is ready.

/** Where the app runs: its system, its profile folder, the cloud's address. */
const here = place();
/** Everything the app can do, each service in a folder of its own, and what they hold for a person. */
const services = createServices(here);
/** Which service answers which request of the window. */
serveWindow(here, services);
/** From the start to the quit: links, a second start, the window, the order of the start itself. */
start(here, services);
