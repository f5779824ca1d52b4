declare module 'virtual:extension-release' {
  export const release: Omit<import('./extension-release.ts').ExtensionRelease, 'extensionId'>;
}
