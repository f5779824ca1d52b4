// Fetches what a real WordPress needs, in a process of its own: nobody waits for it.
import { installWordPress } from './set-up.mjs';

process.exitCode = installWordPress() ? 0 : 1;
