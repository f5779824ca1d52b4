export { AddExtension } from './add-extension.tsx';
export { EXTENSION_PAGE } from './address.ts';
export { BrowserRequirement } from './browser-requirement.tsx';
