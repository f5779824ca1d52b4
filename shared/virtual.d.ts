declare module 'virtual:extension-release' {
  export const release: import('./extension-release.ts').ExtensionRelease;
}
