export { BrowserRequirement } from './browser-requirement.tsx';
export { detectRegistrationExtension } from './detect.ts';
export { useExtension } from './use-extension.ts';
