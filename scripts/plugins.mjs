import { extensionRelease } from './browser-extension.mjs';
import { runtimeContent } from './runtime-content.mjs';

// The build steps of our own that every build and the unit tests share.
export const plugins = [runtimeContent(), extensionRelease()];
